/*
 * Drives the file manager page through a test desktop, with clicks, keys and typed text, and
 * compares what it shows with files on the disk below two folders, here and there, one for each
 * computer. A test writes its files, then gives use_windows a body that opens a session through
 * begin, or through call and let_in where the moment of admission matters. Copies and answers take
 * their time, so a test waits for a text or a row before it reads the disk or goes on. What the
 * other computer reports is sent by hand through the test_other_host_t that begin and call return.
 */
#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include "channels/chat.h"
#include "ui/files/test_file_page.h"
#include "ui/test_pauses.h"

namespace app {
namespace {

using file_page = file_page_test_t;

// The texts awaited follow from the files: "up" has 2 bytes and "down" has 4. A folder with one
// file in it counts as two items when it is deleted, hence 0 / 2 and 2 / 2.
TEST_F(file_page, copies_both_ways_and_deletes) {
    write("here/up.txt", "up");
    write("there/folder/down.txt", "down");
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        EXPECT_EQ(desktop.wait_for("Create folder").tooltip, "Create folder");
        desktop.click(row(desktop, "up.txt"));
        desktop.click("Upload");
        // The finished text comes first and the look at the disk second; the other way round, the
        // test could read a file that is still being copied.
        desktop.wait_for("up.txt, 2 B, Finished (Upload)");
        EXPECT_EQ(read("there/up.txt"), "up");
        desktop.click(row(desktop, "folder", false));
        desktop.click("Download");
        desktop.wait_for("folder (1 Folder, 1 File), 4 B, Finished (Download)");
        EXPECT_EQ(read("here/folder/down.txt"), "down");
        row(desktop, "folder"); // it shows, too

        // Both lists have a row "folder" after the download, so the last argument matters: false
        // means the list of the other computer.
        desktop.click(row(desktop, "folder", false));
        desktop.press("Delete");
        desktop.wait_for("Confirm Delete");
        desktop.press("Return"); // "Cancel" has the focus
        desktop.wait_for("folder (1 Folder, 1 File), 0 / 2 (0.0%), Canceled (Delete)");
        EXPECT_EQ(read("there/folder/down.txt"), "down");
        desktop.click(row(desktop, "folder", false));
        desktop.press("Delete");
        // One answer has to do for both items, the folder and the file in it: "Delete" is clicked
        // once, and then 2 / 2 are gone.
        desktop.click("Do this for all selected files.");
        desktop.click("Delete");
        desktop.wait_for("folder (1 Folder, 1 File), 2 / 2 (100.0%), Finished (Delete)");
        EXPECT_FALSE(std::filesystem::exists(path("there/folder")));
    });
}

// Two copies ask at once: about a file each, and one about a folder, too.
TEST_F(file_page, asks_one_question_after_the_other) {
    // Every file holds the name of its own side, so its content tells later which of the two
    // copies is left. "here/" has 5 bytes, which is the size awaited for each upload below.
    for (const char* const side : {"here/", "there/"})
        for (const char* const name : {"a.txt", "b.txt", "folder/c.txt"})
            write(std::string(side) + name, side);
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        const auto upload = [&](const char* name) {
            desktop.click(row(desktop, name));
            desktop.click("Upload");
        };
        // The question comes some time after the click, so this looks again until the text is
        // there or the time is up.
        const auto names = [&](const std::string& text) {
            return eventually([&] { return desktop.mentions(text); });
        };
        upload("a.txt");
        EXPECT_TRUE(names("a.txt (This device)"));
        EXPECT_TRUE(names("a.txt (" + path("there") + ")"));
        desktop.click("Copy and replace");
        desktop.wait_for("a.txt, 5 B, Finished (Upload)");
        EXPECT_EQ(read("there/a.txt"), "here/");
        upload("b.txt");
        desktop.click("Don't copy");
        // A file that was left out ends as "Finished" with its 5 bytes, too. That nothing was
        // replaced shows in the content alone, which must still be "there/".
        desktop.wait_for("b.txt, 5 B, Finished (Upload)");
        EXPECT_EQ(read("there/b.txt"), "there/");
        // This one upload needs two answers, in this order: whether the folders are to be merged,
        // and then what happens to c.txt, which lies in both.
        upload("folder");
        EXPECT_TRUE(names("into this one?\nName: " + path("there/folder")));
        desktop.click("Yes");
        desktop.click("Copy and replace");
        desktop.wait_for("folder (1 Folder, 1 File), 5 B, Finished (Upload)");
        EXPECT_EQ(read("there/folder/c.txt"), "here/");
    });
}

