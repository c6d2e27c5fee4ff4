// Opens every window, menu and dialog in each of its states, and looks whether a text is cut off. To see them
// all on one sheet:
//
//   mkdir /tmp/sheet; SHEET=/tmp/sheet build/dev/tools/window_sheet        # makes /tmp/sheet/sheet.png
//
// The screen is a small one, unless SCREEN says something else: SCREEN=1920x1080. Only some:
// --gtest_filter=*menus*
//
// As with larger letters, for who sees badly or has a dense screen: DPI=144
#include <gtk/gtk.h>

#include "ui/accept/test_callers_window.h"
#include "ui/main/failure_window.h"
#include "ui/main/test_main_window.h"

namespace app {
namespace {

// This runs before main, so the size is set before a test opens a window. Besides giving the size
// to is_whole, the lambda leaves it in test_screen. "1920x1080" is read as a width of 1920 and a
// height of 1080.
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
    // A viewport may hold more than it shows. What lies in one can be out of sight and still be
    // reached, so is_whole doesn't judge its place.
    return gtk_widget_get_ancestor(widget, GTK_TYPE_VIEWPORT) != nullptr;
}

// Makes two checks: the text of a label must fit into the room the label was given, and the widget
// must lie in the visible part of its window. The first also holds for labels that can scroll. An
// entry only goes through the second, so a text longer than its entry isn't reported.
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
    // The origin is in screen coordinates. A widget with a window of its own starts right there;
    // one without draws on its parent's window, and its allocation is an offset in that. With an
    // origin of 100 and a place.x of 20, x becomes 120.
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
    // The part of the toplevel that is on the screen, as a corner and a size. On a screen 1024
    // wide, a window at 900 that is 200 wide gives 900 and a width of 124. One at -10 that is 300
    // wide gives 0 and a width of 290.
    const rect_t seen({std::max(left, 0), std::max(upper, 0)},
                      {std::min(left + all.width, screen.width) - std::max(left, 0),
                       std::min(upper + all.height, screen.height) - std::max(upper, 0)});
    // A widget that ends exactly at the edge still counts as whole.
    return x >= seen.left && y >= seen.top && x + place.width <= seen.right &&
           y + place.height <= seen.bottom;
}

// Has the signature of a GtkCallback, so that gtk_container_forall can call it again for the
// children. The pointer found is the std::string of cut_texts, handed down through all levels.
void find_cut(GtkWidget* widget, gpointer found) {
    // What isn't mapped isn't on the screen, for example the hidden page of a stack. Its children
    // are skipped with it.
    if (!gtk_widget_get_mapped(widget))
        return;
    const bool says_something = GTK_IS_LABEL(widget) && *gtk_label_get_text(GTK_LABEL(widget));
    // An empty label has nothing to lose, but an empty entry is still a field to type in. If such
    // an entry is cut off, only a line break and two spaces are added, which is enough to make the
    // result non-empty.
    if ((says_something || GTK_IS_ENTRY(widget)) && !is_whole(widget)) {
        const char* const text =
            says_something ? gtk_label_get_text(GTK_LABEL(widget)) : gtk_entry_get_text(GTK_ENTRY(widget));
        *static_cast<std::string*>(found) += std::string("\n  ") + text;
    }
    // Unlike gtk_container_foreach, this also visits the internal children that a container made
    // for itself.
    if (GTK_IS_CONTAINER(widget))
        gtk_container_forall(GTK_CONTAINER(widget), find_cut, found);
}

// Gives one indented line for each cut text, or an empty string if all is whole. Widgets may only
// be touched on the thread of the windows, so the search runs there. It writes into a local
// variable that is returned right afterwards, so send must not come back before the lambda has
// run.
std::string cut_texts() {
    std::string found;
    test_windows().thread.send([&] {
        // Open menus are found too, as GTK shows them in popup toplevels. The list belongs to the
        // caller, the windows in it don't.
        GList* const windows = gtk_window_list_toplevels();
        for (GList* window = windows; window; window = window->next)
            find_cut(GTK_WIDGET(window->data), &found);
        g_list_free(windows);
    });
    return found;
}

// --- The sheet

