// Opens every window, menu and dialog in each of its states, and looks whether a text is cut off. To see them
// all on one sheet:
//
//   mkdir /tmp/sheet; SHEET=/tmp/sheet build/dev/tools/window_sheet        # makes /tmp/sheet/sheet.png
//
// The screen is a small one, unless SCREEN says something else: SCREEN=1920x1080. Only some:
// --gtest_filter=*menus*
#include <gtk/gtk.h>

#include "config/resources.h"
#include "security/test_installation.h"
#include "session/test_host.h"
#include "session/test_other_host.h"
#include "ui/accept/callers_window.h"
#include "ui/main/failure_window.h"
#include "ui/main/main_window.h"
#include "ui/test_windows.h"

namespace app {
namespace {

const extent_t screen = [] {
    const char* const wanted = std::getenv("SCREEN");
    if (wanted)
        std::sscanf(wanted, "%dx%d", &test_screen.width, &test_screen.height);
    else
        test_screen = {1024, 600};
    return test_screen;
}();

// --- What is cut off

bool can_scroll(GtkWidget* widget) {
    return gtk_widget_get_ancestor(widget, GTK_TYPE_VIEWPORT) != nullptr;
}

bool is_whole(GtkWidget* widget) {
    GtkAllocation place;
    gtk_widget_get_allocation(widget, &place);
    if (GTK_IS_LABEL(widget)) {
        int width = 0;
        int height = 0;
        pango_layout_get_pixel_size(gtk_label_get_layout(GTK_LABEL(widget)), &width, &height);
        if (width > place.width || height > place.height)
            return false;
    }
    if (can_scroll(widget))
        return true;
    int x = 0;
    int y = 0;
    GdkWindow* const window = gtk_widget_get_window(widget);
    gdk_window_get_origin(window, &x, &y);
    if (!gtk_widget_get_has_window(widget)) {
        x += place.x;
        y += place.y;
    }
    GtkWidget* const top = gtk_widget_get_toplevel(widget);
    GtkAllocation all;
    gtk_widget_get_allocation(top, &all);
    int left = 0;
    int upper = 0;
    gdk_window_get_origin(gtk_widget_get_window(top), &left, &upper);
    const rect_t seen({std::max(left, 0), std::max(upper, 0)},
                      {std::min(left + all.width, screen.width) - std::max(left, 0),
                       std::min(upper + all.height, screen.height) - std::max(upper, 0)});
    return x >= seen.left && y >= seen.top && x + place.width <= seen.right &&
           y + place.height <= seen.bottom;
}

void find_cut(GtkWidget* widget, gpointer found) {
    if (!gtk_widget_get_mapped(widget))
        return;
    const bool says_something = GTK_IS_LABEL(widget) && *gtk_label_get_text(GTK_LABEL(widget));
    if ((says_something || GTK_IS_ENTRY(widget)) && !is_whole(widget)) {
        const char* const text =
            says_something ? gtk_label_get_text(GTK_LABEL(widget)) : gtk_entry_get_text(GTK_ENTRY(widget));
        *static_cast<std::string*>(found) += std::string("\n  ") + text;
    }
    if (GTK_IS_CONTAINER(widget))
        gtk_container_forall(GTK_CONTAINER(widget), find_cut, found);
}

std::string cut_texts() {
    std::string found;
    test_windows().thread.send([&] {
        GList* const windows = gtk_window_list_toplevels();
        for (GList* window = windows; window; window = window->next)
            find_cut(GTK_WIDGET(window->data), &found);
        g_list_free(windows);
    });
    return found;
}

// --- The sheet

void take_picture(const std::string& name) {
    EXPECT_TRUE(eventually([] { return cut_texts().empty(); })) << name << " cuts off:" << cut_texts();
    if (const char* const folder = std::getenv("SHEET")) {
        static int count = 100;
        sleep_ms(400); // until all is painted
        test_windows().desktop.save_screenshot(std::string(folder) + "/" + std::to_string(++count) + " " +
                                               name + ".png");
    }
}

class sheet_t : public testing::Environment {
    void TearDown() override {
        if (const char* const folder = std::getenv("SHEET")) {
            const std::string command =
                "cd '" + std::string(folder) +
                "' && rm -f sheet.png && montage -font DejaVu-Sans -pointsize 20 -label '%t' "
                "[0-9]*.png -tile 6x -geometry +10+10 sheet.png";
            EXPECT_EQ(std::system(command.c_str()), 0);
        }
    }
};
[[maybe_unused]] const testing::Environment* const sheet = testing::AddGlobalTestEnvironment(new sheet_t);

// --- The viewer's side

class viewer_windows : public testing::Test, protected application_t {
protected:
    viewer_windows() {
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_text_layer(layer_id_t::system, "");
        pool_.start();
    }
    ~viewer_windows() override {
        window_.reset();
        host_.reset();
    }
    void on_windows_thread(const callable_t<void()>& call) { test_windows().thread.send(call); }
    void open() {
        on_windows_thread([this] { window_.emplace(static_cast<application_t&>(*this)); });
    }
    // Another call, to a new host.
    test_other_host_t& call(const char* address = "10.0.0.2") {
        const std::unique_ptr<test_other_host_t> last = std::move(host_);
        host_ = std::make_unique<test_other_host_t>(pool_);
        on_windows_thread([&] { window_->call({.address = address, .password = {}}); });
        return *host_;
    }
    void call_and_hear(result_t result) {
        test_other_host_t& host = call();
        EXPECT_TRUE(host.hears("call"));
        host.tell(local::end_t(result));
    }