// Both computers' folders are made, named, copied and deleted, and questions answered.
TEST_F(file_page, is_used_by_keyboard_alone) {
    for (const std::string side : {"here/", "there/"}) {
        // The doubled text makes the two folders differ in size: here/folder has "here/here/" with
        // 10 bytes, here/other has "here/" with 5. So the finished texts can't be mistaken for one
        // another.
        write(side + "folder/a.txt", side + side);
        write(side + "other/c.txt", side);
    }
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        row(desktop, "other");
        // The place counts from 1, as the first "Down" goes to the first item: with a file
        // selected, 1 is "Rename" and 2 is "Upload" or "Download". Waiting for the first item's
        // text keeps the keys from being pressed before the menu is open.
        const auto choose = [&](const char* first, int place) {
            desktop.press("Menu");
            desktop.wait_for(first);
            for (int i = 0; i < place; ++i)
                desktop.press("Down");
            desktop.press("Return");
        };
        // "Home" leaves the files for the first row, the parent folder. That one doesn't count as
        // a selected file, and "Create folder" is in the menu only while no file is selected.
        const auto make_folder = [&](const char* name) {
            desktop.press("Home");
            choose("Create folder", 1);
            desktop.wait_for("New Folder");
            desktop.press("ctrl+a");
            desktop.type(name);
            desktop.press("Return");
        };
        // "Cancel" has the focus, and what answers is before it.
        const auto answer = [&](const char* shown, int steps_back) {
            desktop.wait_for(shown);
            for (int i = 0; i < steps_back; ++i)
                desktop.press("shift+Tab");
            desktop.press("Return");
        };
        desktop.press("o"); // the list has the keys since it opened
        choose("Rename", 2);
        // "No" is one step before "Cancel", "Yes" two. After "No" the upload still ends as
        // finished, so the content of c.txt has to show that it was left alone.
        answer("No", 1);
        desktop.wait_for("other (1 Folder, 1 File), 5 B, Finished (Upload)");
        EXPECT_EQ(read("there/other/c.txt"), "there/");
        desktop.press("Home");
        desktop.press("f");
        choose("Rename", 2);
        answer("Yes", 2);
        answer("Copy and replace", 3);
        desktop.wait_for("folder (1 Folder, 1 File), 10 B, Finished (Upload)");
        EXPECT_EQ(read("there/folder/a.txt"), "here/here/");
        make_folder("made");
        row(desktop, "made");

        // GTK is asked on the thread of the windows. The place is filled in there and returned
        // here, so send has to be through with the job before the return. With no active window or
        // no focus in it, the place keeps its first value.
        const auto focus = [] { // where it is
            point_t place;
            test_windows().thread.send([&] {
                GList* const windows = gtk_window_list_toplevels();
                for (const GList* each = windows; each; each = each->next)
                    if (gtk_window_is_active(GTK_WINDOW(each->data)))
                        if (GtkWidget* const field = gtk_window_get_focus(GTK_WINDOW(each->data)))
                            gtk_widget_translate_coordinates(
                                field, GTK_WIDGET(each->data), 0, 0, &place.x, &place.y);
                g_list_free(windows);
            });
            return place;
        };
        const point_t here = focus();
        // Goes on until the focus is at the same height but elsewhere sideways, which is the other
        // list beside this one. From x 10, y 200, a button at x 300, y 60 is passed over, and x
        // 400, y 200 ends the loop. After 20 keys it gives up, and the wait for "new" in the other
        // list fails.
        for (int i = 0; i < 20 && (focus().y != here.y || focus().x == here.x); ++i)
            desktop.press("Tab");
        make_folder("new");
        row(desktop, "new", false);
        desktop.press("n"); // a row may be there before it is selected
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("old");
        desktop.press("Return");
        row(desktop, "old", false);
        for (const char* const key : {"Home", "o"})
            desktop.press(key);
        choose("Rename", 2);
        // An empty folder is shown by its name alone, without counts and with 0 B. Deleting it
        // below is one item, hence 1 / 1.
        desktop.wait_for("old, 0 B, Finished (Download)");
        EXPECT_TRUE(std::filesystem::is_directory(path("here/old")));
        desktop.press("Delete");
        answer("Delete", 2);
        desktop.wait_for("old, 1 / 1 (100.0%), Finished (Delete)");
        EXPECT_FALSE(std::filesystem::exists(path("there/old")));
    });
}

