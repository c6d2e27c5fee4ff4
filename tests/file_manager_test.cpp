/*
 * Two machines are joined, each with a small tree of folders in its user's home, and the test
 * works the viewer's window by clicks and keys to upload, download, replace and delete. browsing_t
 * does all the preparation in its constructor, up to the accepted request, so the test begins with
 * both lists on the screen. Each transfer is checked by the line that the window shows for it and
 * by a shell command on the files themselves.
 */
#include "test_people.h"

// Files go from one computer to the other through the windows of two people.
namespace app {
namespace {

using file_manager = machines_test_t;
constexpr uint32_t anna = test_machine_t::anna;

// The viewer sees his own home on the left, and the other one's on the right.
struct browsing_t {
    browsing_t() {
        test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
        for (const auto& [person, name] : {std::pair(&viewer, "here"), {&host, "there"}})
            person->machine.output(
                "cd ~ && mkdir -p " + std::string(name) + "/inner/deep && echo " + name +
                    " >both.txt && cd " + name +
                    " && head -c 300000 /dev/urandom >inner/large && touch 'inner/deep/a b'",
                anna);
        viewer.open_window();
        host.open_window();
        const std::string address = host.own_address();
        viewer.desktop.wait_for("Remote Device");
        viewer.turn_to("Kelvane");
        viewer.desktop.press("ctrl+a");
        viewer.desktop.type(address);
        viewer.desktop.click("Browse files");
        host.desktop.click("Accept");
        viewer.desktop.wait_for("Download");
    }

    // Rows well to the left of the Download button belong to his own home. The button's place is
    // read anew in each try. If nothing turns up, the failure is noted and a default point
    // returned, so the test goes on.
    point_t row(const std::string& name, bool is_here) const {
        std::optional<point_t> found;
        EXPECT_TRUE(eventually([&] {
            found.reset(); // the first one: the transfers beside the lists have names, too
            const int32_t middle = viewer.desktop.wait_for("Download").place.left;
            for (const auto& shown : viewer.desktop.shown())
                if (!found && (shown.text == name || shown.text.starts_with(name + ",")) &&
                    (shown.place.left < middle - 100) == is_here)
                    found = shown.place.center();
            return found.has_value();
        })) << name;
        return found.value_or(point_t());
    }
    static std::string at_home(const person_t& person, const std::string& command) {
        return person.machine.output("cd ~ && " + command + " 2>&1", anna);
    }
    std::string difference(const std::string& folder) const {
        const auto path = [&](const person_t& person) { return person.machine.file("/home/anna/" + folder); };
        return viewer.desktop.run(
            {"sh", "-c", "diff -r " + path(viewer) + " " + path(host) + " 2>&1 || true"});
    }

    person_t viewer, host;
};

TEST_F(file_manager, is_used_by_pointer_and_keys) {
    browsing_t both;
    test_desktop_t& desktop = both.viewer.desktop;
    const auto transfer = [&](const char* name, bool is_upload) {
        desktop.click(both.row(name, is_upload));
        desktop.click(is_upload ? "Upload" : "Download");
    };
    transfer("here", true);
    // The folder itself counts: here, inner and deep make 3, large and the empty 'a b' make 2, and
    // 300000 / 1024 gives 292.97.
    desktop.wait_for("here (3 Folders, 2 Files), 292.97 KiB, Finished (Upload)");
    EXPECT_EQ(both.difference("here"), "");
    transfer("there", false);
    desktop.wait_for("there (3 Folders, 2 Files), 292.97 KiB, Finished (Download)");
    EXPECT_EQ(both.difference("there"), "");

    // While he looks, the other computer's process ends, and another one takes its place.
    both.host.send("KILL", "--backend");
    both.at_home(both.host, "mkdir new");
    // Called for its wait alone: the folder was made after the kill, so it shows up only once the
    // new process has listed the home.
    both.row("new", false);
    transfer("both.txt", false);
    desktop.click("Copy and replace");
    desktop.wait_for("both.txt, 6 B, Finished (Download)");
    EXPECT_EQ(both.at_home(both.viewer, "cat both.txt"), "there\n");

    desktop.click(both.row("new", false));
    desktop.press("Delete");
    desktop.wait_for("Confirm Delete");
    // Two steps back from where the focus starts lead to the button that confirms.
    desktop.press("shift+Tab");
    desktop.press("shift+Tab");
    desktop.press("Return");
    desktop.wait_for("new, 1 / 1 (100.0%), Finished (Delete)");
    EXPECT_EQ(both.at_home(both.host, "ls"), "both.txt\nhere\nthere\n");
}

} // namespace
} // namespace app
