#pragma once

#include "ui/files/test_file_host.h"
#include "ui/main/test_main_window.h"

// For tests only.
namespace app {

// The viewer's user in front of his window, and two computers' files.
class file_page_test_t : public main_window_test_t {
protected:
    file_page_test_t() {
        pool_.start();
        other_ui_.start("ui");
        features.push_back(feature<files_t>());
        for (const char* const name : {"here", "there"})
            std::filesystem::create_directories(path(name));
        settings.put(layer_id_t::system, "kl.files.local_browser_start_path", path("here"));
        settings.put(layer_id_t::system, "kl.files.remote_browser_start_path", path("there"));
        prepare_host = [this](test_other_host_t& host) {
            files_.reset();
            files_ = std::make_unique<test_file_host_t>(pool_, other_settings_, other_ui_, host);
        };
    }
    ~file_page_test_t() override {
        files_.reset();
        other_ui_.stop();
    }

    std::string path(const std::string& name) const { return (folder_ / name.c_str()).c_str(); }
    void write(const std::string& name, const std::string& text) const {
        std::filesystem::create_directories(std::filesystem::path(path(name)).parent_path());
        std::ofstream(path(name)) << text;
    }
    std::string read(const std::string& name) const { return read_file(path(name).c_str()); }

    // A session with this page in front.
    test_other_host_t& begin(test_desktop_t& desktop) {
        test_other_host_t& host = call(10);
        files_->set_active(true);
        host.let_in(peer::own_version_record(), {permission_id_t::file_manager}, 1, 10);
        desktop.wait_for("Download");
        return host;
    }
    point_t row(const test_desktop_t& desktop, const std::string& name, bool is_here = true) const {
        std::optional<point_t> found;
        EXPECT_TRUE(eventually([&] {
            const int32_t middle = desktop.wait_for("Download").place.left;
            for (const auto& shown : desktop.shown())
                if ((shown.text == name || shown.text.starts_with(name + ",")) &&
                    (shown.place.left < middle - 100) == is_here)
                    found = shown.place.center();
            return found.has_value();
        })) << name;
        return found.value_or(point_t());
    }

    const scratch_dir_t folder_;
    worker_pool_t pool_;
    config_store_t other_settings_;
    msg_loop_t other_ui_;
    std::unique_ptr<test_file_host_t> files_;
};

} // namespace app