// A copy that was begun before meets a file of the same name.
TEST_F(file_page, lets_a_name_be_written_before_it_asks) {
    write("here/old.txt", "");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = begin(desktop);
        desktop.click(row(desktop, "old.txt"));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("half");
        // The question is made up and sent by the host, so it can come exactly between the two
        // halves of the name. What the host receives is an upload on this page.
        peer::file_notice_t question(peer::file_notice_t::op_t::transfer);
        question.transfer.kind = peer::transfer_t::kind_t::receive;
        question.transfer.state = peer::transfer_t::state_t::asking;
        question.transfer.question.emplace().path = "photo";
        question.transfer.target.emplace().path = "photo";
        host.say(question);
        // There is no text to wait for, as nothing may change on the screen yet. The pause gives
        // the question time to arrive while the name is half written.
        sleep_ms(500);
        desktop.type(" written");
        desktop.press("Return");
        // The question shows after "Return" has ended the name. The file must then have the whole
        // name, "half written", and not just its first word.
        desktop.wait_for("Copy and replace");
        EXPECT_TRUE(eventually([&] { return std::filesystem::exists(path("here/half written")); }));
    });
}

// A cable is loose for a moment, and he reads that in the place of the files.
TEST_F(file_page, gives_no_file_half_a_name_while_the_line_is_silent) {
    write("here/old.txt", "");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = begin(desktop);
        desktop.click(row(desktop, "old.txt"));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("half");
        // True stands for a silent line, false for one that is back. The message takes the place
        // of the lists while the name is still being written.
        host.tell(local::line_t(true));
        desktop.wait_for("The connection to the remote device is interrupted. The session continues as soon "
                         "as the connection is back.");
        host.tell(local::line_t(false));
        row(desktop, "old.txt");
        // The edit was broken off and not ended, so the file keeps its old name; a file called
        // "half" would mean that the unfinished name was taken.
        EXPECT_TRUE(std::filesystem::exists(path("here/old.txt")));
    });
}

// Other programs call it done all the same.
TEST_F(file_page, tells_what_could_not_be_copied) {
    write("there/a.txt", "");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = begin(desktop);
        row(desktop, "a.txt", false); // its files are there
        peer::file_notice_t end(peer::file_notice_t::op_t::transfer);
        end.transfer.kind = peer::transfer_t::kind_t::receive;
        // The state says done, and yet two of the three files failed. The page has to show
        // "Failed" with that number, and 10 of 40 bytes as 25.0%.
        end.transfer.state = peer::transfer_t::state_t::done;
        end.transfer.files = 3;
        end.transfer.failed_items = 2;
        end.transfer.done_bytes = 10;
        end.transfer.total_bytes = 40;
        host.say(end);
        desktop.wait_for("3 Files, 10 B / 40 B (25.0%), Failed (Upload): 2");
    });
}

