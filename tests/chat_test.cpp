#include <gtest/gtest.h>

#include "test_relay.h"

// Two people who write to each other.
namespace app {
namespace {

using chatting = machines_test_t;

// The conversation that a person has in front of him, as he can copy it.
std::string said(const person_t& person) {
    for (const test_desktop_t::shown_t& shown : person.desktop.shown()) {
        if (shown.text.starts_with("Session request"))
            return shown.text;
    }
    return "";
}
[[nodiscard]] bool sees(const person_t& person, const std::string& end) {
    return eventually([&] { return said(person).ends_with(end); });
}

// What he finds later, without dates.
std::string log_of(const person_t& person) {
    return person.machine.output("find ~ -path '*/Kelvane/chat/*.txt' -perm 600 -exec "
                                 "sed '/^$/d; /^------ .* ------$/d; /^Me: /! s/^[^ ]*: /Other: /' {} +",
                                 test_machine_t::anna);
}

[[nodiscard]] bool keeps(const person_t& person, const std::string& text) { // the disk gets it soon
    return eventually([&] { return log_of(person) == text; });
}

void write_to_each_other(person_t& viewer, person_t& host) {
    viewer.open_window();
    host.open_window();
    host.open_paper();
    viewer.call(host.own_address());
    host.desktop.click("Accept");
    viewer.wait_until_in();

    // The host's user works in another program.
    host.turn_to("paper");
    viewer.desktop.click("Chat");
    EXPECT_TRUE(sees(viewer, "Session started\n"));
    std::thread writer([&] { host.write("Dear Ben,\nthis letter has nothing to do with it.\n"); });
    viewer.write("Which of the two windows do you mean?\n");
    writer.join();
    EXPECT_TRUE(eventually([&] { return host.is_asked_to_look(); }));
    host.write("Yours,\nAnna\n");
    EXPECT_TRUE(host.has_text("Dear Ben,\nthis letter has nothing to do with it.\nYours,\nAnna\n"));

    // He answers at once.
    host.turn_to_callers();
    EXPECT_TRUE(sees(host, "Which of the two windows do you mean?\n"));
    host.desktop.click("Chat");
    // Else the key has this meaning for a moment only, which a busy program misses.
    host.desktop.run({"xmodmap", "-e", "keycode 254 = U1F600"});
    host.write("The left one. \U0001f600\n");
    EXPECT_TRUE(sees(host, "Me\nThe left one. \U0001f600\n"));
    EXPECT_TRUE(sees(viewer, "The left one. \U0001f600\n")) << said(viewer);

    // Ten lines at once
    std::string lines;
    for (int line = 0; line < 10; ++line) {
        const std::string text = "line " + std::to_string(line);
        viewer.desktop.type(text);
        if (line < 9)
            viewer.desktop.press("ctrl+Return");
        lines += text + "\n";
    }
    for (const char* key : {"ctrl+a", "ctrl+x", "ctrl+v", "Return"})
        viewer.desktop.press(key);
    EXPECT_TRUE(sees(viewer, "Me\n" + lines)) << said(viewer);
    EXPECT_TRUE(sees(host, "\n" + lines)) << said(host);

    // Both have all of it, and keep what wasn't sent.
    viewer.desktop.type("Wait, I");
    viewer.desktop.wait_for("Wait, I"); // else what comes then would take the last letters
    host.desktop.click("Disconnect");
    viewer.desktop.wait_for("Session Closed");
    viewer.desktop.wait_for("Wait, I");
    EXPECT_TRUE(eventually([&] { return said(viewer).find("Session closed (00:") != std::string::npos; }));
    EXPECT_TRUE(eventually([&] { return said(host).find("Session closed (00:") != std::string::npos; }));
    std::string indented = lines;
    for (size_t at = 0; (at = indented.find("\nline", at)) != std::string::npos; ++at)
        indented.insert(at + 1, "    ");
    const std::string question = "Which of the two windows do you mean?\n",
                      answer = "The left one. \U0001f600\n";
    EXPECT_TRUE(keeps(host, "Other: " + question + "Me: " + answer + "Other: " + indented)) << log_of(host);
    EXPECT_TRUE(keeps(viewer, "Me: " + question + "Other: " + answer + "Me: " + indented)) << log_of(viewer);
}

TEST_F(chatting, works_between_two_computers) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    write_to_each_other(viewer, host);
}

TEST_F(chatting, works_through_a_relay) {
    relayed_pair_t pair;
    write_to_each_other(pair.viewer, pair.host);
}

} // namespace
} // namespace app
