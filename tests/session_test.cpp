#include <gtest/gtest.h>

#include <csignal>
#include <optional>
#include <string>

#include "net/test_network.h"
#include "used_service.h"

// Two computers, their services and the processes of a session, of which each may die at any moment. The
// windows are those of session_program.cpp.
namespace {

using app::used_service_t;
using base::child_process_t;
using base::eventually;
using vorlix::test_machine_t;

using session = vorlix::machines_test_t;

// A computer with a service of anna's own, and what its windows note.
struct computer_t {
    computer_t() {
        machine.output("mkdir -p ~/.kelvane; echo kl.security.interactive_access=0 >~/.kelvane/system.conf",
                       test_machine_t::anna);
    }
    used_service_t start_service() const { return {machine, SESSION_PROGRAM, environment}; }
    child_process_t call(const std::string& address) const {
        return machine.start({.arguments = {SESSION_PROGRAM, address},
                              .environment = environment,
                              .user_id = test_machine_t::anna});
    }
    std::string notes(const char* role) const {
        return base::read_file(machine.file(std::string("/tmp/") + role));
    }
    bool has_noted(const char* role, const std::string& text) const {
        return eventually([&] { return notes(role).find(text) != std::string::npos; });
    }
    // With a process that never got the chance to end in order.
    void kill(const char* role) const {
        machine.output("kill -9 $(tail -n1 /tmp/" + std::string(role) + " | cut -d' ' -f1)");
    }

    test_machine_t machine;
    const std::vector<std::string> environment = {"DISPLAY=:5", "ASAN_OPTIONS=quarantine_size_mb=1"};
};

enum who_t { frontend, viewers_service, hosts_service, backend };

// Kills one process of a session after the other, each time of a new one.
void kill_each(bool is_running) { // else the host's user is still being asked
    const struct {
        who_t victim;
        const char* frontend; // what they note
        const char* backend;
    } cases[] = {
        {frontend, is_running ? "running" : "waiting", "end tramix_ipc_error"},
        {viewers_service, "service gone", "end result_closed"},
        {hosts_service, "end result_closed", "service gone"},
        {backend, is_running ? "event 3" : "waiting", is_running ? "admitted" : "asked"},
    };
    const computer_t alice, bob;
    test_machine_t::join(alice.machine, "10.0.0.1", bob.machine, "10.0.0.2");
    std::optional<used_service_t> services[2];
    for (const auto& c : cases) {
        SCOPED_TRACE(c.victim);
        for (const computer_t* const computer : {&alice, &bob}) {
            computer->machine.output("rm -f /tmp/frontend /tmp/backend /tmp/accept");
            if (auto& service = services[computer == &bob]; !service)
                service.emplace(computer->start_service());
        }
        const child_process_t window = alice.call("10.0.0.2:7070");
        ASSERT_TRUE(bob.has_noted("backend", "asked"));
        if (is_running)
            bob.machine.output("touch /tmp/accept");
        ASSERT_TRUE(alice.has_noted("frontend", is_running ? "running" : "waiting")); // kill() needs its line

        if (c.victim == frontend)
            alice.kill("frontend");
        else if (c.victim == backend)
            bob.kill("backend");
        else
            services[c.victim == hosts_service].reset();

        if (c.victim == backend) { // another one takes its place
            const std::string dead = bob.notes("backend").substr(0, bob.notes("backend").find(' ') + 1);
            EXPECT_TRUE(eventually([&] {
                const std::string notes = bob.notes("backend");
                const std::string last = notes.substr(notes.rfind('\n', notes.size() - 2) + 1);
                return last.ends_with(std::string(c.backend) + "\n") && !last.starts_with(dead);
            })) << bob.notes("backend");
        }
        EXPECT_TRUE(alice.has_noted("frontend", c.frontend)) << alice.notes("frontend");
        EXPECT_TRUE(bob.has_noted("backend", c.backend)) << bob.notes("backend");
        EXPECT_TRUE(is_running || alice.notes("frontend").find("running") == std::string::npos);

        // Nothing stays once the window is closed.
        alice.machine.output("pkill -f 'program 10.0.0.2'");
        EXPECT_TRUE(eventually([&] { return bob.machine.output("pgrep -f -- '[-]-backend'") == ""; }));
    }
}

TEST_F(session, survives_the_death_of_each_process_while_somebody_is_asked) {
    kill_each(false);
}
TEST_F(session, survives_the_death_of_each_process_while_it_runs) {
    kill_each(true);
}

// The backend has more to send than the line carries.
TEST_F(session, keeps_the_memory_of_its_services_flat) {
    const computer_t alice, bob;
    test_machine_t::join(alice.machine, "10.0.0.1", bob.machine, "10.0.0.2");
    bob.machine.output(
        "tc qdisc add dev $(ip -br link | grep -o '^cable[0-9]*') root tbf rate 10mbit burst 32k "
        "latency 100ms; touch /tmp/accept /tmp/flood");
    const used_service_t services[] = {alice.start_service(), bob.start_service()};
    const child_process_t window = alice.call("10.0.0.2:7070");
    ASSERT_TRUE(alice.has_noted("frontend", "running"));

    const auto megabytes = [](const computer_t& computer) {
        return std::stoi("0" + computer.machine.output("awk '/VmRSS/ { print int($2 / 1024) }' "
                                                       "/proc/$(pgrep -o -f -- '[-]-local-service')/status"));
    };
    EXPECT_TRUE(eventually([&] { // as soon as all buffers are full
        const int before[] = {megabytes(alice), megabytes(bob)};
        sleep(3);
        return before[1] > 0 && megabytes(alice) < before[0] + 16 && megabytes(bob) < before[1] + 16;
    }));
    EXPECT_EQ(alice.notes("frontend").find("end"), std::string::npos) << alice.notes("frontend");
}

} // namespace
