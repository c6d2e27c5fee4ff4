#include "ui/files/file_panel.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/system/clocks.h"
#include "channels/files/local_files.h"
#include "ui/test_double_click.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

// As another computer's after a hasty user: "sub" was open there before he left it for one that can't be
// opened.
class hasty_files_t final : public file_system_t {
public:
    file_call_t open(const string_t& path, on_folder_t then) override {
        if (is_lost)
            return refuse(then);
        return files.open(path, [is_hasty = path.ends_with("/sub"), then](auto result, const auto& folder) {
            then(is_hasty ? io_access_denied : result, folder);
        });
    }
    file_call_t open_place(file_place_t place, on_folder_t then) override {
        if (is_lost)
            return refuse(then);
        return files.open_place(place, std::move(then));
    }
    file_call_t list(const string_t& pattern, on_news_t tell) override {
        return files.list(pattern, std::move(tell));
    }
    file_call_t make_folder(const string_t& /*name*/, on_result_t /*then*/) override { return {}; }
    file_call_t rename(const string_t& /*old_name*/, const string_t& new_name, on_result_t then) override {
        name = new_name;
        renamed = std::move(then);
        return {};
    }
    file_call_t measure(const array_t<string_t>& /*names*/, on_sum_t /*tell*/) override { return {}; }

    local_files_t files{test_windows().thread};
    string_t name;        // the last one that was given
    on_result_t renamed;  // which waits for the answer
    bool is_lost = false; // it is in another folder, and can't leave it
    uint32_t refusals = 0;

private:
    file_call_t refuse(const on_folder_t& then) {
        ++refusals;
        return files.open("/",
                          [then](io_result_t, const string_t&) { then(io_access_denied, "/elsewhere"); });
    }
};

// A panel in a window of its own, beside a real folder.
class file_panel : public testing::Test {
protected:
    file_panel() {
        test_windows();
        std::filesystem::create_directories(path("sub/below"));
        write("notes.txt", "hello");
        write("picture.png", std::string(2048, 'p'));
        write("sub/inner.txt", "");
    }

    std::string path(const std::string& name) const { return (folder_ / name.c_str()).c_str(); }
    void write(const std::string& name, const std::string& text) const { std::ofstream(path(name)) << text; }

    void make(const file_panel_style_t& style = {.transfers = file_panel_style_t::transfers_t::upload},
              std::unique_ptr<file_system_t> files = nullptr) {
        files_ = files ? std::move(files) : std::make_unique<local_files_t>(test_windows().thread);
        panel = std::make_unique<file_panel_t>(settings_, *files_, style);
        window_ = std::make_unique<window_t>(window_style_t{.title = "test", .size = {600, 400}}, *panel);
        window_->show();
        panel->show(folder_.path());
    }

    // What the rows say first, in order.
    std::string rows(const test_desktop_t& desktop) const {
        std::string all;
        for (const auto& shown : desktop.shown())
            if (const size_t end = shown.text.find(','); end != std::string::npos || shown.text == "..")
                all += (all.empty() ? "" : " ") + shown.text.substr(0, end);
        return all;
    }
    void expect_rows(const test_desktop_t& desktop, const std::string& expected) const {
        EXPECT_TRUE(eventually([&] { return rows(desktop) == expected; })) << rows(desktop);
    }
    point_t row(const test_desktop_t& desktop, const std::string& name) const {
        std::optional<point_t> found;
        EXPECT_TRUE(eventually([&] { // a dialog may still be in the place of the rows
            for (const auto& shown : desktop.shown())
                if (!found && (shown.text == name || shown.text.starts_with(name + ",")))
                    found = shown.place.center();
            return found.has_value();
        })) << name;
        return found.value_or(point_t());
    }
    std::string selected() const {
        std::string all;
        test_windows().thread.send([&] {
            for (const string_t& name : panel->selected())
                all += (all.empty() ? "" : " ") + std::string(name.view());
        });
        return all;
    }
    void expect_selected(const std::string& expected) const {
        EXPECT_TRUE(eventually([&] { return selected() == expected; })) << selected();
    }

