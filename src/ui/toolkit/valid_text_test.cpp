/*
 * Puts a text with broken bytes into a label, an entry and a menu, and checks that each shows
 * replacement characters and GLib logs nothing.
 */
#include "ui/toolkit/valid_text.h"

#include <gtk/gtk.h>

#include "ui/test_windows.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

// Names from other computers: GTK warns of them, and what it tells a screen reader may end the process.
TEST(valid_text, stands_in_all_widgets) {
    // Neither byte can occur in UTF-8, and each becomes one U+FFFD.
    const string_t sent = "Anna \xff\xfe";
    test_windows();
    static int warnings = 0;
    // GLib wants a plain function, so this captures nothing and the counter is static.
    const auto count = +[](const char*, GLogLevelFlags, const char*, void*) { ++warnings; };
    const GLogFunc usual = g_log_set_default_handler(count, nullptr);
    {
        label_t label(sent);
        entry_t entry;
        entry.set_text(sent);
        menu_t menu(std::vector<menu_item_t>{{.text = sent, .chosen = [] {}}});
        window_t window({.title = "test"}, column({}, label, entry));
        window.show();
        use_windows([&](test_desktop_t& desktop) {
            desktop.wait_for("Anna \uFFFD\uFFFD");
            test_windows().thread.send([&] { menu.show_under(entry); });
            desktop.wait_for("Anna \uFFFD\uFFFD");
            desktop.press("Escape");
        });
        EXPECT_EQ(entry.text(), "Anna \uFFFD\uFFFD");
    }
    // Restored only after the block, so that messages while the widgets are destroyed count, too.
    g_log_set_default_handler(usual, nullptr);
    EXPECT_EQ(warnings, 0);
}

} // namespace
} // namespace app
