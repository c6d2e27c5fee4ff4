#include "ui/files/test_file_page.h"
#include "window_sheet/sheet.h"

namespace app {
namespace {

constexpr const char* long_name = "Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesell"
                                  "schaft, minutes of the year.txt";

class file_windows : public file_page_test_t {
protected:
    void take_all(test_desktop_t& desktop, const std::string& width) {
        take_picture("files, " + width);
        desktop.click(row(desktop, long_name));
        desktop.click("Upload");
        desktop.wait_for("Conflict");
        take_picture("a file meets another, " + width);
        desktop.click("Cancel");
        desktop.click(row(desktop, "folder"));
        desktop.click("Upload");
        desktop.wait_for("Conflict");
        take_picture("a folder meets another, " + width);
        desktop.click("Cancel");
        desktop.click(row(desktop, long_name));
        desktop.press("Delete");
        desktop.wait_for("Confirm Delete");
        take_picture("a file is deleted, " + width);
        desktop.click("Cancel");
        desktop.click(row(desktop, long_name), 3);
        take_picture("menu of a file, " + width);
        desktop.click("Properties");
        desktop.wait_for("Last Access:");
        take_picture("properties of a file, " + width);
        desktop.click("OK");
        desktop.click(row(desktop, "folder"));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("text.txt");
        desktop.press("Return");
        desktop.wait_for("Error");
        take_picture("a name is taken, " + width);
        desktop.click("OK");
    }
};

TEST_F(file_windows, page) {
    for (const char* const side : {"here/", "there/"}) {
        for (const char* const name :
             {long_name, "text.txt", ".hidden", "picture.png", "folder/inside", ".git/config"})
            write(std::string(side) + name, side);
    }
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = begin(desktop);
        take_all(desktop, "wide");
        desktop.search(
            {"--onlyvisible", "--name", test_desktop_t::titled("Kelvane"), "windowsize", "1", "1"});
        take_all(desktop, "small");
        host.set_permission(permission_id_t::file_manager, false);
        desktop.wait_for("Feature not available");
        take_picture("files are forbidden");
    });
}

} // namespace
} // namespace app