// Once about all that would be lost.
TEST_F(file_page, asks_before_its_session_ends_in_the_middle_of_a_copy) {
    // The chat gives the session a second thing that can be lost: a text that is written but not
    // sent. It is added before begin, so that the session has it from the start.
    features.push_back([](feature_session_t& session) -> std::unique_ptr<session_feature_t> {
        return std::make_unique<chat_t>(session, translations());
    });
    for (const char* const side : {"here/", "there/"})
        write(std::string(side) + "a.txt", side);
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        // What closes the tab is found by its place, 34 to the left of where the address begins.
        const auto close_tab = [&] { desktop.click(point_t{tab.left - 34, tab.center().y}); };
        desktop.click(row(desktop, "a.txt"));
        desktop.click("Upload");
        desktop.wait_for("Copy and replace");
        desktop.click("Chat");
        desktop.type("And now?");
        desktop.wait_for("And now?");
        desktop.click("Chat");
        close_tab();
        desktop.wait_for("Files are still being copied");
        // Both reasons stand in one dialog, first the copy and then the text, with a blank line
        // between them.
        desktop.wait_for(
            "If you close the session now, some files will not arrive. Do you want to close it?\n\n"
            "If you close this now, what you have entered will be lost. Do you want to close it?");
        // Escape keeps the session, and with it the question about a.txt, which can be answered
        // afterwards.
        desktop.press("Escape");
        desktop.click("Copy and replace");
        desktop.wait_for("a.txt, 5 B, Finished (Upload)");
        // The copy is done by now and the chat text is still there, so the same click brings a
        // dialog with another title, about the text alone.
        close_tab();
        desktop.wait_for("Unsaved Changes");
        desktop.click("OK");
        desktop.wait_for("Remote Device");
    });
}

// The line is full, and then cut, while a copy is asked about. After "Retry", the lists are where they were.
TEST_F(file_page, goes_on_after_retry) {
    for (const char* const side : {"here/", "there/"})
        write(std::string(side) + "sub/a.txt", side);
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& lost = begin(desktop);
        // Both lists are taken into "sub", to see afterwards that both come back to it. Waiting
        // for a.txt, which lies nowhere else, makes sure that the folder is open before the next
        // step.
        for (const bool is_here : {true, false}) {
            desktop.click(row(desktop, "sub", is_here));
            desktop.press("Return");
            row(desktop, "a.txt", is_here);
        }
        desktop.click(row(desktop, "a.txt"));
        desktop.click("Upload");
        desktop.wait_for("Copy and replace");
        lost.tell(local::line_t(false, 0));
        // The next host is made before "Retry" is clicked, so that there is one to answer the new
        // call.
        test_other_host_t& host = make_host();
        desktop.click("Retry");
        files_->set_active(true);
        host.let_in(peer::own_version_record(), {permission_id_t::file_manager}, 1, 10);
        row(desktop, "a.txt", false);
        row(desktop, "a.txt");
        // The copy of the lost session is still listed, with 0 of its 5 bytes, but it doesn't go
        // on by itself. Further down it is begun anew, and its question is asked and answered
        // again.
        desktop.wait_for("a.txt, 0 B / 5 B (0.0%), Connection lost. Try again to continue.");
        write("there/sub/new.txt", "new");
        desktop.click(row(desktop, "new.txt", false));
        desktop.click("Download");
        desktop.wait_for("new.txt, 3 B, Finished (Download)");
        EXPECT_EQ(read("here/sub/new.txt"), "new");
        desktop.click(row(desktop, "a.txt"));
        desktop.click("Upload");
        desktop.click("Copy and replace");
        desktop.wait_for("a.txt, 5 B, Finished (Upload)");
        EXPECT_EQ(read("there/sub/a.txt"), "here/");
    });
}