void take_picture(const std::string& name) {
    // A window may take a moment to get its final size, so a cut text only counts if it stays. The
    // message is built only on failure and searches once more, so it can differ from what the
    // check saw last.
    EXPECT_TRUE(eventually([] { return cut_texts().empty(); })) << name << " cuts off:" << cut_texts();
    if (const char* const folder = std::getenv("SHEET")) {
        // The first picture gets 101. With three digits the names sort in the order in which the
        // pictures were taken, and that is the order in which the pattern in TearDown hands them
        // to montage. The count goes on from one test to the next.
        static int count = 100;
        sleep_ms(700); // until all is painted, and a new dialog has the focus
        test_windows().desktop.save_screenshot(std::string(folder) + "/" + std::to_string(++count) + " " +
                                               name + ".png");
    }
}

// Does what is needed once for the whole run: SetUp makes the letters larger before the first
// test, TearDown joins the pictures after the last one.
class sheet_t : public testing::Environment {
    void SetUp() override {
        if (const char* const dpi = std::getenv("DPI")) {
            // There are no default settings before GTK has a display, so the windows are brought
            // up first. The property counts in 1024ths of a dot per inch: a DPI of 144 becomes
            // 147456.
            test_windows();
            g_object_set(gtk_settings_get_default(), "gtk-xft-dpi", 1024 * std::atoi(dpi), nullptr);
        }
    }
    void TearDown() override {
        if (const char* const folder = std::getenv("SHEET")) {
            // The steps are joined by &&, so a folder that can't be entered or a montage that
            // fails makes the test program fail. The pattern wants a digit first, which keeps
            // sheet.png out of itself. The label %t is the file name without its ending, and 6x
            // puts six pictures in a row.
            const std::string command =
                "cd '" + std::string(folder) +
                "' && rm -f sheet.png && montage -font DejaVu-Sans -pointsize 20 -label '%t' "
                "[0-9]*.png -tile 6x -geometry +10+10 sheet.png";
            EXPECT_EQ(std::system(command.c_str()), 0);
        }
    }
};
// The variable only exists to have its initializer run before main, as an environment must be
// registered before the tests start. GoogleTest owns the object and deletes it.
[[maybe_unused]] const testing::Environment* const sheet = testing::AddGlobalTestEnvironment(new sheet_t);

// --- The viewer's side

using local::session_event_t;

class viewer_windows : public main_window_test_t {
protected:
    // Ends a call as soon as the other side has heard it, so the window comes from "Connecting..."
    // straight to the message for this result.
    void call_and_hear(result_t result) {
        test_other_host_t& host = call();
        EXPECT_TRUE(host.hears("call"));
        host.tell(local::end_t(result));
    }
    // Tells the windows a new network state. It is a new object for each call, so a state that was
    // handed over earlier doesn't change afterwards. A reason is only needed with failed.
    void set_relay(vorlix::relay_state_t state, result_t result = result_success) {
        const auto now = make_ref<ipc::network_state_t>();
        now->port = 7070;
        now->relay.state = state;
        now->relay.last_result = result;
        set_network(now);
    }
    // Each item opens a dialog that says this.
    static void take_pictures_of_dialogs(test_desktop_t& desktop,
                                         std::initializer_list<std::pair<const char*, const char*>> items) {
        // The item must be in the menu "Actions", and its dialog must have a "Cancel". That click
        // closes the dialog again, so that the next round can reach the menu. The label of the
        // item also names the picture.
        for (const auto& [item, text] : items) {
            desktop.click("Actions");
            desktop.click(item);
            desktop.wait_for(text);
            take_picture(item);
            desktop.click("Cancel");
        }
    }
};

