/*
 * Drives the settings pages as a user would: a test opens a page with show, clicks and types
 * through the test_desktop_t that use_windows hands it, and compares the files or the store with
 * what should be there. Inside use_windows, calls that touch pages or widgets are sent to the
 * thread of test_windows(), and results are awaited with becomes or eventually, as they come a
 * little later. Values put on the fixed layer play what a build prescribes, while direct writes to
 * other layers play changes from elsewhere. Password strength is tested at the end without a
 * window.
 */
#include "ui/settings/test_settings.h"

#include <gtk/gtk.h>

#include <random>
#include <set>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "base/system/clocks.h"
#include "config/access_password.h"
#include "security/password_strength.h"
#include "security/permission_profiles.h"
#include "security/two_factor.h"
#include "services/service_clock.h"
#include "session/service/admission_rules.h"
#include "ui/settings/controls.h"
#include "ui/settings/test_authenticator.h"

namespace app {
namespace {

struct high_screen_t { // on which all of a page is to be seen
    high_screen_t() { test_screen = {1024, 1850}; }
};
// Bases are constructed in the order in which they are listed, so test_screen has its height
// before settings_test_t is set up. The other way round the fixture would begin with the size that
// was there before.
class settings : private high_screen_t, public settings_test_t {};
using namespace settings_number;

// What each control stores, and where.
struct control_t {
    uint32_t page;
    // This is the text that is clicked, so a label that is reworded has to be changed here, too.
    const char* text;
    const char* file;
    // The beginning of a line is enough: the token salt is given without its value, which nobody
    // knows beforehand. In other tests a leading "!" turns the expectation round, so that the line
    // must not be there.
    const char* line;
};
// The rows run in this order on one store, and a click has to change something to be seen. Session
// requests therefore go to 2 first and then back to 0, and the color is picked after the mode that
// uses it.
const control_t controls[] = {
    {interface, "Show Kelvane ID instead of Alias", "user.conf", "kl.ui.alias_or_id=true"},
    {interface, "On session close ask for comment", "user.conf", "kl.ui.comment_session=false"},
    {interface, "Open Address Book on startup", "user.conf", "kl.ui.abook_on_startup=true"},
    {interface,
     "Upon receipt of a chat message bring the accept window to the foreground",
     "user.conf",
     "kl.ui.to_top_on_chat=true"},
    {interface, "Hide sidebar in tab 'New Session'", "user.conf", "kl.roster.adv_view=false"},
    {interface,
     "Show tile 'Remote Device' in tab 'New Session'",
     "user.conf",
     "kl.ui.show_connect_group=false"},
    {security, "Never show incoming session requests", "system.conf", "kl.security.interactive_access=2"},
    {security, "Always show incoming session requests", "system.conf", "kl.security.interactive_access=0"},
    {security,
     "Allow other devices to save login information for this device",
     "system.conf",
     "kl.security.allow_logon_token=false"},
    {security, "Clear all tokens", "service.conf", "kl.vorlix.token_salt="},
    {security,
     "Access my device's clipboard",
     "system.conf",
     "kl.security.permission_profiles._default.permissions.clipboard_files=0"},
    {security,
     "Create TCP tunnels",
     "system.conf",
     "kl.security.permission_profiles._default.permissions.tcp_tunnel=1"},
    {security,
     "Control my device's keyboard and mouse",
     "system.conf",
     "kl.security.permission_profiles._default.permissions.restart=0"},
    {security,
     "Restrict access to your device to the following Kelvane addresses:",
     "system.conf",
     "kl.security.acl_enabled=true"},
    {security,
     "Automatically close inactive incoming sessions",
     "system.conf",
     "kl.security.auto_disconnect.mode=1"},
    {security, "Show the online status of remote devices", "system.conf", "kl.online_status.receive=false"},
    {privacy, "Hide", "user.conf", "kl.privacy.image.show=0"},
    {privacy, "Account Image", "user.conf", "kl.privacy.image.show=1"},
    {privacy, "Deactivated", "user.conf", "kl.privacy.bkgnd.show=3"},
    {privacy, "Screenshot", "user.conf", "kl.privacy.bkgnd.show=0"},
    {privacy, "Disabled", "user.conf", "kl.privacy.chat.path_cfg=0"},
    {privacy, "Default path", "user.conf", "kl.privacy.chat.path_cfg=1"},
    {privacy, "Color", "user.conf", "kl.privacy.wallpaper.mode=1"},
    {privacy, "#038575", "user.conf", "kl.privacy.wallpaper.color=#038575FF"},
    {privacy, "Picture", "user.conf", "kl.privacy.wallpaper.mode=2"},
    {display, "Best reaction time", "user.conf", "kl.image.quality_preset=2"},
    {display, "Show remote cursor", "user.conf", "kl.image.show_remote_cursor_option=1"},
    {display, "Transmit hotkeys", "user.conf", "kl.image.suppress_keys=false"},
    {display, "Follow remote cursor", "user.conf", "kl.image.follow_remote_cursor=true"},
    {display, "Follow remote window focus", "user.conf", "kl.image.follow_remote_focus=1"},
    {display, "Original size", "user.conf", "kl.image.viewmode=0"},
    {display, "Use default settings", "user.conf", "kl.session.remember_settings=false"},
    {audio, "Enable audio transmission", "user.conf", "kl.audio.transmit=false"},
    {audio, "Enable playback", "user.conf", "kl.audio.playback=false"},
    {vpn, "Automatically start and configure VPN connection", "user.conf", "kl.vpn.auto_config=false"},
    {recording,
     "Automatically record incoming sessions at the session start",
     "user.conf",
     "kl.recording.auto_start.incoming=1"},
    {recording,
     "Automatically record outgoing sessions at the session start",
     "user.conf",
     "kl.recording.auto_start.outgoing=1"},
    {wake_on_lan, "Disabled", "system.conf", "kl.wol.mode=0"},
    {wake_on_lan, "Enabled for the following devices only", "system.conf", "kl.wol.mode=2"},
    {capture, "Use XDamage workaround", "user.conf", "kl.image.use_xdamage_hack=true"},
    {capture, "Use XDamage", "user.conf", "kl.image.use_xdamage=false"},
    {file_transfer, "Show parent folder in file list", "user.conf", "kl.files.enable_parent_folder=false"},
};

TEST_F(settings, are_stored_at_once) {
    show(controls[0].page);
    g_object_set(
        gtk_settings_get_default(), "gtk-double-click-time", 1, nullptr); // he clicks faster than people
    use_windows([&](test_desktop_t& desktop) {
        for (const control_t& control : controls) {
            // send returns when the call is done, so the click can't hit the page of the row
            // before.
            test_windows().thread.send([&] { show(control.page); });
            desktop.click(control.text);
            // An expectation that fails doesn't end the loop, so one run tells about the other
            // rows as well; the label says which one it was.
            EXPECT_TRUE(becomes(control.file, control.line)) << control.text;
        }
    });
}

// The frame around a screen that is seen, which is off as shipped.
TEST_F(settings, change_the_look_of_a_frame_as_a_whole) {
    // The first show sets up the store that the next line needs. The privacy page is opened after
    // the feature is on, so that it is built with the frame's controls.
    show(capture);
    store->put(layer_id_t::fixed, "kl.features.screen_frame", "true");
    show(privacy);
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Enable");
        EXPECT_TRUE(becomes("user.conf", "kl.privacy.screen_frame.mode=1"));
        // The field for the width is found by the value it shows, and ctrl+a makes the new number
        // replace the old one instead of adding to it.
        desktop.click("10");
        desktop.press("ctrl+a");
        desktop.type("25");
        store->write(layer_id_t::user, "kl.privacy.screen_frame.color.watched", "#00FF0020"); // by others
        desktop.press("Tab");
        // Neither leaving the field nor the color that changed meanwhile may store the width. The
        // click on Apply then shows that the 25 has survived both.
        EXPECT_TRUE(becomes("user.conf", "!kl.privacy.screen_frame.width=25"));
        desktop.click("Apply");
        EXPECT_TRUE(becomes("user.conf", "kl.privacy.screen_frame.width=25"));
    });
}

