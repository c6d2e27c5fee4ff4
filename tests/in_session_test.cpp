#include <gtest/gtest.h>

#include "test_people.h"

// What two people do in the middle of a session, while other things happen.
namespace app {
namespace {

using in_session = machines_test_t;

// A database that answers each line, on a computer's own port.
child_process_t start_database(const person_t& person, int port, const std::string& name) {
    const std::string script =
        "$l = IO::Socket::INET->new(LocalAddr => '127.0.0.1', ReuseAddr => 1, Listen => 5, "
        "LocalPort => " +
        std::to_string(port) + ") or die; while ($c = $l->accept) { print $c '" + name +
        " has ' . <$c>; close $c }";
    return person.machine.start(
        {.arguments = {"perl", "-MIO::Socket::INET", "-e", script}, .user_id = test_machine_t::anna});
}
[[nodiscard]] bool finds(const person_t& person, int port, const std::string& name) {
    return eventually([&] {
        return person.machine.output("timeout 5 bash -c 'exec 3<>/dev/tcp/127.0.0.1/" + std::to_string(port) +
                                     " && echo rows >&3 && cat <&3' 2>&1") == name + " has rows\n";
    });
}

TEST_F(in_session, reaches_databases_as_soon_as_the_ports_of_their_tunnels_are_free) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    host.machine.output("echo kl.security.permission_profiles._default.permissions.tcp_tunnel=1 "
                        ">~/.kelvane/system.conf",
                        test_machine_t::anna);
    viewer.machine.output("for rules in fwd.local.10.0.0.2=8001@localhost:5432,8002@localhost:5432, "
                          "bwd.local.10.0.0.2=9001@localhost:5433,9002@localhost:5433,; "
                          "do echo kl.session.tcp_tunneling.$rules; done >>~/.kelvane/user.conf",
                          test_machine_t::anna);
    const child_process_t databases[] = {start_database(host, 5432, "his"),
                                         start_database(viewer, 5433, "mine")};
    std::optional<child_process_t> here = start_database(viewer, 8001, "another"),
                                   there = start_database(host, 9001, "another");
    EXPECT_TRUE(finds(viewer, 8001, "another") && finds(host, 9001, "another"));
    viewer.open_window();
    host.open_window();
    host.own_address();
    viewer.call("10.0.0.2");
    host.desktop.click("Accept");

    viewer.desktop.wait_for(
        "These ports of your tunnels are not available: Local port 8001, Remote port 9001. "
        "Another program uses them, or they may not be opened there. The other tunnels "
        "work.");
    EXPECT_TRUE(finds(viewer, 8002, "his") && finds(host, 9002, "mine"));
    here.reset();
    there.reset();
    EXPECT_TRUE(finds(viewer, 8001, "his") && finds(host, 9001, "mine"));
}

} // namespace
} // namespace app
