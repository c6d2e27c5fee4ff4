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
        // Not at home: GTK loses a little memory for each picture that lies there.
        const std::string folder = desktop.path("new/folder");
        std::filesystem::create_directories(folder);
        ui.send([&] { dialog.show(label, folder.c_str()); });
        desktop.wait_for("Orte"); // "Places"
    });
}

TEST(file_dialog, begins_where_the_present_file_lies) {
    gtk_thread_t& ui = test_windows().thread;
    const std::string folder = test_windows().desktop.path("pictures");
    std::filesystem::create_directory(folder);
    const string_t present = (folder + "/present.png").c_str();
    write_file(present, "");
    write_file((folder + "/another.png").c_str(), "");
    label_t label("below");
    window_t window({.title = "test", .size = {300, 200}}, label);
    window.show();
    string_t chosen;
    file_dialog_t dialog({.title = "Picture", .confirm = "Yes", .cancel = "No"},
                         [&](const string_t& path) { chosen = path; });
    use_windows([&](test_desktop_t& desktop) {
        ui.send([&] { dialog.show(label, present); });
        desktop.wait_for("another.png");
        desktop.click("Yes");
        EXPECT_TRUE(eventually([&] {
            string_t now;
            ui.send([&] { now = chosen; });
            return now == present;
        }));
    });
}

} // namespace
} // namespace app
