#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/scale.h"

#include <gdk/gdkx.h>
#include <gtest/gtest.h>
#include <gtk/gtk.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>

#include "base/system/platform.h"
#include "config/setting.h"
#include "ui/test_windows.h"
#include "ui/test_x_settings.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/timer.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

class busy_window_t {
public:
    busy_window_t(msg_port_t& port, config_store_t& store, callable_t<void()> close)
        : port_(port), close_("Close", std::move(close)),
          setting_(store, layer_id_t::defaults, "kl.key", [this] { port_.post([this] { refresh(); }); }) {
        window_.set_content(column({.border = 40}, label_, close_));
        window_.show();
        port_.open();
    }
    ~busy_window_t() { port_.close(); }
    void refresh() { label_.set_text(string_format("%u", setting_.get())); }

private:
    msg_port_t& port_;
    label_t label_;
    button_t close_;
    window_t window_{{.title = "busy"}};
    setting_t<uint32_t> setting_;
};

// Most desktops have resources, and whatever draws text looks into them. They are read with the first window.
[[maybe_unused]] const int resources = [] {
    const int file = memfd_create("resources", 0);
    EXPECT_EQ(write(file, "Word.of: user\n", 14), 14);
    setenv("XENVIRONMENT", ("/proc/self/fd/" + std::to_string(file)).c_str(), 1);
    return file;
}();

TEST(gtk_thread, leaves_the_desktop_its_resources) {
    test_windows();
    Display* const display = GDK_DISPLAY_XDISPLAY(gdk_display_get_default());
    EXPECT_STREQ(XGetDefault(display, "Word", "of"), "user");
    EXPECT_STREQ(XGetDefault(display, "Xft", "dpi"), std::to_string(test_dpi()).c_str());
    EXPECT_EQ(ui_scale(), test_dpi() / 96.0);
}

TEST(gtk_thread, begins_on_the_left_in_every_country) {
    setenv("LANGUAGE", "he", 1);
    locale_ensure_utf8(); // as each program does
    test_windows();
    unsetenv("LANGUAGE");
    EXPECT_EQ(gtk_widget_get_default_direction(), GTK_TEXT_DIR_LTR);
}

// Who sees badly may have chosen white letters on black for all programs.
TEST(gtk_thread, keeps_its_letters_and_colours) {
    test_windows();
    const uid_t user = getuid();
    ASSERT_TRUE(user != 0 || setreuid(ordinary_user_id, 0) == 0); // root takes nothing at all
    Display* const desktop = set_x_settings(test_windows().desktop.display(),
                                            {{"Gtk/FontName", "Sans 13"},
                                             {"Gtk/ColorScheme", "fg_color:#ffffff\nbg_color:#000000"},
                                             {"Net/SoundThemeName", "quiet"}});
    GtkSettings* const settings = gtk_settings_get_default();
    const auto is = [settings](const char* name, const char* wanted) {
        gchar* value = nullptr;
        g_object_get(settings, name, &value, nullptr);
        const bool result = value && std::string(value) == wanted;
        g_free(value);
        return result;
    };
    EXPECT_TRUE(eventually([&] {
        while (gtk_events_pending())
            gtk_main_iteration();
        return is("gtk-sound-theme-name", "quiet");
    }));
    EXPECT_TRUE(is("gtk-font-name", "DejaVu Sans 10"));
    GHashTable* colors = nullptr;
    g_object_get(settings, "color-hash", &colors, nullptr);
    const auto* const letters = static_cast<const GdkColor*>(g_hash_table_lookup(colors, "fg_color"));
    EXPECT_TRUE(!letters || letters->red < 0x8000);
    g_hash_table_unref(colors);
    XCloseDisplay(desktop);
    EXPECT_EQ(user == 0 ? setreuid(0, 0) : 0, 0);
}

TEST(gtk_thread, answers_the_user_however_many_threads_call) {
    gtk_thread_t& ui = test_windows().thread;
    config_store_t store;
    store.add_text_layer(layer_id_t::defaults, "kl.key=0\n");
    msg_port_t port(ui);
    std::unique_ptr<busy_window_t> window;
    std::atomic<bool> is_closed = false;
    window = std::make_unique<busy_window_t>(port, store, [&] {
        window.reset();
        is_closed = true;
    });
    std::atomic<uint64_t> calls = 0;
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Close");
        std::vector<std::thread> threads;
        for (int i = 0; i < 2; ++i) {
            threads.emplace_back([&] { // lets go of nobody who waits
                while (port.send([&] { ++calls; })) {
                }
            });
            threads.emplace_back([&] {
                for (uint32_t value = 0; !is_closed; ++value) {
                    port.post([&] { ++calls; });
                    if (value % 1000 == 0) // or the queue outgrows the memory
                        port.send([] {});
                }
            });
        }
        threads.emplace_back([&] {
            for (uint32_t value = 0; !is_closed; ++value)
                store.write(layer_id_t::defaults, "kl.key", string_format("%u", value));
        });
        desktop.click("Close");
        EXPECT_TRUE(eventually([&] { return is_closed.load(); }));
        for (std::thread& thread : threads)
            thread.join();
    });
    EXPECT_GT(calls, 0u);
}

TEST(gtk_thread, is_a_dispatcher) {
    gtk_thread_t& ui = test_windows().thread;
    std::vector<int> order;
    EXPECT_TRUE(ui.is_current());
    EXPECT_TRUE(ui.send([&] { order.push_back(0); })); // at once
    ui.post([&] { order.push_back(1); });
    ui.post([&] {
        ui.post([&] { order.push_back(3); });
        order.push_back(2);
        throw exception_t("logged");
    });
    EXPECT_EQ(order, std::vector<int>{0});
    use_windows([&](test_desktop_t&) {
        EXPECT_FALSE(ui.is_current());
        EXPECT_TRUE(eventually([&] {
            size_t count = 0;
            ui.send([&] { count = order.size(); });
            return count == 4;
        }));
        EXPECT_TRUE(ui.send([&] { order.push_back(4); }));
    });
    EXPECT_EQ(order, (std::vector<int>{0, 1, 2, 3, 4}));
    std::thread([&] { EXPECT_FALSE(ui.send([] {})); }).join(); // it has ended
}

TEST(ui_timer, ends_with_its_owner) {
    gtk_thread_t& ui = test_windows().thread;
    int ticks = 0;
    std::unique_ptr<ui_timer_t> timer;
    timer = std::make_unique<ui_timer_t>(1, [&] {
        if (++ticks == 3)
            timer.reset();
    });
    ui_timer_t end(50, [&] {
        if (!timer)
            ui.quit();
    });
    ui.run();
    EXPECT_EQ(ticks, 3);
}

TEST(gtk_thread, logs_what_gtk_says) {
    test_windows();
    const scratch_dir_t dir;
    log_set_file_path(dir / "log");
    g_log("Gtk", G_LOG_LEVEL_WARNING, "a warning");
    g_log(nullptr, G_LOG_LEVEL_MESSAGE, "a message");
    child_process_t process([] {
        g_log("GLib", static_cast<GLogLevelFlags>(G_LOG_LEVEL_ERROR | G_LOG_FLAG_FATAL), "the end");
        return 0;
    });
    EXPECT_GT(process.wait(), 128);
    const std::string log = read_file(dir / "log");
    EXPECT_NE(log.find("a warning"), std::string::npos);
    EXPECT_NE(log.find("the end"), std::string::npos);
    EXPECT_EQ(log.find("a message"), std::string::npos);
}

} // namespace
} // namespace app