TEST_F(settings, change_nothing_when_somebody_looks) {
    for (const auto installation : {installation_t::own, installation_t::of_computer}) {
        show(interface, installation);
        // Saving first brings the files to the state that the store would give them anyway, so
        // that a difference found later comes from looking at the pages.
        store->save(layer_id_t::any);
        const auto all = [&] {
            return files.read("user.conf") + files.read("system.conf") + files.read("service.conf");
        };
        const std::string before = all();
        for (const settings_row_t& row : settings_rows())
            show(row.number);
        // The window is closed before the files are read again, because a page could also store
        // something on its way out.
        close();
        EXPECT_EQ(all(), before);
        // The next turn is about another kind of installation and has to begin with a new store,
        // which show then sets up.
        store.reset();
    }
}

TEST_F(settings, have_no_page_for_what_is_switched_off) {
    // Opened and closed again to have a store. The feature is switched off while no window is
    // there, so the next one is built without the page.
    show(interface);
    close();
    store->put(layer_id_t::fixed, "kl.features.sess_record", "false");
    show(interface);
    use_windows([&](test_desktop_t& desktop) {
        // Waits for a row that has to be there before looking for the one that must not be. In a
        // window that is still empty the second check would prove nothing.
        desktop.wait_for("Wake-On-LAN");
        EXPECT_FALSE(desktop.shows("Recording"));
    });
}

// Nobody can call here, so it is about the computers that are called.
TEST_F(settings, say_what_own_sessions_give_away) {
    show(interface);
    close();
    store->put(layer_id_t::fixed, "kl.features.accept", "false");
    show(security);
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Access my device's clipboard");
        // The same label as in the table above, but another place: with accept off the box writes
        // two keys of its own instead of the rights in a permission profile, and one click has to
        // change both.
        EXPECT_TRUE(becomes("system.conf", "kl.security.frontend_clipboard=0"));
        EXPECT_TRUE(becomes("system.conf", "kl.security.frontend_clipboard_files=0"));
    });
}

// A customised build forbids files for a while.
TEST_F(settings, keep_a_right_as_it_was_while_it_is_fixed) {
    show(interface);
    close();
    store->put(layer_id_t::fixed, "kl.security.permission_profiles._default.permissions.file_manager", "0");
    show(security);
    use_windows([&](test_desktop_t& desktop) {
        // Another right of the same profile is changed. Saving it must not write the fixed right
        // along with it, or the 0 that the build prescribes would become the user's own and remain
        // when the build no longer prescribes it.
        desktop.click("Hear my device's sound output");
        EXPECT_TRUE(becomes("system.conf", "kl.security.permission_profiles._default.permissions.audio=0"));
        EXPECT_TRUE(
            becomes("system.conf", "!kl.security.permission_profiles._default.permissions.file_manager="));
    });
}

TEST_F(settings, open_with_any_malformed_value) {
    show(interface);
    // The text is no number and no color, and it holds the ";" and ":" that separate the entries
    // of the address list, so the readers of lists get something to stumble over as well.
    for (const config_entry_t& entry : store->list_keys("kl.")) {
        // The feature switches keep their values, because they decide which pages and sections
        // there are to open. The names are listed without "kl.", which is put in front again for
        // writing.
        if (!entry.name.starts_with("features.") && !entry.name.starts_with("ui.cfg_"))
            store->write(layer_id_t::service, "kl." + entry.name, "#x;:");
    }
    // The first round goes through the window that was open while the values came in, the second
    // through a new one. Nothing is compared: the test passes when the pages can be opened without
    // a crash.
    for (const settings_row_t& row : settings_rows())
        show(row.number);
    close();
    for (const settings_row_t& row : settings_rows())
        show(row.number);
}

