#pragma once

#include <gtk/gtk.h>

#include <functional>
#include <thread>

#include "base/test_desktop.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/window.h"

// For tests only.
namespace app {

// The test's own windows on a real desktop, used by a person on a thread of their own:
//
//   button_t ok("OK", [&] { ++clicks; });
//   window_t window({.title = "test"}, ok);
//   window.show();
//   use_windows([&](test_desktop_t& desktop) {
//       desktop.click("OK");
//       EXPECT_TRUE(eventually([&] { return clicks == 1; }));
//   });
//
// DPI=192 in the environment runs them as on a dense screen, which has as many more pixels.
inline extent_t test_screen = {1024, 768}; // at 96 dpi, until the first use
inline int32_t test_dpi() {
    const char* const dpi = std::getenv("DPI");
    return dpi ? std::atoi(dpi) : 96;
}
struct test_windows_t {
    test_windows_t() : desktop(test_screen.scale_rounded(test_dpi() / 96.0)), is_ready(prepare()) {
        desktop.start_window_manager();
    }
    bool prepare() { // what GTK asks for when it starts
        log_set_file_path(desktop.path("log"));
        // It keeps the size of its dialogs there, and loses a little memory when it has to make that folder.
        std::filesystem::create_directories(desktop.path("config/gtk-2.0"));
        setenv("XDG_CONFIG_HOME", desktop.path("config").c_str(), 1);
        if (test_dpi() != 96)
            desktop.run({"sh", "-c", "echo Xft.dpi: $DPI | xrdb -nocpp -merge"});
        return true;
    }
    test_desktop_t desktop;
    const bool is_ready;
    gtk_thread_t thread;
};

// A desktop's panel at the lower edge of its screen, which the window manager keeps free. For their thread.
class test_panel_t {
public:
    explicit test_panel_t(int32_t height) : window_(gtk_window_new(GTK_WINDOW_TOPLEVEL)) {
        gtk_window_set_type_hint(GTK_WINDOW(window_), GDK_WINDOW_TYPE_HINT_DOCK);
        gtk_window_set_accept_focus(GTK_WINDOW(window_), FALSE);
        gtk_window_set_default_size(GTK_WINDOW(window_), gdk_screen_width(), height);
        gtk_window_move(GTK_WINDOW(window_), 0, gdk_screen_height() - height);
        gtk_widget_realize(window_);
        const long edges[] = {0, 0, 0, height};
        gdk_property_change(gtk_widget_get_window(window_),
                            gdk_atom_intern("_NET_WM_STRUT", FALSE),
                            gdk_atom_intern("CARDINAL", FALSE),
                            32,
                            GDK_PROP_MODE_REPLACE,
                            reinterpret_cast<const guchar*>(edges),
                            4);
        gtk_widget_show(window_);
    }
    test_panel_t(const test_panel_t&) = delete;
    test_panel_t& operator=(const test_panel_t&) = delete;
    ~test_panel_t() { gtk_widget_destroy(window_); }

private:
    GtkWidget* const window_;
};

inline test_windows_t& test_windows() { // GTK can't change its display, so there is one for all tests
    static test_windows_t windows;
    return windows;
}

inline std::string asked(const std::function<std::string()>& question) { // on the thread of the windows
    std::string answer;
    test_windows().thread.send([&] { answer = question(); });
    return answer;
}

// Until the window manager has given it the keyboard, keys go elsewhere.
inline void wait_for_keys(const window_t& window) {
    EXPECT_TRUE(eventually([&] {
        bool has_them = false;
        test_windows().thread.send([&] { has_them = window.has_focus(); });
        return has_them;
    }));
}
// Whether any window has it, or none is open. For their thread.
inline bool are_ready_for_keys() {
    bool is_open = false, has_them = false;
    GList* const windows = gtk_window_list_toplevels();
    for (const GList* each = windows; each; each = each->next) {
        is_open |= gtk_widget_get_mapped(GTK_WIDGET(each->data)) &&
                   gtk_window_get_accept_focus(GTK_WINDOW(each->data));
        has_them |= gtk_window_is_active(GTK_WINDOW(each->data)) != 0;
    }
    g_list_free(windows);
    return has_them || !is_open;
}

inline void use_windows(const std::function<void(test_desktop_t&)>& person) {
    test_windows_t& windows = test_windows();
    std::thread thread;
    windows.thread.post([&] { // once it runs: before, it takes no send()
        thread = std::thread([&] {
            try {
                eventually([&] { // keys go nowhere before
                    bool are_ready = false;
                    windows.thread.send([&] { are_ready = are_ready_for_keys(); });
                    return are_ready;
                });
                person(windows.desktop);
            } catch (const std::exception& error) {
                ADD_FAILURE() << error.what();
            }
            windows.thread.quit();
        });
    });
    windows.thread.run();
    thread.join();
}

} // namespace app