    const scratch_dir_t folder_;
    config_store_t settings_;
    std::unique_ptr<file_system_t> files_;
    std::unique_ptr<file_panel_t> panel;
    std::unique_ptr<window_t> window_;
};

TEST_F(file_panel, is_used_by_keyboard) {
    make();
    int deletions = 0;
    std::string opened;
    panel->on_delete([&] { ++deletions; });
    panel->on_open([&](const string_t& name) { opened = name.c_str(); });
    use_windows([&](test_desktop_t& desktop) {
        expect_rows(desktop, ".. sub notes.txt picture.png");
        test_windows().thread.send([&] { panel->grab_focus(); });
        desktop.type("s");
        expect_selected("sub");
        desktop.press("Return");
        expect_rows(desktop, ".. below inner.txt");
        desktop.press("BackSpace");
        expect_rows(desktop, ".. sub notes.txt picture.png");
        expect_selected("sub"); // where one comes from
        desktop.press("alt+Left");
        expect_rows(desktop, ".. below inner.txt");
        desktop.press("alt+Left");
        expect_rows(desktop, ".. sub notes.txt picture.png");

        desktop.press("Down");
        expect_selected("notes.txt");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return opened == "notes.txt"; }));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("a new name");
        desktop.press("Return");
        expect_rows(desktop, ".. sub a new name picture.png");
        expect_selected("a new name");
        EXPECT_TRUE(std::filesystem::exists(path("a new name")));

        desktop.press("ctrl+a");
        expect_selected("sub a new name picture.png"); // ".." is none of them
        desktop.press("Delete");
        EXPECT_TRUE(eventually([&] { return deletions == 1; }));
        desktop.press("Home");
        desktop.press("Delete");
        desktop.press("F2");
        desktop.press("Menu"); // on "..", which offers nothing but this
        desktop.click("Create folder");
        desktop.wait_for("New Folder");
        desktop.press("ctrl+a");
        desktop.type("made");
        desktop.press("Return");
        expect_rows(desktop, ".. made sub a new name picture.png");
        expect_selected("made");
        EXPECT_TRUE(std::filesystem::is_directory(path("made")));
        EXPECT_EQ(deletions, 1);
    });
}

TEST_F(file_panel, has_a_row_for_the_way_up_if_that_is_wanted) {
    make();
    use_windows([&](test_desktop_t& desktop) {
        expect_rows(desktop, ".. sub notes.txt picture.png");
        settings_.add_text_layer(layer_id_t::user, "kl.files.enable_parent_folder=false\n");
        test_windows().thread.send([&] { panel->grab_focus(); });
        desktop.press("F5");
        expect_rows(desktop, "sub notes.txt picture.png");
    });
}

TEST_F(file_panel, is_used_by_pointer) {
    make();
    int transfers = 0;
    panel->on_transfer([&] { ++transfers; });
    use_windows([&](test_desktop_t& desktop) {
        expect_rows(desktop, ".. sub notes.txt picture.png");
        // There is room for whole dates.
        EXPECT_LE(desktop.wait_for("Modified").place.right, desktop.wait_for_window("test").right);
        desktop.click(row(desktop, "notes.txt"), 3);
        desktop.click("Upload");
        EXPECT_TRUE(eventually([&] { return transfers == 1; }));
        desktop.click("Size");
        expect_rows(desktop, ".. sub picture.png notes.txt");
        expect_selected("notes.txt");

        desktop.click(row(desktop, "notes.txt"), 3);
        desktop.click("Properties");
        desktop.wait_for("Properties of notes.txt");
        desktop.wait_for("5 B");
        EXPECT_TRUE(desktop.shows("Created:"));
        desktop.click("OK");
        desktop.click(row(desktop, "sub"), 3);
        desktop.click("Properties");
        desktop.wait_for("1 Files, 2 Folders");
        EXPECT_FALSE(desktop.shows("Created:"));
        desktop.click("OK");

        // A name that is there already.
        desktop.click(row(desktop, "notes.txt"), 3);
        desktop.click("Rename");
        desktop.wait_for("notes.txt"); // in its field
        desktop.press("ctrl+a");
        desktop.type("picture.png");
        desktop.press("Return");
        desktop.wait_for("A file or folder with this name already exists.");
        desktop.click("OK");
        expect_rows(desktop, ".. sub picture.png notes.txt");

        double_click(desktop, row(desktop, ".."));
        desktop.wait_for(std::filesystem::path(folder_.path().c_str()).parent_path());
    });
}