TEST_F(settings, tell_screen_readers_what_each_control_is) {
    // Called for what it starts, since GTK has no default settings before there is a display.
    test_windows();
    // In GTK 2 this module gives the widgets their accessible objects, with roles and names. It is
    // set before the first page is shown.
    g_object_set(gtk_settings_get_default(), "gtk-modules", "gail", nullptr);
    show(interface);
    store->put(layer_id_t::fixed, "kl.features.screen_frame", "true");
    // Switched on so that the controls that depend on these two modes are enabled and get looked
    // at, too.
    for (const char* const line : {"kl.security.acl_enabled", "kl.security.auto_disconnect.mode"})
        store->write(layer_id_t::system, line, "1");
    use_windows([&](test_desktop_t&) {
        for (const settings_row_t& row : settings_rows()) {
            test_windows().thread.send([&] {
                show(row.number);
                // A line passes if it says what the control is for, or if it has a name in quotes
                // that isn't empty. So "check 'Hide'" is good, while "entry ''" is reported with
                // the title of its page.
                for (const std::string& line : spoken(window_widget()))
                    EXPECT_TRUE(
                        line.find(" for ") != std::string::npos ||
                        (line.find(" '") != std::string::npos && line.find(" ''") == std::string::npos))
                        << row.title << ": " << line;
            });
        }
    });
}

// All that shows and can be clicked or written.
void list_controls(GtkWidget* widget, gpointer found) {
    // What is hidden or grey can't take the focus, and neither can what lies within it, so the
    // walk ends there.
    if (!gtk_widget_get_mapped(widget) || !gtk_widget_is_sensitive(widget))
        return;
    if (g_object_get_data(G_OBJECT(widget), "control") || GTK_IS_ENTRY(widget))
        static_cast<std::set<GtkWidget*>*>(found)->insert(widget);
    // Unlike gtk_container_foreach, this also visits the internal children of a container. The
    // function hands itself on as the callback, which is why the set comes as an untyped pointer.
    if (GTK_IS_CONTAINER(widget))
        gtk_container_forall(GTK_CONTAINER(widget), list_controls, found);
}

TEST_F(settings, are_reached_by_keys) {
    show(interface);
    store->put(layer_id_t::fixed, "kl.features.screen_frame", "true");
    for (const char* const line : {"kl.security.acl_enabled", "kl.security.auto_disconnect.mode"})
        store->write(layer_id_t::system, line, "1");
    // This is the choice of a custom name, which brings up the field for it.
    store->write(layer_id_t::user, "kl.privacy.name.show", "2");
    use_windows([&](test_desktop_t&) {
        for (const settings_row_t& row : settings_rows()) {
            std::string missed;
            const auto reach_all = [&] {
                GtkWidget* const window = window_widget();
                std::set<GtkWidget*> left;
                list_controls(window, &left);
                // With nothing listed there would be nothing to miss, and a page that isn't there
                // yet would pass.
                EXPECT_GT(left.size(), 10u) << row.title;
                // Without a focus the way through the window begins anew at each attempt, and not
                // where the last one ended.
                gtk_window_set_focus(GTK_WINDOW(window), nullptr);
                // Moves the focus by one and tells whether it came to a control that hadn't been
                // reached before. One that was seen already is no longer in the set, so erase
                // gives 0; this ends the loop over the arrows even where they lead round in a
                // circle.
                const auto go = [&](GtkDirectionType direction) {
                    gtk_widget_child_focus(window, direction);
                    GtkWidget* const focus = gtk_window_get_focus(GTK_WINDOW(window));
                    return focus && left.erase(focus) > 0;
                };
                // Tab may lead round the window without end, so the number of turns is what stops
                // it.
                for (int i = 0; i < 100; ++i) { // the arrows lead through what belongs together
                    if (go(GTK_DIR_TAB_FORWARD))
                        while (go(GTK_DIR_DOWN)) {
                        }
                }
                // An attempt can come too early and be repeated, so the list holds what the latest
                // one has missed. A widget without a name is listed by its type.
                missed.clear();
                for (GtkWidget* const widget : left) {
                    const char* const name = atk_object_get_name(gtk_widget_get_accessible(widget));
                    missed += std::string(name ? name : G_OBJECT_TYPE_NAME(widget)) + "; ";
                }
            };
            test_windows().thread.send([&] { show(row.number); });
            EXPECT_TRUE(eventually([&] { // it takes a moment to come to the screen
                test_windows().thread.send(reach_all);
                return missed.empty();
            })) << row.title
                << ": " << missed;
        }
    });
}

// The administrator's window, which has the same files, and a view of them of its own.
class administrators_window_t final : private application_t {
public:
    explicit administrators_window_t(config_store_t& settings) : settings_(settings) {
        // The pool is handed out by surroundings, so it runs before there is a panel that could
        // ask for it.
        pool_.start();
        panel_.emplace(static_cast<application_t&>(*this), nullptr);
        window_.emplace(window_style_t{.title = "administrator", .size = {800, 700}}, *panel_);
        window_->show();
    }
    void show(uint32_t page) { panel_->show(page); }
    GtkWidget* gtk() const { return window_->gtk(); }

private:
    // This window runs on the same UI thread as the user's, but with a store, a pool and an X
    // connection of its own. Changes therefore reach it through the files and a reload, not
    // through shared memory.
    session_t::surroundings_t surroundings() override {
        return {.pool = pool_,
                .ui = test_windows().thread,
                .x11 = x11_,
                .settings = settings_,
                .features = features_,
                .open_link = [](const auto&) {},
                .owner = [] { return local::person_t(); }};
    }
    lasting_sender_t& service() override { return service_; }
    void open_window(const string_t& /*address*/, uint32_t /*channels*/) override {}
    ref_ptr<ipc::network_state_t> network() const override { return nullptr; }
    void end() override {}

    config_store_t& settings_;
    const feature_list_t features_ = basic_viewer_features();
    lasting_sender_t service_;
    x_dispatcher_t x11_{test_windows().desktop.display().c_str()};
    worker_pool_t pool_{1};
    // Members are destroyed in reverse order: first the window, then the panel it shows, then the
    // pool and the X connection that surroundings hands out. Moved further up, the panel would
    // outlive what it may still use.
    std::optional<settings_panel_t> panel_;
    std::optional<window_t> window_;
};

