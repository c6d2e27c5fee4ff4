/*
 * Joins two desktops and checks what gets from one clipboard to the other: text both ways, files
 * that the other one asks for, and a short text and keys while a large text is still on a slow
 * line. The clipboards are filled and read by xclip, run in the person's own desktop, so the
 * program meets them as it would those of another program. What arrives is awaited by asking again
 * until the expected contents are there.
 */
#include "test_people.h"

// Two people with one clipboard.
namespace app {
namespace {

using clipboard = machines_test_t;

// The text comes as an argument of the shell, so quotes and percent signs in it mean nothing
// there. xclip stays in the background to serve the selection; with its output open, reading the
// command's output would wait for it.
void copy(const person_t& who, const std::string& text) {
    who.desktop.run(
        {"sh", "-c", R"(printf %s "$1" | xclip -selection clipboard >/dev/null 2>&1)", "sh", text});
}
// An empty clipboard makes xclip fail, which becomes an empty string here. The time limit is for
// an owner that doesn't answer.
std::string clipboard_of(const person_t& who) {
    return who.desktop.run({"sh", "-c", "timeout 5 xclip -selection clipboard -o 2>/dev/null || true"});
}
bool can_paste(const person_t& who, const std::string& text) {
    return eventually([&] { return clipboard_of(who) == text; });
}

TEST_F(clipboard, is_shared_for_as_long_as_both_want_it) {
    person_t anna, bert;
    meet(anna, bert);
    copy(anna, "from Anna");
    EXPECT_TRUE(can_paste(bert, "from Anna"));
    copy(bert, "from Bert");
    EXPECT_TRUE(can_paste(anna, "from Bert"));

    // The click only toggles the permission; on is the state then awaited, so it must be the
    // opposite of the present one.
    const auto share = [&](bool on) { // until both know of it
        anna.choose("Permissions", "Synchronize clipboard");
        EXPECT_TRUE(eventually([&] { return anna.look_at("Permissions", "Synchronize clipboard") == on; }));
    };
    share(false);
    copy(anna, "Anna's own");
    copy(bert, "Bert's own");
    // can_paste is content with the first match, so a text that crossed over late would go
    // unnoticed without this pause.
    sleep_ms(500);
    EXPECT_TRUE(can_paste(anna, "Anna's own"));
    EXPECT_TRUE(can_paste(bert, "Bert's own"));

    share(true);
    copy(anna, "shared again");
    EXPECT_TRUE(can_paste(bert, "shared again"));
    bert.turn_to_callers();
    bert.desktop.click("Disconnect");
    EXPECT_TRUE(can_paste(bert, "")); // what she has brought
    EXPECT_TRUE(can_paste(anna, "shared again"));
}

// A file manager offers them so.
void copy_file(const person_t& who, const std::string& name, const std::string& text) {
    who.machine.output("printf '" + text + "' >~/" + name, test_machine_t::anna);
    who.desktop.run({"sh",
                     "-c",
                     "printf 'file:///home/anna/" + name +
                         "\r\n' | xclip -selection clipboard -t text/uri-list >/dev/null 2>&1"});
}
// Until the file is there, this gives the error message of cat, which equals no expected text.
std::string got(const person_t& who, const std::string& name) {
    return who.machine.output("cat ~/.kelvane/incoming/Kelvane/*/" + name + " 2>&1", test_machine_t::anna);
}

TEST_F(clipboard, gives_files_to_who_takes_them) {
    person_t anna, bert;
    meet(anna, bert);
    copy_file(anna, "letter", "Dear Bert");
    bert.turn_to_callers();
    bert.desktop.click("File Transfer");
    EXPECT_TRUE(eventually([&] {
        bert.desktop.click("Accept Files"); // it can be clicked once he has heard of them
        return got(bert, "letter") == "Dear Bert";
    }));

    copy_file(bert, "answer", "Dear Anna");
    const point_t icon =
        anna.desktop.wait_for("The clipboard contains files. Double-click to begin transfer.").place.center();
    anna.double_click(icon, [&] { return got(anna, "answer") == "Dear Anna"; });
}

// At 2 Mbit/s, the text alone takes ten seconds.
TEST_F(clipboard, holds_up_no_keys_with_a_large_text) {
    person_t anna, bert;
    meet(anna, bert);
    bert.open_paper();
    anna.machine.output("tc qdisc add dev $(ip -br link | grep -o '^cable[0-9]*') root tbf rate 2mbit "
                        "burst 32k latency 100ms");
    // The tenth column is the count of bytes sent: the name, eight numbers for what was received,
    // then this one.
    const auto sent = [&] {
        return std::stoll(anna.machine.output("awk '/cable/ {print $10}' /proc/net/dev"));
    };
    const long long before = sent();
    anna.desktop.run({"sh",
                      "-c",
                      "head -c 2500000 /dev/urandom | base64 -w 0 | "
                      "xclip -selection clipboard >/dev/null 2>&1"});
    EXPECT_TRUE(eventually([&] { return sent() > before + 500'000; })); // it is on its way
    copy(anna, "word");
    anna.write("typed\n");
    EXPECT_TRUE(bert.has_text("typed\n"));
    // The random bytes can't be packed into fewer than 2,500,000, so with less than that sent, the
    // large text can't have been complete when the keys arrived.
    EXPECT_LT(sent(), before + 2'500'000); // and still is
    EXPECT_TRUE(can_paste(bert, "word"));
}

} // namespace
} // namespace app
