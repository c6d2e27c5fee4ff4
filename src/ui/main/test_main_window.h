#pragma once

#include "base/system/clocks.h"
#include "base/system/version.h"
#include "config/resources.h"
#include "session/viewer/test_other_host.h"
#include "session/viewer/viewer_features.h"
#include "tunnels/viewer_tunnels.h"
#include "ui/main/main_window.h"
#include "ui/test_windows.h"

// For tests only.
namespace app {

// The viewer's user in front of his real window. Whom he calls is a computer of any system.
//
//   using viewer_window = main_window_test_t;
//   TEST_F(viewer_window, tells_that_there_is_no_picture) {
//       use_windows([&](test_desktop_t& desktop) {
//           test_other_host_t& host = call();
//           host.let_in(peer::own_version_record(), {permission_id_t::input});
//           wait_for_picture();
//           host.tell(peer::notice_kind_t::cannot_capture);
//           desktop.wait_for("OK");
//       });
//   }
class main_window_test_t : public testing::Test, private application_t {
protected:
    main_window_test_t() {
        program_version_set({version_major, version_minor, version_patch});
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_text_layer(layer_id_t::system, "");
        settings.add_file_layer(layer_id_t::user, folder / "user.conf", 0600);
        pool_.start();
        window_.emplace(static_cast<application_t&>(*this));
    }
    ~main_window_test_t() override {
        window_.reset();
        host_.reset();
    }

    // Whom the window calls next.
    test_other_host_t& make_host() {
        const std::unique_ptr<test_other_host_t> last = std::move(host_);
        host_ = std::make_unique<test_other_host_t>(pool_);
        if (prepare_host)
            prepare_host(*host_);
        return *host_;
    }
    // The next call, to a new host.
    test_other_host_t& call(uint32_t channels = 125) {
        make_host();
        test_windows().thread.send(
            [&] { window_->call({.address = "10.0.0.2", .password = {}, .channel_mask = channels}); });
        return *host_;
    }
    void close_window() { window_.reset(); } // before what it uses of the test's own
    void play(const string_t& recording) {
        test_windows().thread.send([&] { window_->play(recording); });
    }
    // After host.let_in(). A dialog that has just come shows no text for half a second.
    static void wait_for_picture() {
        const test_desktop_t& desktop = test_windows().desktop;
        desktop.wait_for("Actions");
        EXPECT_TRUE(eventually([&] {
            const bool has_dialog = desktop.shows("Cancel");
            sleep_ms(has_dialog ? 0 : 600);
            return !has_dialog && !desktop.shows("Cancel");
        }));
    }
    // After wait_for_picture(). The header goes once the pointer has left it.
    static void fill_screen() {
        test_desktop_t& desktop = test_windows().desktop;
        desktop.click("Display settings");
        desktop.click("Fullscreen mode");
        EXPECT_TRUE(eventually([&] { // a menu that still closes takes what the pointer does
            desktop.move({500, 400});
            desktop.move({501, 401});
            return !desktop.shows("Actions");
        }));
    }
    // What the service says, or that there is none.
    void set_network(const ref_ptr<ipc::network_state_t>& state, bool has_service = true) {
        test_windows().thread.send([&] {
            network_ = state;
            has_service_ = has_service;
            window_->refresh();
        });
    }

    // For its thread
    main_window_t& window() { return *window_; }
    void open_again() {
        window_.reset();
        window_.emplace(static_cast<application_t&>(*this));
    }

    const scratch_dir_t folder;
    // A put() into the system's layer counts from the next refresh on, a write() into the user's at once.
    config_store_t settings;
    std::atomic<bool> has_ended = false; // the program
    std::vector<std::string> opened; // the addresses for which there are other windows now; for that thread
    lasting_sender_t service_;
    std::function<void(test_other_host_t&)> prepare_host; // before it is called
    feature_list_t features = [] {                        // of the next session
        feature_list_t all = basic_viewer_features();
        all.insert(all.end(), {feature<viewer_tunnels_t>(), feature<viewer_vpn_t>()});
        return all;
    }();

private:
    session_t::surroundings_t surroundings() override {
        return {.pool = pool_,
                .ui = test_windows().thread,
                .x11 = x11_,
                .settings = settings,
                .features = features,
                .open_link = [this](const auto& then) { host_->open(then); },
                .owner = [] { return local::person_t(); }};
    }
    lasting_sender_t& service() override { return service_; }
    void open_window(const string_t& address, uint32_t /*channels*/) override {
        opened.emplace_back(address.view());
    }
    ref_ptr<ipc::network_state_t> network() const override { return network_; }
    bool is_service_missing() const override { return !has_service_; }
    bool has_root_service() const override { return true; }
    void end() override { has_ended = true; }

    ref_ptr<ipc::network_state_t> network_;
    bool has_service_ = true;
    x_dispatcher_t x11_{test_windows().desktop.display().c_str()};
    worker_pool_t pool_;
    std::unique_ptr<test_other_host_t> host_;
    std::optional<main_window_t> window_;
};

} // namespace app