// All that can be switched by one click, without a dialog.
std::vector<AtkObject*> find_switches(AtkObject* object) {
    // The result holds no references. The pointers are good for as long as the widgets are, so
    // they are to be used in the same call on the UI thread that collected them.
    std::vector<AtkObject*> all;
    AtkStateSet* const states = atk_object_ref_state_set(object);
    const AtkRole role = atk_object_get_role(object);
    const char* const name = atk_object_get_name(object);
    // These boxes open a dialog for a password or a code, which would stand in the way of the
    // clicks that follow.
    const bool can_be_switched = (role == ATK_ROLE_CHECK_BOX || role == ATK_ROLE_RADIO_BUTTON) &&
                                 !strstr(name, "unattended") && !strstr(name, "two-factor");
    if (can_be_switched && atk_state_set_contains_state(states, ATK_STATE_SENSITIVE))
        all.push_back(object);
    // Read before the set of states is released. A grey object is left out but still searched,
    // whereas below a hidden one, such as a page that isn't shown, nothing is looked for.
    const bool is_visible = atk_state_set_contains_state(states, ATK_STATE_VISIBLE);
    g_object_unref(states);
    for (int i = 0; is_visible && i < atk_object_get_n_accessible_children(object); ++i) {
        AtkObject* const child = atk_object_ref_accessible_child(object, i);
        const auto more = find_switches(child);
        all.insert(all.end(), more.begin(), more.end());
        g_object_unref(child); // its widget keeps it
    }
    return all;
}

// A second window of the user's differs from the administrator's in other pages only. What is half written in
// the first one stays, whatever happens.
TEST_F(settings, are_the_same_in_all_windows_in_the_end) {
    test_windows();
    g_object_set(gtk_settings_get_default(), "gtk-modules", "gail", nullptr);
    show(security);
    config_store_t second, third;
    config_store_t* const all_stores[] = {&*store, &second, &third};
    files.start_administrator(second);
    files.start_administrator(third);
    for (config_store_t* const from : all_stores) { // as the service does
        // A store that has written tells the other two to load that layer again. The reload is
        // posted and not run at once, so it comes after the click that caused it and not in the
        // middle of the writing.
        from->set_layer_changed([&, from](layer_id_t changed) {
            for (config_store_t* const to : all_stores) {
                if (to != from)
                    test_windows().thread.post([to, changed] { to->reload(changed); });
            }
        });
    }
    administrators_window_t second_window(second), third_window(third);
    const struct {
        std::function<void(uint32_t)> show;
        GtkWidget* gtk;
    } windows[] = {{[&](uint32_t page) { show(page); }, window_widget()},
                   {[&](uint32_t page) { second_window.show(page); }, second_window.gtk()},
                   {[&](uint32_t page) { third_window.show(page); }, third_window.gtk()}};
    // SEED repeats the numbers of an earlier run, and STEPS replaces the usual 40 clicks. The seed
    // is printed with a failure. The standard lays down what minstd_rand yields, and a plain
    // remainder picks from it, so the same seed gives the same numbers with another library, too.
    const char* const wanted_seed = std::getenv("SEED");
    const auto seed = wanted_seed ? std::strtoul(wanted_seed, nullptr, 10) : std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::minstd_rand random(seed);
    const char* const count = std::getenv("STEPS");
    constexpr uint32_t pages[] = {security, wake_on_lan}; // what they show counts at once
    use_windows([&](test_desktop_t&) {
        const auto on_ui = [](const auto& call) { test_windows().thread.send([&] { call(); }); };
        // Only check boxes and radio buttons are compared. The fields are left out on purpose, as
        // the first window holds a 25 that isn't stored and that the others can't show.
        const auto switches = [](GtkWidget* window) {
            std::string lines;
            for (const std::string& line : spoken(window))
                lines += line.starts_with("check") || line.starts_with("radio") ? line + "\n" : "";
            return lines;
        };
        GtkEntry* minutes = nullptr;
        // The mode has to be on, because list_controls passes over a field that is grey. The field
        // is then recognised by the 10 minutes it shows.
        store->write(layer_id_t::system, "kl.security.auto_disconnect.mode", "1");
        ASSERT_TRUE(eventually([&] {
            on_ui([&] {
                std::set<GtkWidget*> found;
                list_controls(window_widget(), &found);
                for (GtkWidget* const widget : found) {
                    if (GTK_IS_ENTRY(widget) && gtk_entry_get_text(GTK_ENTRY(widget)) == std::string("10"))
                        minutes = GTK_ENTRY(widget);
                }
            });
            return minutes;
        }));
        // Typed but not applied: this is the half written value that has to last through the
        // clicks.
        on_ui([&] { gtk_entry_set_text(minutes, "25"); });
        for (int step = 0; step < (count ? std::atoi(count) : 40); ++step) {
            // Page, search and click go in one call, so that no posted reload can come in between
            // and take away the control that was picked.
            on_ui([&] {
                const auto& window = windows[random() % std::size(windows)];
                window.show(pages[random() % std::size(pages)]);
                const auto all = find_switches(gtk_widget_get_accessible(window.gtk));
                ASSERT_FALSE(all.empty());
                // Action 0 of a button is its click, so this switches the box as a user would,
                // without needing to know where on the screen it is.
                atk_action_do_action(ATK_ACTION(all[random() % all.size()]), 0);
            });
        }
        for (const uint32_t page : pages) {
            std::set<std::string> shown;
            // The set keeps equal texts once, so a single entry means that the three windows
            // agree. Reloads may still be on their way, hence the repeated attempts, each with an
            // empty set. The second condition rules out that they agree because they show no
            // switches.
            EXPECT_TRUE(eventually([&] {
                on_ui([&] {
                    shown.clear();
                    for (const auto& window : windows) {
                        window.show(page);
                        shown.insert(switches(window.gtk));
                    }
                });
                return shown.size() == 1 && *shown.begin() != "";
            })) << testing::PrintToString(shown);
        }
        on_ui([&] { EXPECT_EQ(gtk_entry_get_text(minutes), std::string("25")); });
    });
    // The handlers refer to stores that end with this function, while the first store belongs to
    // the fixture and lives on. Left in place, its handler would reach for what is gone.
    for (config_store_t* const each : all_stores)
        each->set_layer_changed({});
    close();
    // Apply was not clicked, yet closing the window is expected to keep the 25 minutes, which are
    // 1500 seconds in the file.
    EXPECT_TRUE(becomes("system.conf", "kl.security.auto_disconnect.timeout=1500"));
}