TEST_F(viewer_windows, first_page) {
    use_windows([&](test_desktop_t& desktop) {
        using enum vorlix::relay_state_t;
        desktop.wait_for("Remote Device");
        take_picture("service starts");
        set_relay(connecting);
        desktop.wait_for("Your device can be reached at this address in your local network.");
        take_picture("without a relay");

        // The relay state told next is the same as before; what differs is that there is now a
        // relay address and an ID. Waiting for the ID in its groups of three digits makes sure
        // that the page has taken them up.
        settings.put(layer_id_t::system, "kl.vorlix.boot_addrs", "relay.example:443");
        settings.put(layer_id_t::system, "kl.vorlix.id", "123456789");
        set_relay(connecting);
        desktop.wait_for("123 456 789");
        take_picture("relay connecting");
        set_relay(connected);
        desktop.wait_for("Your device can be reached at this address.");
        take_picture("relay connected");
        // Button 3 is the right one, which opens the menu.
        desktop.click("123 456 789", 3);
        desktop.wait_for("Copy invitation text");
        take_picture("menu of the own address");
        desktop.press("Escape");
        // From here to "no service" no text is waited for. The pictures rely on the pause in
        // take_picture to show the new state.
        set_relay(failed, result_timeout);
        take_picture("relay out of reach");
        set_relay(failed, vorlix_invalid_ver);
        take_picture("relay refuses this version");
        set_network(nullptr, false);
        take_picture("no service");

        // What has changed meanwhile
        set_relay(connecting);
        call_and_hear(tramix_rejected);
        desktop.wait_for("Session Rejected");
        // The relay fails while the message about the session is still open. After "OK" the first
        // page comes back, and the picture shows which state it has then.
        set_relay(failed, result_timeout);
        desktop.click("OK");
        desktop.wait_for("Remote Device");
        take_picture("after a session");
    });
}

TEST_F(viewer_windows, way_to_a_session) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        EXPECT_TRUE(host.hears("call"));
        desktop.wait_for("Connecting...");
        take_picture("connecting");
        // One question is filled further and sent again, so what an earlier step has set stays in
        // the later ones. At first it has no salts: there is no password to ask for, only a user
        // to wait for.
        local::login_question_t question;
        question.flags = peer::login_question_t::user_may_accept;
        host.tell(question);
        desktop.wait_for("Please wait for the remote side to accept your session request.");
        take_picture("waiting for the user");
        question.salts = blob_alloc(16);
        question.context = blob_alloc(16);
        question.may_remember = true;
        // The elements of such a list must all have the same type, hence the uint32_t around the
        // enumerators: with 0u for the first, each is a pair of an unsigned number and a text.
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
        // The salts and flags of the last password question are still set; the kind alone turns it
        // into a question for the code.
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
                                 tramix_auto_disconnect,
                                 tramix_ipc_error,
                                 tramix_kicked};
    use_windows([&](test_desktop_t& desktop) {
        for (const result_t end : ends) {
            call_and_hear(end);
            // Each result has its own message, so there is no common text to wait for. That
            // "Connecting..." is gone is the sign they share.
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Connecting..."); }));
            take_picture(std::string(end.to_string().view()));
        }
        // The result tramix_ipc_error was already in the list. Here it comes while there is no
        // network state, and the message waited for is the one about the missing service.
        set_network(nullptr, false);
        call_and_hear(tramix_ipc_error);
        desktop.wait_for("Kelvane not Running");
        take_picture("no service for a call");
    });
}

TEST_F(viewer_windows, session) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(),
                    {permission_id_t::input, permission_id_t::restart, permission_id_t::privacy_feature});
        wait_for_picture();
        take_picture("session");
        // Escape closes the menu, or the next click would meet an open one.
        for (const char* menu : {"Actions", "Keyboard settings", "Display settings", "Permissions"}) {
            desktop.click(menu);
            take_picture(std::string("menu ") + menu);
            desktop.press("Escape");
        }
        take_pictures_of_dialogs(
            desktop, {{"Switch sides", "Switch Sides"}, {"Restart remote device", "Remote Restart"}});
        using enum session_event_t;
        // Only the notice of restart_failed is closed by a click. The others are still open when
        // the next event is told, so the windows must cope with one notice following another.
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
        // The folder doesn't exist, so saving must fail. Both settings have to be there before the
        // menu item is clicked.
        settings.put(layer_id_t::system, "kl.privacy.scrshot.path_cfg", "2");
        settings.put(layer_id_t::system, "kl.privacy.scrshot.path", "/media/a disk that isn't there");
        desktop.click("Actions");
        desktop.click("Take screenshot");
        desktop.wait_for("Screenshot Not Saved");
        take_picture("screenshot not saved");
        desktop.click("OK");
        // Full screen comes last, as nothing here leaves it again.
        desktop.click("Display settings");
        desktop.click("Fullscreen mode");
        take_picture("full screen");
    });
}