// Nothing is opened after the second begin. As a.txt lies in "sub" on both sides, its rows show
// that both lists began there and not at the top.
TEST_F(file_page, begins_where_the_last_session_was) {
    for (const char* const side : {"here/", "there/"})
        write(std::string(side) + "sub/a.txt", side);
    use_windows([&](test_desktop_t& desktop) {
        begin(desktop);
        for (const bool is_here : {true, false}) {
            desktop.click(row(desktop, "sub", is_here));
            desktop.press("Return");
            row(desktop, "a.txt", is_here);
        }
        begin(desktop);
        for (const bool is_here : {true, false})
            row(desktop, "a.txt", is_here);
    });
}

// The other user lets him in when he has turned to another page, and is in mid-word there.
TEST_F(file_page, leaves_the_keys_to_the_page_that_is_seen) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call(10);
        files_->set_active(true);
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::welcome); });
        desktop.press("ctrl+a"); // in the address field
        desktop.type("12");
        host.let_in(peer::own_version_record(), {permission_id_t::file_manager}, 1, 10);
        ASSERT_TRUE(host.hears("wants 14")); // the session has begun
        // An empty job: when send returns, the thread of the windows has come round once more, and
        // has had a chance to move the focus wrongly before the typing goes on.
        test_windows().thread.send([] {});
        desktop.type("34");
        // "1234" in one piece shows that the second half still went to the address field, although
        // the file page got its session in between.
        desktop.wait_for("1234");
        desktop.click(tab.center());
        desktop.wait_for("Download");
    });
}

TEST_F(file_page, lets_a_name_be_written_before_it_shows_a_notice) {
    write("here/a.txt", "");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        files_->set_active(true);
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::file_manager});
        wait_for_picture();
        desktop.click("Browse files");
        desktop.click(row(desktop, "a.txt"));
        desktop.press("F2");
        desktop.press("ctrl+a");
        // A hundred letters take long enough to type that the notice can arrive in the middle.
        // They are typed on a thread of their own, as this one has to send the notice meanwhile.
        const std::string name(100, 'b');
        const test_pauses_t pauses;
        std::thread writer([&] { desktop.type(name); });
        sleep_ms(100);
        host.tell(peer::notice_kind_t::elevation_denied);
        // The writer must be through before "Return" is pressed, or the name would end early.
        // Where the pauses between the keys were long, the name isn't checked, as it may rightly
        // have been ended.
        writer.join();
        desktop.press("Return");
        EXPECT_TRUE(pauses.were_long() ||
                    eventually([&] { return std::filesystem::exists(path("here/" + name)); }));
        desktop.wait_for("Elevation denied");
    });
}

// What the session waits for stays until it is over.
TEST_F(file_page, shows_no_notice_in_place_of_a_later_one) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::welcome); });
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        desktop.press("ctrl+a"); // in the address field
        desktop.type("12");
        // Both notices arrive while he is writing in the address field. The second one waits for
        // the user, so it is the one that must be seen when he turns to the session, and the first
        // must not cover it.
        host.tell(peer::notice_kind_t::elevation_denied);
        host.tell(peer::notice_kind_t::display_restarts, peer::notice_t::waits_for_user);
        sleep_ms(1500); // he doesn't write any more
        desktop.click(tab.center());
        desktop.wait_for("Cancel");
        EXPECT_FALSE(desktop.shows("Elevation denied"));
    });
}

TEST_F(file_page, is_marked_in_place_of_the_screen) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::file_manager});
        wait_for_picture();
        // The mark is read from one pixel, 9 to the left of the middle of "Screen 1". The label is
        // looked up anew each time, so the check still holds if it has moved.
        const auto is_screen_marked = [&] { // left of its number
            return desktop.pixel(desktop.wait_for("Screen 1").place.center() - point_t{9, 0}) == "#666666";
        };
        desktop.move({500, 400}); // under the pointer it looks otherwise
        EXPECT_TRUE(eventually(is_screen_marked));
        desktop.click("Browse files");
        EXPECT_TRUE(eventually([&] { return !is_screen_marked(); }));
        desktop.click("Screen 1");
        desktop.move({500, 400});
        EXPECT_TRUE(eventually(is_screen_marked));
    });
}

} // namespace
} // namespace app
