/*
 * Takes pictures of the file page: its dialogs at two window sizes, and its list of copies in
 * their various states. The first test works on real files, written under here/ and there/ with
 * the same names, so that uploads collide. The second copies nothing: it makes up notices about
 * transfers and lets the other host say them.
 */
#include "ui/files/test_file_page.h"
#include "ui/toolkit/scale.h"
#include "window_sheet/sheet.h"

namespace app {
namespace {

constexpr const char* long_name = "Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesell"
                                  "schaft, minutes of the year.txt";

class file_windows : public file_page_test_t {
protected:
    // Runs twice on the same files, so it must leave them as they were. That is why its dialogs
    // are cancelled and its renaming is meant to fail. The width goes into the names to keep the
    // pictures of the two rounds apart.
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
        // Button 3 is the right one in X11, which opens the menu.
        desktop.click(row(desktop, long_name), 3);
        take_picture("menu of a file, " + width);
        desktop.click("Properties");
        desktop.wait_for("OK");
        take_picture("properties of a file, " + width);
        desktop.click("OK");
        desktop.click(row(desktop, "folder"));
        desktop.press("F2");
        // Selects the old name, so that typing replaces it. The new one belongs to a file in the
        // same folder, and that brings up the error.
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
        // The window can't be used at one pixel by one, so this asks for less than it can give and
        // gets its smallest size.
        desktop.search(
            {"--onlyvisible", "--name", test_desktop_t::titled("Kelvane"), "windowsize", "1", "1"});
        take_all(desktop, "small");
        host.set_permission(permission_id_t::file_manager, false);
        desktop.wait_for("Feature not available");
        take_picture("files are forbidden");
    });
}

// As a user finds them who comes back to his desk.
TEST_F(file_windows, copies) {
    write("here/film.mkv", "");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = begin(desktop);
        row(desktop, "film.mkv");
        using state_t = peer::transfer_t::state_t;
        // A case names only what differs from these defaults. The running one has 480 of 1020 MiB
        // after 40 seconds, which is 47 percent at 12 MiB a second, with 45 seconds to go.
        const struct {
            state_t state;
            io_result_t error = io_ok;
            uint32_t failed = 0;
            uint64_t size = 700 << 20;
        } cases[] = {{.state = state_t::running, .size = 1020 << 20},
                     {.state = state_t::done},
                     {.state = state_t::failed, .failed = 2},
                     {.state = state_t::failed, .error = io_disk_full},
                     {.state = state_t::failed, .error = io_connection_lost},
                     {.state = state_t::cancelled}};
        peer::file_notice_t notice(peer::file_notice_t::op_t::transfer);
        peer::transfer_t& transfer = notice.transfer;
        transfer.kind = peer::transfer_t::kind_t::receive;
        transfer.elapsed_ms = 40'000;
        transfer.done_bytes = 480 << 20;
        transfer.first.emplace().path = "film.mkv";
        for (const auto& [state, error, failed, size] : cases) {
            transfer.state = state;
            transfer.error = error;
            transfer.failed_items = failed;
            transfer.total_bytes = size;
            // One file besides those that failed: with two failures the notice speaks of three
            // files.
            transfer.files = 1 + failed;
            host.say(notice);
            // A new id makes the next notice a copy of its own instead of news about the last one.
            ++transfer.id;
        }
        transfer.first->path = "photos"; // what is refused at once has no more than a name
        transfer.state = state_t::failed;
        transfer.error = io_file_busy;
        transfer.files = transfer.total_bytes = transfer.done_bytes = 0;
        host.say(notice);
        const rect_t page = desktop.wait_for_window("Kelvane");
        const point_t copies = {page.right - scaled(100), page.center().y}; // once they are scrolled to
        // The wheel counts as buttons in X11, so a turn of it is a click with the number of its
        // direction.
        const auto turn = [&](point_t at, scrolls_t way) {
            for (int i = 0; i < 20; ++i)
                desktop.click(at, static_cast<int>(way));
        };
        // Sideways first: the copies are at the right end of the page, and the point for the
        // second turn lies over them only when that end is in view.
        turn(desktop.wait_for("Download").place.center(), scrolls_t::right);
        turn(copies, scrolls_t::down);
        desktop.wait_for("photos, Not possible right now. Try again in a moment.");
        take_picture("copies");
    });
}

} // namespace
} // namespace app
