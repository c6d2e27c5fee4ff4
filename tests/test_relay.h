/*
 * Sets up a relay server on a third machine and hands the settings it prints to both persons,
 * whose windows a test opens only afterwards.
 */
#pragma once

#include "test_people.h"

// For tests only.
namespace app {

// A relay, and two computers that reach nothing else.
struct relayed_pair_t {
    relayed_pair_t() {
        test_machine_t::join(relay, "10.1.0.1", viewer.machine, "10.1.0.2");
        test_machine_t::join(relay, "10.2.0.1", host.machine, "10.2.0.2");
        // On the loopback device, the address belongs to neither link, so each computer needs a
        // route to it through its own side of the relay.
        relay.output("ip address add 10.0.0.1 dev lo");
        server.emplace(relay.start(
            {.arguments = {"sh", "-c", "exec relay_server /tmp/relay 10.0.0.1 </dev/null >/tmp/settings"}}));
        viewer.machine.output("ip route add 10.0.0.1 via 10.1.0.1");
        host.machine.output("ip route add 10.0.0.1 via 10.2.0.1");
        const std::string settings = relay.file("/tmp/settings");
        // The empty line at the end marks the output as complete; copied sooner, the settings
        // could be cut off.
        EXPECT_TRUE(eventually([&] { return read_file(settings).ends_with("\n\n"); }));
        for (const person_t* const person : {&viewer, &host}) {
            write_file(person->machine.file("/tmp/settings"), read_file(settings));
            person->machine.output("mkdir ~/.kelvane; cp /tmp/settings ~/.kelvane/system.conf",
                                   test_machine_t::anna);
        }
    }
    // Declared before the server, so that it is destroyed after it.
    test_machine_t relay;
    std::optional<child_process_t> server;
    person_t viewer, host;
};

} // namespace app