    void set_network(vorlix::relay_state_t state, result_t result = result_success, uint32_t waits = 0) {
        const auto now = make_ref<ipc::network_state_t>();
        now->port = 7070;
        now->relay.state = state;
        now->relay.last_result = result;
        now->relay.waits = waits;
        on_windows_thread([&] {
            network_ = now;
            window_->refresh();
        });
    }

    config_store_t settings;
    bool has_service = true;

private:
    session_t::surroundings_t surroundings() override {
        return {.pool = pool_,
                .ui = test_windows().thread,
                .x11 = x11_,
                .settings = settings,
                .open_link = [this](const auto& then) { host_->open(then); },
                .owner = [] { return local::person_t(); }};
    }
    void open_window(const string_t& /*address*/) override {}
    ref_ptr<ipc::network_state_t> network() const override { return network_; }
    bool is_service_missing() const override { return !has_service; }
    void end() override {}

    ref_ptr<ipc::network_state_t> network_;
    x_dispatcher_t x11_{test_windows().desktop.display().c_str()};
    worker_pool_t pool_;
    std::unique_ptr<test_other_host_t> host_;
    std::optional<main_window_t> window_;
};

TEST_F(viewer_windows, first_page) {
    use_windows([&](test_desktop_t& desktop) {
        using enum vorlix::relay_state_t;
        open();
        desktop.wait_for("Remote Device");
        take_picture("service starts");
        set_network(connecting);
        desktop.wait_for("Your device can be reached at this address in your local network.");
        take_picture("without a relay");

        settings.put(layer_id_t::system, "kl.vorlix.boot_addrs", "relay.example:443");
        settings.put(layer_id_t::system, "kl.vorlix.id", "123456789");
        set_network(connecting);
        desktop.wait_for("123 456 789");
        take_picture("relay connecting");
        set_network(connected);
        desktop.wait_for("Your device can be reached at this address.");
        take_picture("relay connected");
        desktop.click("123 456 789", 3);
        desktop.wait_for("Copy invitation text");
        take_picture("menu of the own address");
        desktop.press("Escape");
        set_network(failed, result_timeout);
        take_picture("relay out of reach");
        set_network(failed, vorlix_invalid_ver);
        take_picture("relay refuses this version");
        has_service = false;
        set_network(connecting);
        take_picture("no service");

        // What has changed meanwhile
        has_service = true;
        set_network(connecting);
        call_and_hear(tramix_rejected);
        desktop.wait_for("Session Rejected");
        set_network(failed, result_timeout);
        desktop.click("OK");
        desktop.wait_for("Remote Device");
        take_picture("after a session");
    });
}

TEST_F(viewer_windows, way_to_a_session) {
    use_windows([&](test_desktop_t& desktop) {
        open();
        test_other_host_t& host = call();
        EXPECT_TRUE(host.hears("call"));
        desktop.wait_for("Connecting...");
        take_picture("connecting");
        local::login_question_t question;
        question.flags = peer::login_question_t::user_may_accept;
        host.tell(question);
        desktop.wait_for("Please wait for the remote side to accept your session request.");
        take_picture("waiting for the user");
        question.salts = blob_alloc(16);
        question.context = blob_alloc(16);
        question.may_remember = true;
        for (const auto& [flags, name] :
             {std::pair(0u, "password"),
              std::pair(uint32_t{peer::login_question_t::user_may_accept}, "or user"),
              std::pair(uint32_t{peer::login_question_t::user_may_accept |
                                 peer::login_question_t::user_could_accept |
                                 peer::login_question_t::user_could_accept_here},
                        "or open window")}) {
            question.flags = flags;
            host.tell(question);
            desktop.wait_for("Log in automatically from now on");
            take_picture(std::string("password, ") + name);
        }
        question.kind = local::login_question_t::kind_t::code;
        host.tell(question);
        desktop.wait_for("Two-Factor Authentication");
        take_picture("code");
        host.tell(local::session_start_t());
        desktop.wait_for("Waiting for image.");
        take_picture("waiting for the picture");
    });
}

TEST_F(viewer_windows, ends_of_a_session) {
    constexpr result_t ends[] = {result_invalid_address,
                                 result_closed,
                                 result_timeout,
                                 result_relay_offline,
                                 result_client_offline,
                                 result_outgoing_limit_reached,
                                 vorlix_invalid_ver,
                                 vorlix_closed_api,
                                 tramix_auth_failed,
                                 tramix_user_close,
                                 tramix_rejected,
                                 tramix_logon_disabled,
                                 tramix_no_logon_frontend,
                                 tramix_retry_limit_reached,
                                 display_server_not_supported,
                                 tramix_no_capture_permissions,
                                 tramix_two_factor_auth_failed,
                                 tramix_incoming_limit_reached,
                                 tramix_ipc_error,
                                 tramix_kicked};
    use_windows([&](test_desktop_t& desktop) {
        open();
        for (const result_t end : ends) {
            call_and_hear(end);
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Connecting..."); }));
            take_picture(std::string(end.to_string().view()));
        }
        has_service = false;
        call_and_hear(tramix_ipc_error);
        desktop.wait_for("Kelvane not Running");
        take_picture("no service for a call");
    });
}

TEST_F(viewer_windows, session) {
    use_windows([&](test_desktop_t& desktop) {
        open();
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(),
                    {permission_id_t::input, permission_id_t::restart, permission_id_t::privacy_feature});
        desktop.wait_for("Actions");
        for (int i = 0; i < 2; ++i) { // a dialog that has just come shows no text for half a second
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Cancel"); }));
            sleep_ms(600);
        }
        take_picture("session");
        for (const char* menu : {"Actions", "Keyboard settings", "Display settings", "Permissions"}) {
            desktop.click(menu);
            take_picture(std::string("menu ") + menu);
            desktop.press("Escape");
        }
        for (const auto& [item, title] : {std::pair("Switch sides", "Switch Sides"),
                                          std::pair("Restart remote device", "Remote Restart")}) {
            desktop.click("Actions");
            desktop.click(item);
            desktop.wait_for(title);
            take_picture(title);
            desktop.click("Cancel");
        }
        using enum local::session_event_t;
        for (const auto event : {display_restarts, cannot_capture, restart_failed, restart_not_allowed}) {
            host.tell(event);
            desktop.wait_for(event == display_restarts ? "Cancel" : "OK");
            take_picture("notice " + std::to_string(static_cast<int>(event)));
            if (event == restart_failed)
                desktop.click("OK");
        }
        host.answer(session_command_t::privacy, peer::command_result_t::unsupported);
        desktop.wait_for("Privacy Mode Failed");
        take_picture("notice of the dark screen");
        desktop.click("OK");
        desktop.click("Display settings");
        desktop.click("Fullscreen mode");
        take_picture("full screen");
    });
}

TEST_F(viewer_windows, in_place_of_them) {
    use_windows([&](test_desktop_t& desktop) {
        std::optional<failure_window_t> window;
        on_windows_thread([&] { window.emplace(tr("kl.linux.root_dialog.text"), callable_t<void()>()); });
        desktop.wait_for("OK");
        take_picture("started by root");
        on_windows_thread([&] {
            window.emplace(
                string_format(runtime_format(tr("kl.linux.no_settings")), "/home/somebody/.kelvane"),
                callable_t<void()>());
        });
        desktop.wait_for("OK");
        take_picture("no settings");
        on_windows_thread([&] { window.reset(); });
    });
}

// --- The user who is asked

class host_windows : public testing::Test {
protected:
    host_windows() {
        installation_.start_administrator(settings_);
        pool_.start();
        desktop_.emplace(
            settings_, [](const auto&) {}, false);
    }
    ~host_windows() override {
        sessions_.clear();
        window_.reset();
    }
    void open(bool has_own_title) {
        ui_.send([&] {
            window_.emplace(callers_window_t::backend_t{.settings = settings_,
                                                        .injector = desktop_->injector,
                                                        .end_sessions = [] {},
                                                        .end_if_unused = [] {},
                                                        .has_own_title = has_own_title});
        });
    }
    std::unique_ptr<test_visitor_t> connect() {
        auto [service, backend] = make_link();
        ui_.send([&, end = &backend] {
            sessions_.push_back(std::make_unique<accept_session_t>(
                accept_session_t::surroundings_t{.pool = pool_,
                                                 .ui = ui_,
                                                 .settings = settings_,
                                                 .desktop = *desktop_,
                                                 .window = &*window_,
                                                 .on_end =
                                                     [this](accept_session_t& ended) {
                                                         std::erase_if(sessions_, [&](const auto& other) {
                                                             return other.get() == &ended;
                                                         });
                                                     }},
                std::move(*end)));
        });
        return std::make_unique<test_visitor_t>(pool_, std::move(service));
    }