// The button for that is above the panel, whatever that shows.
TEST_F(file_panel, shows_the_name_that_is_written) {
    make();
    use_windows([&](test_desktop_t& desktop) {
        expect_rows(desktop, ".. sub notes.txt picture.png");
        desktop.click(row(desktop, "notes.txt"), 3);
        desktop.click("Properties");
        desktop.wait_for("Properties of notes.txt");
        test_windows().thread.send([&] { panel->make_folder(); });
        desktop.wait_for("New Folder");
        desktop.press("ctrl+a");
        desktop.type("made");
        desktop.press("Return");
        expect_rows(desktop, ".. made sub notes.txt picture.png");
    });
}

TEST_F(file_panel, stays_usable_when_folders_go_and_names_are_no_text) {
    const std::string strange = "b\xFCro\n1";
    std::filesystem::create_directories(path("sub/" + strange));
    write("sub/" + strange + "/deep", "");
    make({.pattern = "*.txt;deep"});
    use_windows([&](test_desktop_t& desktop) {
        expect_rows(desktop, ".. sub notes.txt");
        test_windows().thread.send([&] { panel->show(path("sub")); });
        expect_rows(desktop,
                    ".. below b\xEF\xBF\xBDro\xEF\xBF\xBD"
                    "1 inner.txt");
        test_windows().thread.send([&] { panel->grab_focus(); });
        desktop.press("End");
        desktop.press("Up");
        expect_selected(strange);
        desktop.press("Return");
        expect_rows(desktop, ".. deep");
        write("sub/" + strange + "/come.txt", "");
        expect_rows(desktop, ".. come.txt deep");

        std::filesystem::remove_all(path("sub"));
        EXPECT_TRUE(eventually([&] {
            std::string folder;
            test_windows().thread.send([&] { folder = panel->folder().c_str(); });
            return folder == folder_.path().c_str();
        })) << "the nearest that is still there";
        test_windows().thread.send([&] { panel->show(path("nowhere")); });
    });
}

// Else he would delete there what has the names that he sees here.
TEST_F(file_panel, works_in_the_folder_that_it_shows) {
    auto hasty = std::make_unique<hasty_files_t>();
    const local_files_t& files = hasty->files;
    make({}, std::move(hasty));
    use_windows([&](test_desktop_t& desktop) {
        const auto is_in = [&](const std::string& folder) {
            return eventually([&] {
                bool is_there = false;
                test_windows().thread.send([&] { is_there = files.folder().path == folder.c_str(); });
                return is_there;
            });
        };
        expect_rows(desktop, ".. sub notes.txt picture.png");
        test_windows().thread.send([&] { panel->grab_focus(); });
        desktop.type("s");
        expect_selected("sub");
        desktop.press("Return");
        desktop.wait_for(tr("kl.file_browser.error").c_str());
        EXPECT_TRUE(is_in(folder_.path().c_str()));
    });
}

// On a slow line, the answer comes when he has turned to another file.
TEST_F(file_panel, copies_what_was_clicked) {
    auto slow = std::make_unique<hasty_files_t>();
    hasty_files_t& files = *slow;
    make({.transfers = file_panel_style_t::transfers_t::upload}, std::move(slow));
    std::string copied;
    panel->on_transfer([&] { copied = panel->selected().first().c_str(); });
    use_windows([&](test_desktop_t& desktop) {
        expect_rows(desktop, ".. sub notes.txt picture.png");
        desktop.click(row(desktop, "notes.txt"));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("news.txt");
        desktop.press("Return");
        desktop.click(row(desktop, "picture.png"), 3);
        desktop.wait_for("Upload");
        test_windows().thread.send([&] { files.renamed(io_ok); });
        expect_rows(desktop, ".. sub news.txt picture.png");
        desktop.click("Upload");
        EXPECT_TRUE(eventually([&] { return copied == "picture.png"; })) << copied;
    });
}

