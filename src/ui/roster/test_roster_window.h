#pragma once

#include "config/resources.h"
#include "roster/test_book_service.h"
#include "session/viewer/viewer_features.h"
#include "ui/main/page.h"
#include "ui/test_windows.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/texts.h"

// For tests only.
namespace app {

// A page of a main window, without the window's other parts.
class roster_window_test_t : public testing::Test, private application_t, protected page_frame_t {
protected:
    roster_window_test_t() {
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_file_layer(layer_id_t::user, folder_ / "user.conf", 0600);
        sender_.set_service(&relay);
        computers_.emplace(sender_, settings, translations(), test_windows().thread);
        window_.show();
    }
    ~roster_window_test_t() override { sender_.set_service(nullptr); }

    page_frame_t& frame() { return *this; }
    void set_service(bool is_there) { sender_.set_service(is_there ? &relay : nullptr); }
    computers_t& computers() override { return *computers_; }

private:
    const scratch_dir_t folder_;

protected:
    test_windows_t& windows = test_windows(); // before any widget
    config_store_t settings;
    test_book_service_t relay;
    column_t content;
    dialog_area_t dialogs{grow(content)};
    std::string calls; // "office " in this window, "+office " in another one, "office:200 " for a VPN

private:
    session_t::surroundings_t surroundings() override {
        return {.pool = pool_,
                .ui = test_windows().thread,
                .x11 = x11_,
                .settings = settings,
                .features = features_,
                .open_link = [](const auto&) {},
                .owner = [] { return local::person_t(); }};
    }
    lasting_sender_t& service() override { return sender_; }
    void open_window(const string_t& address, uint32_t channels) override {
        calls += "+";
        call(address, channels);
    }
    ref_ptr<ipc::network_state_t> network() const override { return nullptr; }
    bool has_root_service() const override { return true; }
    void end() override {}

    application_t& application() override { return *this; }
    window_t& window() override { return window_; }
    void show_page(main_page_kind_t /*kind*/, uint32_t /*section*/) override {}
    void close_page(main_page_kind_t /*kind*/) override {}
    void close_window() override {}
    void call(const string_t& address, uint32_t channels) override {
        calls += address.c_str() + (channels == screen_call ? "" : ":" + std::to_string(channels)) + " ";
    }
    void play(const string_t& /*recording*/) override {}
    void when_free(callable_t<void()> call) override { call(); }

    const feature_list_t features_ = basic_viewer_features();
    lasting_sender_t sender_;
    x_dispatcher_t x11_{test_windows().desktop.display().c_str()};
    worker_pool_t pool_{1};
    std::optional<computers_t> computers_;
    window_t window_{{.title = "page", .size = {test_screen.width - 10, test_screen.height - 40}}, dialogs};
};

} // namespace app