TEST_F(settings, set_a_password_that_nobody_else_can_read) {
    show(set_password);
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Password:");
        desktop.type("kitten");
        desktop.wait_for("This password is too weak.");
        desktop.press("ctrl+a");
        desktop.type("Tr0ub4dor&3");
        desktop.wait_for("This password is safe.");
        desktop.press("Tab");
        desktop.type("Tr0ub4dor&4");
        desktop.wait_for("Passwords do not match.");
        // The second field ends in 4 and the first in 3. Taking the last character back and typing
        // 3 makes them equal, and the message has to follow.
        desktop.press("BackSpace");
        desktop.type("3");
        desktop.wait_for("This password is safe.");
        desktop.press("Return");
        desktop.wait_for("Enable unattended access");
        EXPECT_TRUE(eventually([&] { return permission_profiles_t(*store).has_passwords(); }));
        const permission_profile_t profile = permission_profiles_t(*store).get(profile_default);
        // The digest is worked out again from the typed password and the stored salt, so this
        // proves that the dialog passed on exactly what was typed.
        EXPECT_EQ(profile.password, blob_to_hex(password_digest("Tr0ub4dor&3", blob_from_hex(profile.salt))));
        // The digest belongs in service.conf. Found in system.conf as well, it would be open to
        // those who may read the common settings.
        EXPECT_NE(files.read("service.conf").find(profile.password.c_str()), std::string::npos);
        EXPECT_EQ(files.read("system.conf").find(profile.password.c_str()), std::string::npos);

        desktop.click("Enable unattended access"); // and without one again
        EXPECT_TRUE(eventually([&] { return !permission_profiles_t(*store).has_passwords(); }));
    });
}

// As that of a customised build: a new one would never count.
TEST_F(settings, ask_for_no_password_where_it_is_fixed) {
    show(interface);
    const auto [hash, salt] = password_hash_texts("built in");
    store->put(layer_id_t::fixed, "kl.security.permission_profiles._default.pwd", hash);
    store->put(layer_id_t::fixed, "kl.security.permission_profiles._default.salt", salt);
    use_windows([&](test_desktop_t& desktop) {
        // Asked for just as a link to the password would do it. The page comes up, but show_part
        // turns back where no password can be set, so the label is awaited first and the question
        // must then be absent.
        test_windows().thread.send([&] { show(set_password); });
        desktop.wait_for("Enable unattended access");
        EXPECT_FALSE(desktop.shows("Confirm Password:"));
    });
}

// He looks something up in between, and a link there leads to another page of the settings.
TEST_F(settings, show_nothing_as_on_that_was_only_begun) {
    show(security);
    ASSERT_TRUE(access_password_set(*store, "secret"));
    use_windows([&](test_desktop_t& desktop) {
        for (const auto& [text, question] : {std::pair("Enable unattended access", "Confirm Password:"),
                                             {"Enable two-factor authentication", "Verification code"}}) {
            for (int time = 0; time < 2; ++time) { // a click on a box that is on would ask nothing
                desktop.click(text);
                desktop.wait_for(question);
                // The page changes behind the open question, which has to be there still. Escape
                // then gives it up, and the second turn gets its question only if the box went
                // back to off.
                test_windows().thread.send([&] { show(privacy); }); // from another page of the window
                desktop.wait_for(question);
                desktop.press("Escape");
            }
        }
    });
}

// The service goes by the files, so whoever was let in before still is, and may do the same.
TEST_F(settings, tell_when_the_disk_keeps_what_was_there) {
    show(security);
    ASSERT_TRUE(access_password_set(*store, "secret") &&
                permission_profiles_t(*store).set_password(profile_default, "another") &&
                two_factor_key_store(*store, two_factor_key_generate()));
    // A directory under the name of a file makes writing that file fail. Taking away the right to
    // write would not do so for root.
    const string_t kept[] = {system_config_path("system.conf"), system_config_path("service.conf")};
    for (const string_t& file : kept) {
        unlink(file.c_str());
        ASSERT_EQ(mkdir(file.c_str(), 0700), 0);
    }
    use_windows([&](test_desktop_t& desktop) {
        for (const char* text : {"Control my device's keyboard and mouse",
                                 "Clear all tokens",
                                 "Enable two-factor authentication",
                                 "Enable unattended access"}) {
            // The boxes and the button have to report the failure one by one, as nothing may look
            // changed when the files still say otherwise. The message is closed before the next
            // click, or it would cover the control.
            desktop.click(text);
            desktop.wait_for("Error");
            desktop.click("OK");
        }
        for (const string_t& file : kept)
            rmdir(file.c_str());
        desktop.click("Clear all tokens"); // which takes the others with it
        EXPECT_TRUE(becomes("service.conf", "kl.vorlix.token_salt="));
        EXPECT_FALSE(desktop.shows("Error"));
    });
}

TEST_F(settings, switch_a_profile_on_that_holds_no_value) {
    // Written before the first show, so that the store finds it when it is set up. Two of the
    // values are words where 0 or 1 belongs, and the third is a proper one.
    files.write("system.conf",
                "@_default.permissions.audio=yes\n"
                "@_default.changeable_in_accept_window.input=on\n"
                "@_default.permissions.vpn=1\n");
    show(security);
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Profile enabled");
        // Switching the profile on must not turn an unreadable "yes" into a permission, so audio
        // comes out as 0. The right to use the VPN, which was readable, is kept.
        EXPECT_TRUE(becomes("system.conf", "kl.security.permission_profiles._default.permissions.audio=0"));
        const permission_profile_t profile = permission_profiles_t(*store).get(profile_default);
        EXPECT_TRUE(profile.is_enabled() && profile.has(permission_id_t::vpn));
    });
}

// A service whose clock is ten minutes ahead of this computer's.
class clock_service_t final : public packet_sender_t {
public:
    static constexpr int64_t lead_s = 600;

    // Answers within the call and gives back the number of the request, by which the asker can
    // tell which answer belongs to it. Other records are dropped.
    void send(const packet_t& record) override {
        if (!record.is<ipc::time_request_t>())
            return;
        const auto answer = make_ref<ipc::service_time_t>();
        answer->number = static_cast<const ipc::time_request_t&>(record).number;
        // The clock counts microseconds and the answer milliseconds, so the time is divided by
        // 1000 and the lead of 600 seconds is added as 600000.
        answer->ms = wall_clock_us() / 1000 + lead_s * 1000;
        handlers_.deliver(answer);
    }
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t handler) override { handlers_.add(std::move(handler)); }
    void remove_handler(uint8_t type) override { handlers_.remove(type); }

