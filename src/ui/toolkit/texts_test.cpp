#include "ui/toolkit/texts.h"

#include <gtest/gtest.h>

#include "base/system/platform.h"
#include "ui/test_windows.h"
#include "ui/toolkit/file_dialog.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(texts, are_in_one_language_with_those_of_the_desktops_own_dialogs) {
    gtk_thread_t& ui = test_windows().thread;
    locale_ensure_utf8(); // as each program does
    set_translations(translations_t("en"));
    set_translations(translations_t("de")); // once the settings are known
    label_t label("below");
    window_t window({.title = "test", .size = {300, 200}}, label);
    window.show();
    file_dialog_t dialog(
        {.kind = file_dialog_kind_t::open_folder, .title = "Folder", .confirm = "Yes", .cancel = "No"},
        [](const string_t&) {});
    use_windows([&](test_desktop_t& desktop) {
        ui.send([&] { dialog.show(label); });
        desktop.wait_for("Orte"); // "Places"
    });
}

} // namespace
} // namespace app