// With what Linux hosts don't have.
TEST_F(viewer_windows, session_with_another_system) {
    use_windows([&](test_desktop_t& desktop) {
        using enum peer::capability_t;
        using enum session_event_t;
        test_other_host_t& host = call();
        EXPECT_TRUE(host.hears("call"));
        host.tell(choose_terminal);
        desktop.wait_for("User account");
        take_picture("users to choose from");

        // A second call, while the first one still waits for an account to be chosen. From here on
        // the test only speaks through other.
        test_other_host_t& other = call();
        // Capabilities of different systems are put together in one record, so that a single
        // picture of a menu can hold all its items.
        other.let_in({.capabilities = peer::capability_flags_t::of(keyboard2,
                                                                   request_elevation,
                                                                   request_elevation_pw,
                                                                   send_sas,
                                                                   android_keys,
                                                                   remote_restart,
                                                                   volatile_token,
                                                                   switch_sides),
                      .platform = peer::platform_android},
                     {permission_id_t::input, permission_id_t::sas, permission_id_t::restart},
                     3);
        wait_for_picture();
        for (const char* menu : {"Actions", "Keyboard settings"}) {
            desktop.click(menu);
            take_picture(std::string("all of the menu ") + menu);
            desktop.press("Escape");
        }
        take_pictures_of_dialogs(desktop,
                                 {{"Request elevation", "Transmit authentication data"},
                                  {"Restart remote device", "Remote Restart"}});
        for (const auto event :
             {cannot_capture, elevation_failed, elevation_denied, wrong_credentials, waits_for_consent}) {
            other.tell(event);
            // The same event can look different by host: cannot_capture is waited for with "Retry"
            // here, but with "OK" in the test before, where the host sent our own version record.
            desktop.wait_for(event == cannot_capture      ? "Retry"
                             : event == waits_for_consent ? "Cancel"
                                                          : "OK");
            take_picture("notice " + std::to_string(static_cast<int>(event)) + " of another system");
            // The two notices without an "OK" stay open. The next event, or after the last one the
            // answer below, arrives on top of them.
            if (event != cannot_capture && event != waits_for_consent)
                desktop.click("OK");
        }
        other.answer(session_command_t::send_screen, peer::command_result_t::unsupported);
        desktop.wait_for("Not supported");
        take_picture("no screen to be shown");
    });
}

TEST(failure_window, in_place_of_them) {
    use_windows([&](test_desktop_t& desktop) {
        // The variable lives on the test's thread, but its window belongs to the other one. So it
        // is filled and emptied there, and the reset at the end must come before the lambda
        // returns: otherwise the destructor would take the widgets down on the wrong thread.
        std::optional<failure_window_t> window;
        test_windows().thread.send(
            [&] { window.emplace(tr("kl.linux.root_dialog.text"), callable_t<void()>()); });
        desktop.wait_for("OK");
        take_picture("started by root");
        // emplace destroys the first window before it makes the second. The text is a translation
        // and only known at run time, so the format can't be checked by the compiler.
        test_windows().thread.send([&] {
            window.emplace(
                string_format(runtime_format(tr("kl.linux.no_settings")), "/home/somebody/.kelvane"),
                callable_t<void()>());
        });
        desktop.wait_for("OK");
        take_picture("no settings");
        test_windows().thread.send([&] { window.reset(); });
    });
}

// --- The user who is asked

class host_windows : public callers_window_test_t {
protected:
    using callers_window_test_t::callers_window_test_t;