private:
    record_handler_table_t handlers_;
};

TEST_F(settings, switch_a_second_factor_on_by_what_is_on_the_screen) {
    clock_service_t clock;
    service_.set_service(&clock);
    show(security);
    ASSERT_TRUE(access_password_set(*store, "secret"));
    // The alias has an "@" and a space because both need escaping in the address for the
    // authenticator, where they become %40 and %20.
    store->write(layer_id_t::system, "kl.vorlix.alias", "anna@home office");
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Enable two-factor authentication");
        desktop.wait_for("Verification code");
        const authenticator_t phone(desktop);
        EXPECT_EQ(phone.uri,
                  "otpauth://totp/Kelvane:anna%40home%20office?secret=" + phone.key + "&issuer=Kelvane\n");
        const auto write = [&](const std::string& code) {
            desktop.press("ctrl+a");
            desktop.type(code);
            sleep_ms(200);
            desktop.press("Return");
        };
        // Changes the last digit of the right code, with 9 going to 0: 123459 would become 123450.
        // It is still six digits long and can only be refused for its value.
        std::string wrong = phone.code(clock.lead_s);
        wrong.back() = wrong.back() == '9' ? '0' : static_cast<char>(wrong.back() + 1);
        // The first code goes by this computer's clock and is ten minutes late for the service.
        // The second is 90 seconds late, which is three of the usual steps of 30 seconds, and the
        // third has a wrong digit. The dialog has to stay open after each of them.
        for (const std::string& code : {phone.code(0), phone.code(clock.lead_s - 90), wrong}) {
            write(code);
            EXPECT_TRUE(desktop.shows("Verification code"));
        }
        const std::string code = phone.code(clock.lead_s);
        // Written in two groups, like "123 456", as people copy it from a phone. The space must
        // not make it wrong.
        write(code.substr(0, 3) + " " + code.substr(3));
        EXPECT_TRUE(becomes("service.conf", "kl.vorlix.two_factor_key="));
        // The stored key has to be the one that was on the screen, or the phone would show codes
        // that don't count later.
        EXPECT_EQ(base32_encode(two_factor_key_load(*store)), blob_t(bytes_of(char_view_t(phone.key))));
        // The common file gets a note on where the key is instead of the key itself.
        EXPECT_TRUE(becomes("system.conf", "kl.vorlix.two_factor_key=in service.conf"));

        const auto asks = [&](two_factor_way_t way) { return two_factor_required(*store, way); };
        // Right after switching on, saved logins need a code and a restart doesn't. The two boxes
        // below turn each of these round, while a typed password still needs the code.
        EXPECT_TRUE(asks(remembered_way) && !asks(restart_way));
        desktop.click("Enable for short-term passwords (e.g. remote restart)");
        EXPECT_TRUE(eventually([&] { return asks(restart_way); }));
        desktop.click("Enable for saved login information");
        EXPECT_TRUE(eventually([&] { return !asks(remembered_way); }));
        EXPECT_TRUE(asks(password_way) && asks(restart_way));
        desktop.click("Enable two-factor authentication");
        EXPECT_TRUE(eventually([&] { return !two_factor_is_enabled(*store); }));
    });
    // The fixture outlives this function, but the clock doesn't, so it is taken away before it is
    // destroyed.
    service_.set_service(nullptr);
}

// As after an update: the window becomes the new program only when its dialog has gone.
TEST_F(settings, switch_a_second_factor_on_while_no_service_answers) {
    show(security);
    ASSERT_TRUE(access_password_set(*store, "secret"));
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Enable two-factor authentication");
        desktop.wait_for("Verification code");
        const authenticator_t phone(desktop);
        desktop.type(phone.code(0));
        // Return may come while the dialog still waits for the time of a service, so it is pressed
        // once a second until the factor is on, for 20 attempts at most. The code goes by the
        // local clock, which is what counts when nobody answers.
        for (int second = 0; second < 20 && !two_factor_is_enabled(*store); ++second) {
            desktop.press("Return");
            sleep_ms(1000);
        }
        EXPECT_TRUE(two_factor_is_enabled(*store));
    });
}

TEST_F(settings, keep_profiles_apart_whatever_they_are_called) {
    show(security);
    use_windows([&](test_desktop_t& desktop) {
        // The list of profiles is opened by clicking the name it shows, so this works only while
        // the default profile is chosen.
        const auto add = [&](const char* name) {
            desktop.click("Default");
            desktop.click("Add Profile...");
            desktop.wait_for("Add");
            desktop.type(name);
            desktop.press("Return");
        };
        // The name becomes a part of the configuration key, where dots separate the parts, so
        // "a.b" would be taken for two of them.
        add("a.b");
        desktop.wait_for("The profile name contains invalid characters (.).");
        desktop.press("Escape");
        add("Friends");
        desktop.wait_for("Friends");
        desktop.click("Create TCP tunnels");
        // The right has to arrive in the new profile, and the next check makes sure that it didn't
        // go to the default one.
        EXPECT_TRUE(eventually(
            [&] { return permission_profiles_t(*store).get("Friends").has(permission_id_t::tcp_tunnel); }));
        EXPECT_FALSE(permission_profiles_t(*store).get(profile_default).has(permission_id_t::tcp_tunnel));
        desktop.click("Profile enabled");
        EXPECT_TRUE(eventually([&] { return !permission_profiles_t(*store).get("Friends").is_enabled(); }));
        // The page is built anew and begins with the default profile. So the profile that is off
        // has to be found in the list again before it can be switched on.
        test_windows().thread.send([&] {
            close();
            show(security);
        });
        desktop.click("Default");
        desktop.click("Friends"); // though it is disabled
        desktop.click("Profile enabled");
        EXPECT_TRUE(eventually([&] { return permission_profiles_t(*store).get("Friends").is_enabled(); }));

        const auto has = [&](const char* name) {
            return permission_profiles_t(*store).list_names(profile_filter_t::existing).contains(name);
        };
        desktop.click("Friends");
        desktop.click("Rename Profile...");
        desktop.wait_for("Rename");
        desktop.type("Family");
        desktop.press("Return");
        // Renaming has to move the profile, not copy it: the old name goes and the rights come
        // along.
        EXPECT_TRUE(eventually([&] { return has("Family") && !has("Friends"); }));
        EXPECT_TRUE(permission_profiles_t(*store).get("Family").has(permission_id_t::tcp_tunnel));
        desktop.click("Family");
        desktop.click("Remove Profile...");
        desktop.click("Remove");
        EXPECT_TRUE(eventually([&] { return !has("Family"); }));
    });
}

