#include "config/resources.h"
#include "session/test_other_host.h"
#include "ui/main/main_window.h"
#include "ui/test_windows.h"

namespace app {
namespace {

using enum peer::capability_t;
using local::session_event_t;

// The viewer's user in front of his real window. What he sees is a telephone or whatever the test makes of
// it.
class other_systems_windows : public testing::Test, private application_t {
protected:
    other_systems_windows() {
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        pool_.start();
        host.emplace(pool_);
        application_t& application = *this;
        window_.emplace(application);
        window_->call({.address = "10.0.0.2", .password = {}});
    }
    ~other_systems_windows() override {
        window_.reset();
        host.reset();
    }

    config_store_t settings;
    std::optional<test_other_host_t> host;

private:
    session_t::surroundings_t surroundings() override {
        return {.pool = pool_,
                .ui = test_windows().thread,
                .x11 = x11_,
                .settings = settings,
                .open_link = {&*host, &test_other_host_t::open},
                .owner = [] { return local::person_t(); }};
    }
    void open_window(const string_t& /*address*/) override {}
    ref_ptr<ipc::network_state_t> network() const override { return nullptr; }
    void end() override {}

    x_dispatcher_t x11_{test_windows().desktop.display().c_str()};
    worker_pool_t pool_;
    std::optional<main_window_t> window_;
};

TEST_F(other_systems_windows, offer_what_the_host_announces) {
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Cancel");
        host->let_in({.capabilities = peer::capability_flags_t::of(
                          keyboard2, request_elevation, request_elevation_pw, send_sas, android_keys),
                      .platform = peer::platform_android},
                     {permission_id_t::input, permission_id_t::sas});
        const auto choose = [&](const char* menu, const char* item) {
            desktop.click(menu);
            desktop.click(item);
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Take screenshot"); })) << item;
        };
        const auto confirm = [&](const char* title) {
            desktop.wait_for(title);
            desktop.click("OK");
            EXPECT_TRUE(eventually([&] { return !desktop.shows(title); })) << title;
        };
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Cancel"); })); // the picture is there
        choose("Actions", "Ctrl + Alt + Del");
        EXPECT_TRUE(host->hears("ctrl-alt-del"));
        choose("Keyboard settings", "Volume Up");
        EXPECT_TRUE(host->hears("key 119"));
        EXPECT_TRUE(host->hears("-key 119"));

        choose("Actions", "Request elevation");
        desktop.click("OK");
        EXPECT_TRUE(host->hears("command 3 /"));
        host->tell(session_event_t::elevation_denied);
        confirm("Elevation denied");
        choose("Actions", "Request elevation");
        desktop.click("Transmit authentication data");
        desktop.type("admin\tsecret");
        desktop.press("Return");
        EXPECT_TRUE(host->hears("command 6 admin/secret"));
        host->tell(session_event_t::waits_for_consent);
        desktop.wait_for("Awaiting Authentication");
        host->tell(session_event_t::wrong_credentials);
        confirm("Elevation authentication error");
        host->tell(session_event_t::elevation_failed);
        confirm("Elevation failed");

        host->tell(session_event_t::cannot_capture);
        desktop.click("Retry");
        EXPECT_TRUE(host->hears("command 3 /"));
        host->answer(session_command_t::send_screen, peer::command_result_t::unsupported);
        desktop.wait_for("Not supported");
        desktop.click("OK");
        EXPECT_TRUE(host->hears("end"));
    });
}

TEST_F(other_systems_windows, ask_for_one_of_the_users) {
    use_windows([&](test_desktop_t& desktop) {
        ASSERT_TRUE(host->hears("call"));
        host->tell(session_event_t::choose_terminal);
        desktop.click("User account");
        desktop.type("CORP\\alice");
        desktop.press("Return");
        EXPECT_TRUE(host->hears("command 8 alice/CORP"));
        desktop.wait_for("Cancel");
        host->tell(session_event_t::choose_terminal);
        desktop.wait_for("Console");
        desktop.click("OK");
        EXPECT_TRUE(host->hears("command 8 /"));
    });
}

TEST_F(other_systems_windows, tell_when_a_screenshot_is_lost) {
    settings.add_text_layer(layer_id_t::custom_defaults,
                            "kl.privacy.scrshot.path_cfg=2\nkl.privacy.scrshot.path=/nowhere\n");
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Cancel");
        host->let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::sas});
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Cancel"); }));
        desktop.click("Actions");
        desktop.wait_for("Switch sides");
        EXPECT_FALSE(desktop.shows("Ctrl + Alt + Del"));
        EXPECT_FALSE(desktop.shows("Request elevation"));
        desktop.click("Take screenshot");
        desktop.wait_for("Screenshot Not Saved");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Screenshot Not Saved"); }));
    });
}

} // namespace
} // namespace app