    // Sends what the service would tell about a caller. A verified one has an ID and a name such
    // as "office@kl"; another has the ID 0 and an IP address, and only that can be made into an
    // endpoint. With is_asked false the tests don't wait for "Accept".
    static void ask(test_visitor_t& visitor, bool is_verified, const char* address, bool is_asked = true) {
        local::visitor_t record;
        record.viewer.name = "Alice";
        record.viewer.address = address;
        record.viewer.id = is_verified ? 123456789 : 0;
        record.viewer.is_verified = is_verified;
        if (!is_verified)
            record.address = vorlix::endpoint_t(address);
        record.channel_mask = 125;
        record.is_asked = is_asked;
        visitor.tell_service_end(record);
    }
};

TEST_F(host_windows, callers) {
    use_windows([&](test_desktop_t& desktop) {
        const auto first = host.connect();
        ask(*first, false, "10.0.0.2");
        desktop.wait_for("Accept");
        take_picture("a caller");
        // Hovering is enough to show the rights, so the pointer is moved there without a click.
        desktop.move(desktop.wait_for("more...").place.center());
        desktop.wait_for("Control my device's keyboard and mouse");
        take_picture("all of his rights");
        desktop.click("Allow to take control");
        desktop.wait_for("Custom Permissions");
        take_picture("with one right less");
        // The second click gives the right back. Then the pointer goes to the corner, away from
        // what the hovering had opened, before "Accept" is clicked.
        desktop.click("Allow to take control");
        desktop.move({5, 5});
        desktop.click("Accept");
        // The order matters: the click on "Accept" sends the permissions, and the viewer enters
        // only when they have arrived. A failed ASSERT leaves just this lambda, not the test
        // around it.
        ASSERT_TRUE(first->wait_for<local::permissions_t>());
        first->enter();
        ASSERT_TRUE(first->wait_for<peer::batch_t>());
        bring_back(desktop);
        take_picture("he is in");
        // Only the cipher and the fingerprint are filled in. With the rest at its defaults the
        // window speaks of the server network.
        local::route_t route;
        route.cipher = "TLS_AES_256_GCM_SHA384";
        route.fingerprint = "0123456789abcdef0123456789abcdef01234567";
        first->tell_service_end(route);
        desktop.wait_for("No direct connection.\nUsing the server network.");
        take_picture("by the relay");
        const auto second = host.connect();
        ask(*second, true, "a-rather-long-alias-of-a-computer@kl");
        desktop.wait_for("Accept");
        take_picture("another one, whom the relay knows");
        // The keys go to the active window, so the main one is activated first. The ^ and $ keep
        // out windows that merely have the name in their title. "Cancel" then leaves both callers
        // as they are.
        desktop.run({"xdotool", "search", "--name", "^Kelvane$", "windowactivate"});
        desktop.press("alt+F4");
        desktop.wait_for("Close Sessions");
        take_picture("closing them all");
        desktop.click("Cancel");
        // Here the caller goes away while the question is still open, so it turns into a notice
        // with "Close". The casts give the list one type.
        for (const result_t end :
             {result_t(tramix_user_close), result_t(tramix_auth_failed), result_t(result_closed)}) {
            const auto other = host.connect();
            ask(*other, true, "office@kl");
            desktop.wait_for("Accept");
            other->tell_service_end(local::end_t(end));
            desktop.wait_for("Close");
            take_picture("end " + std::string(end.to_string().view()));
            desktop.click("Close");
        }
        // Nobody is asked this time: the service tells an admission that is already decided, with
        // user_switch as its way.
        const auto former_host = host.connect();
        ask(*former_host, true, "office@kl", false);
        local::admission_t admission;
        admission.way = connection_trace_kind::user_switch;
        admission.channel_mask = 125;
        admission.profile.kind = profile_choice_t::kind_t::plain;
        former_host->tell_service_end(admission);
        desktop.wait_for("Switch sides");
        take_picture("after the sides were switched");
    });
}

struct login_screen : host_windows {
    // The flag goes to the constructor inherited from callers_window_test_t and is the only
    // difference from host_windows.
    login_screen() : host_windows(true) {}
};

TEST_F(login_screen, tells_who_is_in) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        // Without a question there is no click on "Accept" and no wait for permissions, so the
        // viewer enters at once.
        ask(*viewer, false, "10.0.0.2", false);
        viewer->enter();
        desktop.wait_for("Disconnect");
        take_picture("on a login screen");
    });
}

} // namespace
} // namespace app