TEST_F(settings, keep_the_second_factor_for_a_profile_that_is_off) {
    show(security);
    permission_profiles_t profiles(*store);
    ASSERT_TRUE(profiles.create("Friends") && profiles.set_password("Friends", "secret") &&
                profiles.set_password(profile_default, "another") &&
                two_factor_key_store(*store, two_factor_key_generate()));
    // Only the switch of the profile gets a value here, and the other flags stay unset.
    permission_profile_t off = unset_permission_profile();
    off.enabled = permission_value_t::off;
    ASSERT_TRUE(profiles.save_flags("Friends", off));
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Enable unattended access");
        // Friends still has its password but is switched off and isn't counted here, so taking
        // away the default one is enough for has_passwords to say no. The key must stay
        // nevertheless, or Friends would come back without its second factor.
        EXPECT_TRUE(eventually([&] { return !permission_profiles_t(*store).has_passwords(); }));
        // An empty call is done only after what was queued before it. Without it the check could
        // run before the click had the chance to delete the key, and would pass for the wrong
        // reason.
        test_windows().thread.send([] {}); // all that the click does
        EXPECT_TRUE(two_factor_is_enabled(*store));
        desktop.click("Default");
        desktop.click("Friends");
        desktop.click("Enable unattended access"); // the last one
        // With the password of Friends the last one goes, and now the key has to go as well.
        EXPECT_TRUE(eventually([&] { return !two_factor_is_enabled(*store); }));
    });
}

TEST_F(settings, keep_what_is_half_written) {
    show(security);
    store->write(layer_id_t::system, "kl.security.auto_disconnect.mode", "1");
    store->write(layer_id_t::system, "kl.security.acl_enabled", "true");
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("10");
        desktop.press("ctrl+a");
        desktop.type("25");
        // Somebody else sets 20 minutes while 25 stands in the field. The typed value isn't
        // replaced, and Apply stores 25 times 60, or 1500.
        store->write(layer_id_t::system, "kl.security.auto_disconnect.timeout", "1200");
        desktop.click("Apply");
        EXPECT_TRUE(becomes("system.conf", "kl.security.auto_disconnect.timeout=1500"));
        desktop.click("25");
        desktop.press("ctrl+a");
        desktop.type("0");
        desktop.press("Tab"); // what is wrong stays, and doesn't count
        // The 0 was not stored, as read_minutes refuses it, but it is still unsaved typing, so
        // closing has to ask first.
        test_windows().thread.send([&] { EXPECT_FALSE(may_close({})); });
        desktop.wait_for("Unsaved Changes");
        desktop.press("Return");
        // Return in the question leads back to the page with the 0 still in place. Escape in the
        // field then brings back the stored 25, after which nothing holds up closing.
        desktop.click("0");
        desktop.press("Escape");
        desktop.wait_for("25");
        test_windows().thread.send([&] { EXPECT_TRUE(may_close({})); });

        desktop.click("Add an address");
        desktop.type("123 456 789");
        // Another entry arrives while an address is being typed. The new one has to be added to
        // the list as it is now and not to the one the page began with, and it is stored without
        // its spaces.
        store->write(layer_id_t::system, "kl.security.acl_list", "anna@home:true");
        desktop.press("Return");
        EXPECT_TRUE(becomes("system.conf", "kl.security.acl_list=anna@home:true;123456789:true"));
        desktop.wait_for("anna@home");
        desktop.click("Add an address");
        // A semicolon separates the entries in the file, so this can't be one address. Neither it
        // nor the row given up with Escape may show up in the list checked below.
        desktop.type("a;b");
        desktop.press("Return");
        desktop.click("Add an address");
        desktop.press("Escape");
        desktop.click("123456789");
        desktop.press("F2");
        desktop.press("Escape"); // it stays selected
        desktop.click("Remove the selected address");
        EXPECT_TRUE(becomes("system.conf", "kl.security.acl_list=anna@home:true"));

        desktop.click("Add an address");
        desktop.type("bert@home");
        // Beginning another row finishes the one before, so bert@home is stored just as with
        // Return.
        desktop.click("Add an address"); // without Return
        EXPECT_TRUE(becomes("system.conf", "kl.security.acl_list=anna@home:true;bert@home:true"));
        for (int turn = 0; turn < 2; ++turn) // until the next row is there
            test_windows().thread.send([] {});
        desktop.type("carl@home");
        desktop.wait_for("carl@home");
        // The row was never stored, so removing it takes it from the screen and leaves the list in
        // the file as it was.
        desktop.click("Remove the selected address"); // he thinks better of it
        EXPECT_TRUE(eventually([&] { return !desktop.shows("carl@home"); }));
        EXPECT_TRUE(becomes("system.conf", "kl.security.acl_list=anna@home:true;bert@home:true"));
    });
}

TEST_F(settings, go_back_to_the_name_of_the_account_where_none_is_typed) {
    show(privacy);
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Custom"); // the first one: of the name
        EXPECT_TRUE(becomes("user.conf", "kl.privacy.name.show=2"));
        desktop.type("An");
        desktop.press("Escape");
        // A custom name that is empty would show others nothing, so with the typing given up the
        // mode has to leave 2 again. The two letters must not be stored, either.
        EXPECT_TRUE(becomes("user.conf", "!kl.privacy.name.show=2"));
        EXPECT_EQ(store->read_text("kl.privacy.name"), "");
    });
}

TEST_F(settings, keep_a_password_half_typed) {
    show(set_password);
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Confirm Password:");
        desktop.type("kitten");
        desktop.wait_for("This password is too weak.");
        test_windows().thread.send([&] { show(privacy); }); // from another page of the window
        test_windows().thread.send([&] { show(set_password); });
        // Typed without a click, so text, focus and cursor must be where they were. Together with
        // what was there it reads "kittens in a basket, 17 of them".
        desktop.type("s in a basket, 17 of them");
        desktop.wait_for("This password is safe.");
    });
}