// And it comes while he writes the name of the next file.
TEST_F(file_panel, lets_a_name_be_written_before_it_tells_of_an_error) {
    auto slow = std::make_unique<hasty_files_t>();
    hasty_files_t& files = *slow;
    make({}, std::move(slow));
    use_windows([&](test_desktop_t& desktop) {
        const auto write_name = [&](const char* name) {
            desktop.press("F2");
            desktop.press("ctrl+a");
            desktop.type(name);
        };
        expect_rows(desktop, ".. sub notes.txt picture.png");
        desktop.click(row(desktop, "notes.txt"));
        write_name("taken");
        desktop.press("Return");
        desktop.press("Down");
        expect_selected("picture.png");
        write_name("half");
        test_windows().thread.send([&] {
            EXPECT_EQ(files.name, "taken");
            const auto renamed = files.renamed;
            renamed(io_already_exists);
        });
        sleep_ms(500);
        desktop.type(" written");
        desktop.press("Return");
        desktop.wait_for(tr("kl.file_browser.error").c_str());
        test_windows().thread.send([&] { EXPECT_EQ(files.name, "half written"); });
        desktop.click("OK");
        desktop.wait_for("taken"); // he goes on with it
        desktop.press("End");
        desktop.type("-2");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] {
            std::string name;
            test_windows().thread.send([&] { name = files.name.c_str(); });
            return name == "taken-2";
        }));
    });
}

TEST_F(file_panel, forgets_a_refused_name_with_its_file) {
    auto slow = std::make_unique<hasty_files_t>();
    hasty_files_t& files = *slow;
    make({}, std::move(slow));
    use_windows([&](test_desktop_t& desktop) {
        expect_rows(desktop, ".. sub notes.txt picture.png");
        for (const char* const old : {"notes.txt", "picture.png"}) {
            desktop.click(row(desktop, old));
            desktop.press("F2");
            desktop.press("ctrl+a");
            desktop.type("taken");
            desktop.press("Return");
            EXPECT_TRUE(eventually([&] {
                bool is_asked = false;
                test_windows().thread.send([&] { is_asked = std::exchange(files.name, {}) == "taken"; });
                return is_asked;
            })) << old;
            std::filesystem::remove(path(old));
            expect_rows(desktop, old == std::string("notes.txt") ? ".. sub picture.png" : ".. sub");
            test_windows().thread.send([&] { std::exchange(files.renamed, {})(io_already_exists); });
            desktop.click("OK");
        }
    });
}

TEST_F(file_panel, shows_nothing_where_no_folder_opens_any_more) {
    auto lost = std::make_unique<hasty_files_t>();
    hasty_files_t& files = *lost;
    make({}, std::move(lost));
    use_windows([&](test_desktop_t& desktop) {
        expect_rows(desktop, ".. sub notes.txt picture.png");
        test_windows().thread.send([&] {
            files.is_lost = true;
            panel->show(folder_.path());
        });
        desktop.wait_for(tr("kl.file_browser.error").c_str());
        sleep_ms(200); // for further attempts, one after the other
        test_windows().thread.send([&] {
            EXPECT_EQ(panel->rows().count(), 1u); // the way out
            EXPECT_LT(files.refusals, 10u);       // one for each folder above
        });
    });
}

TEST_F(file_panel, keeps_the_row_under_the_pointer_while_files_arrive) {
    for (char name = 'a'; name <= 'z'; ++name) // what fills the page behind it
        write(std::string("z") + name, "");
    make();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Modified");
        EXPECT_TRUE(eventually([&] { return rows(desktop).starts_with(".. sub notes.txt picture.png za"); }));
        const point_t place = row(desktop, "picture.png");
        desktop.move(place);
        for (uint32_t i = 0; i < 10'000; ++i)
            write(string_format("%05u", i * 7919 % 10'000).c_str(), "");
        EXPECT_TRUE(eventually([&] {
            uint32_t count = 0;
            test_windows().thread.send([&] { count = panel->rows().count(); });
            return count == 10'030;
        }));
        desktop.click(place);
        expect_selected("picture.png");
    });
}

} // namespace
} // namespace app