    static void ask(test_visitor_t& visitor, bool is_verified, const char* address) {
        local::visitor_t record;
        record.viewer.name = "Alice";
        record.viewer.address = address;
        record.viewer.id = is_verified ? 123456789 : 0;
        record.viewer.is_verified = is_verified;
        if (!is_verified)
            record.address = vorlix::endpoint_t(address);
        record.channel_mask = 125;
        record.is_asked = true;
        visitor.tell_service_end(record);
    }

private:
    gtk_thread_t& ui_ = test_windows().thread; // the first: it makes the desktop
    config_store_t settings_;
    const test_installation_t installation_;
    worker_pool_t pool_;
    std::optional<shared_desktop_t> desktop_;
    std::optional<callers_window_t> window_;
    std::vector<std::unique_ptr<accept_session_t>> sessions_;
};

TEST_F(host_windows, callers) {
    use_windows([&](test_desktop_t& desktop) {
        open(false);
        const auto first = connect();
        ask(*first, false, "10.0.0.2");
        desktop.wait_for("Accept");
        take_picture("a caller");
        desktop.move(desktop.wait_for("more...").place.center());
        desktop.wait_for("Control my device's keyboard and mouse");
        take_picture("all of his rights");
        desktop.move({5, 5});
        desktop.click("Accept");
        ASSERT_TRUE(first->wait_for<local::permissions_t>());
        first->enter();
        ASSERT_TRUE(first->wait_for<peer::batch_t>());
        desktop.run({"xdotool", "search", "--name", "^Kelvane$", "windowmap", "windowactivate"});
        desktop.wait_for("Disconnect");
        take_picture("he is in");
        const auto second = connect();
        ask(*second, true, "a-rather-long-alias-of-a-computer@kl");
        desktop.wait_for("Accept");
        take_picture("another one, whom the relay knows");
        desktop.run({"xdotool", "search", "--name", "^Kelvane$", "windowactivate"});
        desktop.press("alt+F4");
        desktop.wait_for("Close Sessions");
        take_picture("closing them all");
        desktop.click("Cancel");
        for (const result_t end :
             {result_t(tramix_user_close), result_t(tramix_auth_failed), result_t(result_closed)}) {
            const auto other = connect();
            ask(*other, true, "office@kl");
            desktop.wait_for("Accept");
            other->tell_service_end(local::end_t(end));
            desktop.wait_for("Close");
            take_picture("end " + std::string(end.to_string().view()));
            desktop.click("Close");
        }
    });
}

TEST_F(host_windows, on_a_login_screen) {
    use_windows([&](test_desktop_t& desktop) {
        open(true);
        const auto viewer = connect();
        viewer->ask(false);
        viewer->enter();
        desktop.wait_for("Disconnect");
        take_picture("on a login screen");
    });
}

} // namespace
} // namespace app