TEST_F(settings, change_a_proxy_only_when_they_are_applied) {
    show(connection);
    use_windows([&](test_desktop_t& desktop) {
        const auto write = [&](const char* text) {
            desktop.press("ctrl+a");
            desktop.type(text);
            desktop.press("Tab");
        };
        desktop.click("Use Proxy-Authentication");
        desktop.click("Use a specific proxy server");
        desktop.press("Tab");
        write("proxy.example");
        // The port isn't given yet, so nothing may be stored, not even the mode. The focus goes to
        // the field for the port, where the next text is written.
        desktop.click("Apply"); // which leads to what is still missing
        EXPECT_TRUE(becomes("system.conf", "!kl.vorlix.proxy.mode=2"));
        write("3128");
        desktop.press("Tab"); // over the check box
        write("anna");
        write("secret");
        EXPECT_TRUE(becomes("system.conf", "!kl.vorlix.proxy.mode=2"));
        desktop.click("Apply");
        for (const char* line : {"kl.vorlix.proxy.mode=2",
                                 "kl.vorlix.proxy.addr=proxy.example",
                                 "kl.vorlix.proxy.port=3128",
                                 "kl.vorlix.proxy.auth=true",
                                 "kl.vorlix.proxy.user=anna"})
            EXPECT_TRUE(becomes("system.conf", line)) << line;
        // The password has to be in the file of the service and must not be in the common one,
        // unlike the other four values.
        EXPECT_TRUE(becomes("service.conf", "kl.vorlix.proxy.pass=73656372657400"));
        EXPECT_TRUE(becomes("system.conf", "!kl.vorlix.proxy.pass=73656372657400"));

        // The listening port is applied together with the proxy, whose password field isn't typed
        // in this time. This must not be taken for a wish to delete the login.
        desktop.click("7070"); // who changes something else keeps his login
        write("8080");
        desktop.click("Apply");
        EXPECT_TRUE(becomes("system.conf", "kl.vorlix.listen_port=8080"));
        EXPECT_TRUE(becomes("service.conf", "kl.vorlix.proxy.pass=73656372657400"));
        EXPECT_TRUE(becomes("system.conf", "kl.vorlix.proxy.user=anna"));
    });
}

TEST_F(settings, ask_before_what_is_not_applied_goes) {
    show(connection);
    show(security);
    // may_close says no and keeps the call for later, to be made if the user agrees. The text in
    // events shows whether and how often that happened.
    const auto close = [&] { EXPECT_FALSE(may_close([&] { events += "closed "; })); };
    use_windows([&](test_desktop_t& desktop) {
        test_windows().thread.send([&] {
            EXPECT_TRUE(may_close({}));
            show(connection);
        });
        desktop.click("7070");
        desktop.press("ctrl+a");
        desktop.type("8080");
        // The field that holds the 8080 is on a page that is no longer shown, and closing has to
        // ask all the same. Cancel leads back to it, with the number untouched and the call not
        // made.
        test_windows().thread.send([&] { show(security); });
        test_windows().thread.send(close);
        desktop.click("Cancel");
        desktop.wait_for("8080");
        test_windows().thread.send(close);
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] {
            bool is_closed = false;
            test_windows().thread.send([&] { is_closed = events == "closed "; });
            return is_closed;
        }));
    });
}

TEST_F(settings, are_grey_where_somebody_else_decides) {
    show(security, installation_t::of_computer);
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Unlock Security Settings ...");
        desktop.wait_for("Only the administrator of this device can change this setting.");
        // These two clicks are on grey controls and must do nothing. The click on a setting of his
        // own comes after them, so once that is in its file, the others have had their time, and
        // finding nothing in system.conf means something.
        desktop.click("Never show incoming session requests");
        desktop.click("Hear my device's sound output");
        test_windows().thread.send([&] { show(capture); });
        desktop.click("Use XDamage"); // his own
        EXPECT_TRUE(becomes("user.conf", "kl.image.use_xdamage=false"));
        EXPECT_EQ(files.read("system.conf").find("interactive_access"), std::string::npos);
        test_windows().thread.send([&] { show(interface); });
        desktop.click("Choose alias..."); // there is a page for it
        EXPECT_TRUE(eventually([&] {
            std::string wanted;
            // The events are written on the UI thread, so they are copied there and compared here.
            test_windows().thread.send([&] { wanted = events; });
            return wanted == "page " + std::to_string(static_cast<uint32_t>(main_page_kind_t::alias)) + "/0 ";
        }));
    });
}

// The old one stays for its session.
TEST_F(settings, open_one_window_in_another_language) {
    files.write("user.conf", "kl.ui.lang.auto=false\nkl.ui.lang=de\n");
    show(interface, installation_t::of_computer);
    use_windows([&](test_desktop_t& desktop) {
        // Clicked twice, but the events at the end may hold one new window and one end, not two of
        // each.
        desktop.click("Bitte starten Sie Kelvane neu.");
        desktop.click("Bitte starten Sie Kelvane neu.");
        desktop.click("Choose alias...");
        std::string wanted;
        EXPECT_TRUE(eventually([&] {
            test_windows().thread.send([&] { wanted = events; });
            // The page for the alias was asked for last, so once its event is there, those of the
            // earlier clicks are complete.
            return wanted.ends_with("/0 ");
        }));
        EXPECT_TRUE(wanted.starts_with("new settings/1 end page ")) << wanted;
    });
}

// Length alone doesn't help, as twelve times the same letter shows, and neither do the usual
// replacements in a common word. With mixed characters seven are still weak, the eighth makes it
// medium, and ten reach the highest grade listed here.
TEST(password_strength, is_what_guessing_costs) {
    const struct {
        const char* password;
        password_strength_t strength;
    } cases[] = {
        {"", password_strength_t::weak},
        {"aaaaaaaaaaaa", password_strength_t::weak},
        {"Ab1$xY9", password_strength_t::weak},
        {"P@SSW0RD", password_strength_t::weak},
        {"Ab1$xY9z", password_strength_t::medium}, // too short for more
        {"Ab1$xY9z!Q", password_strength_t::safe},
    };
    for (const auto& [password, strength] : cases)
        EXPECT_EQ(password_strength(password), strength) << password;
}

} // namespace
} // namespace app
