#include "ipc/ipc_service.h"

#include <gtest/gtest.h>
#include <sys/prctl.h>

#include <chrono>
#include <map>
#include <optional>
#include <vector>

#include "actor/test_run.h"
#include "base/system/version.h"
#include "ipc/link_memory.h"
#include "ipc/test_client.h"

namespace app {
namespace {

using fiber::fiber_receive;
using fiber::fiber_spawn;
using ipc::role_t;

constexpr uint32_t someone = 65534, another = 65533; // users without any rights

// A folder that all users can reach, and in which each can have their own.
class installation_t {
public:
    installation_t() { chmod(scratch_.path().c_str(), 01777); }
    string_t folder(const char* name = "run") const { return scratch_ / name; }

private:
    scratch_dir_t scratch_;
};

bool has_ended(const child_process_t& process) {
    siginfo_t end{};
    return waitid(P_PID, static_cast<id_t>(process.pid()), &end, WEXITED | WNOHANG | WNOWAIT) == 0 &&
           end.si_pid;
}

constexpr role_t hostile_role = role_t::settings;
constexpr uint32_t flood_size = 64 << 10, flood_count = 300;

// Tells each process what it is, then sends back whatever comes. A message window gets a flood at once.
void serve(ipc_service_t& service, const ref_ptr<ipc_port_t>& link) {
    const auto first = service.greet(link);
    if (!first)
        return;
    link->records().add<sample_t>();
    link->start();
    sample_t who;
    who.number = link->process().user_id;
    who.content = blob_t(bytes_of(link->process().to_string()));
    link->send(who);
    if (link->process().role == role_t::message_window) {
        for (uint32_t number = 0; number < flood_count; ++number) {
            link->send(sample_t(number, flood_size));
            EXPECT_LE(link->pending_output(), flood_size + 100);
            if (link->pending_output() > 0) {
                link->request_writable();
                fiber::fiber_wait_for<vorlix::writable_msg_t>(*link);
            }
        }
    }
    uint32_t number = 0;
    while (const auto message = fiber_receive()) {
        if (const auto sample = vorlix::record_cast<sample_t>(*message, *link)) {
            if (link->process().role != hostile_role) {
                EXPECT_EQ(sample->number, number++);
                EXPECT_TRUE(sample->is_right());
            }
            link->send(*sample);
        } else if (msg_cast<vorlix::close_msg_t>(*message, *link)) {
            return;
        }
    }
}

// A service in this process, until its clients have ended.
struct service_run_t {
    string_t folder;
    bool is_system_wide = true;
    ipc_service_t::owns_session_t owns_session = nullptr;
    callable_t<void(ipc_service_t&)> prepare = [](ipc_service_t&) {};
    callable_t<void(ipc_service_t&, const fiber::msg_t&)> on_message = [](auto&, auto&) {};
    uint32_t first_record_ms = ipc_service_t::first_record_ms;
};
void run_service(const service_run_t& run, std::vector<child_process_t>& clients) {
    service_socket_t socket(run.folder, run.is_system_wide);
    ASSERT_EQ(socket.lock(), service_socket_t::lock_t::held);
    ASSERT_TRUE(socket.open());
    fiber::run_in_fiber([&] {
        ipc_service_t service(socket, run.owns_session, run.first_record_ms);
        run.prepare(service);
        size_t ended = 0;
        const auto waiter = fiber_spawn([&] {
            for (child_process_t& client : clients) {
                while (!has_ended(client))
                    fiber::fiber_sleep(1);
                EXPECT_EQ(client.wait(), 0) << "client " << ended++;
            }
        });
        waiter->watch();
        fiber::fiber_children_guard children;
        while (const auto message = fiber_receive()) {
            if (msg_cast<vorlix::accept_msg_t>(*message, service))
                fiber_spawn([&, link = service.accept()] { serve(service, link); });
            else if (msg_cast<fiber::quit_info_msg_t>(*message, *waiter))
                break;
            else
                run.on_message(service, *message);
        }
    });
}

// What the service says of a process that says hello so, or "" when it refuses.
std::string greeting(test_client_t& client, role_t role, uint32_t login_session = UINT32_MAX) {
    if (!client.is_connected())
        return "";
    client.hello(role, login_session);
    const auto who = packet_cast<sample_t>(client.receive());
    if (!who)
        return "";
    const char_view_t text = text_of(who->content);
    return std::string(text.substr(text.find(' ') + 1)) + " of " + std::to_string(who->number);
}
std::string greeting(const string_t& folder, role_t role, uint32_t login_session = UINT32_MAX) {
    test_client_t client(folder);
    return greeting(client, role, login_session);
}

#define NEEDS_ROOT()                                                                                         \
    if (getuid() != 0)                                                                                       \
    GTEST_SKIP() << "only root can become another user"

#define CHECK(condition)                                                                                     \
    if (!(condition)) {                                                                                      \
        std::fprintf(stderr, "line %d: %s\n", __LINE__, #condition);                                         \
        return 1;                                                                                            \
    }

TEST(ipc_service, lets_a_process_be_only_what_it_is) {
    NEEDS_ROOT();
    const installation_t installation;
    const string_t folder = installation.folder();
    const auto as_user = [&](uint32_t user, const std::function<int()>& run) {
        return child_process_t([&, user] {
            become_user(user);
            return run();
        });
    };
    std::vector<child_process_t> clients;
    clients.push_back(as_user(someone, [&] {
        const std::pair<role_t, uint32_t> false_claims[] = {{role_t::unknown, UINT32_MAX},
                                                            {role_t::service, UINT32_MAX},
                                                            {role_t::backend, 1},
                                                            {role_t::global_settings, 1},
                                                            {role_t{8}, 1}};
        for (const auto& [role, session] : false_claims) {
            test_client_t client(folder);
            client.hello(role, session);
            CHECK(!client.receive());
        }
        test_client_t early(folder); // a session before hello
        early.send(ipc::session_request_t());
        CHECK(!early.receive());

        test_client_t window(folder);
        CHECK(greeting(window, role_t::frontend, 1) == "(frontend) of 65534");
        CHECK(greeting(folder, role_t::control, 1) == ""); // this process has its first link
        test_client_t session(folder);
        session.send(ipc::session_request_t());
        CHECK(session.receive());
        return 0;
    }));
    clients.push_back(as_user(someone, [&] {
        CHECK(greeting(folder, role_t::control, 2) == "(control:4294967295) of 65534"); // that isn't his
        return 0;
    }));
    clients.push_back(as_user(another, [&] {
        CHECK(greeting(folder, role_t::frontend, 2) == "(frontend) of 65533");
        return 0;
    }));
    clients.push_back(as_user(0, [&] {
        CHECK(greeting(folder, role_t::global_settings, 1) == "(global settings) of 0");
        return 0;
    }));
    clients.push_back(as_user(another, [&] { // one that the service has started
        CHECK(greeting(folder, role_t::backend, 2) == "(backend:2) of 65533");
        return 0;
    }));
    const process_handle_t backend{.pid = clients.back().pid()};
    run_service({.folder = folder,
                 .owns_session = [](uint32_t session,
                                    uint32_t user) { return user == (session == 1 ? someone : another); },
                 .prepare =
                     [&](ipc_service_t& service) {
                         fiber_spawn([&] {
                             fiber::fiber_sleep(100); // its launcher is slow
                             service.add_child(backend, another);
                         });
                     },
                 .first_record_ms = 5000},
                clients);
}

TEST(ipc_service, is_one_for_each_user_or_one_for_all) {
    NEEDS_ROOT();
    const installation_t installation;
    const auto run_local = [&](uint32_t user, const char* name) {
        return child_process_t([&, user, name] {
            become_user(user);
            std::vector<child_process_t> clients;
            clients.emplace_back([&] {
                const std::string expected = "(backend:5) of " + std::to_string(user);
                CHECK(greeting(installation.folder(name), role_t::backend, 5) == expected);
                return 0;
            });
            run_service({.folder = installation.folder(name), .is_system_wide = false}, clients);
            return testing::Test::HasFailure() ? 1 : 0;
        });
    };
    child_process_t first = run_local(someone, "first"), second = run_local(another, "second");
    EXPECT_EQ(first.wait(), 0);
    EXPECT_EQ(second.wait(), 0);

    std::vector<child_process_t> clients;
    for (const uint32_t user : {someone, another}) {
        clients.emplace_back([&, user] {
            become_user(user);
            const std::string expected = "(frontend) of " + std::to_string(user);
            CHECK(greeting(installation.folder(), role_t::frontend) == expected);
            return 0;
        });
    }
    run_service({.folder = installation.folder()}, clients);

    // A local service answers to its user alone, whatever the file's mode.
    std::vector<child_process_t> strangers;
    strangers.emplace_back([&] {
        const string_t socket = installation.folder("local") + "/" + program_version().to_string();
        while (chmod(socket.c_str(), 0666) != 0)
            usleep(1000);
        become_user(someone);
        CHECK(!connect_to_service(installation.folder("local")).is_valid());
        return 0;
    });
    run_service({.folder = installation.folder("local"), .is_system_wide = false}, strangers);
}

TEST(ipc_service, is_one_of_many_that_start_at_once_and_again_after_a_kill) {
    const installation_t installation;
    for (int round = 0; round < 5; ++round) {
        std::vector<child_process_t> starters;
        for (int i = 0; i < 20; ++i) {
            starters.emplace_back([&] {
                service_socket_t socket(installation.folder(), true);
                const auto lock = socket.lock();
                if (lock == service_socket_t::lock_t::held && socket.open())
                    pause(); // until it is killed
                return lock == service_socket_t::lock_t::other_is_running ? 0 : 1;
            });
        }
        ASSERT_TRUE(eventually([&] { return std::ranges::count_if(starters, has_ended) == 19; }));
        for (child_process_t& starter : starters) {
            if (has_ended(starter))
                EXPECT_EQ(starter.wait(), 0);
            else
                starter.kill();
        }
    }
}

// A process with a link over which samples go in both directions all the time.
int talk(const string_t& folder, role_t role, int greeted) {
    test_client_t client(folder);
    if (greeting(client, role).empty() || write(greeted, "x", 1) != 1)
        return 2;
    uint32_t sent = 0, received = 0;
    while (client.is_connected()) {
        while (client.link().pending_output() == 0 && sent - received < 1000)
            client.send(sample_t(sent, sent % 7 ? 100 : 300000)), ++sent;
        while (const auto sample = packet_cast<sample_t>(client.receive(false))) {
            if (sample->number != received++ || !sample->is_right())
                return 3;
        }
        client.wait(false);
    }
    return 0;
}

TEST(ipc_service, knows_at_once_that_a_process_was_killed) {
    const installation_t installation;
    std::vector<child_process_t> clients;
    clients.emplace_back([&] {
        int greeted[2];
        CHECK(pipe(greeted) == 0);
        for (int round = 0; round < 30; ++round) {
            // There is one tray, so this only works when the service knows that the last one is gone.
            child_process_t tray([&] { return talk(installation.folder(), role_t::control, greeted[1]); });
            char signal;
            CHECK(read(greeted[0], &signal, 1) == 1);
            usleep(round * 500);
            CHECK(!has_ended(tray));
            tray.kill();
        }
        return 0;
    });
    run_service({.folder = installation.folder()}, clients);
}

TEST(ipc_service, is_missed_at_once_when_it_is_killed) {
    const installation_t installation;
    int greeted[2];
    ASSERT_EQ(pipe(greeted), 0);
    for (int round = 0; round < 10; ++round) {
        std::vector<child_process_t> windows;
        for (int i = 0; i < 3; ++i)
            windows.emplace_back([&] { return talk(installation.folder(), role_t::frontend, greeted[1]); });
        child_process_t service([&] {
            std::vector<child_process_t> none;
            none.emplace_back([] { return prctl(PR_SET_PDEATHSIG, SIGKILL) || pause(); });
            run_service({.folder = installation.folder()}, none);
            return 1;
        });
        for (size_t i = 0; i < windows.size(); ++i) {
            char signal;
            ASSERT_EQ(read(greeted[0], &signal, 1), 1);
        }
        usleep(round * 1000);
        service.kill();
        for (child_process_t& window : windows)
            EXPECT_EQ(window.wait(), 0);
    }
}

TEST(ipc_service, isnt_held_up_by_a_process_that_is_stopped) {
    const installation_t installation;
    const string_t folder = installation.folder();
    std::vector<child_process_t> clients;
    clients.emplace_back([&] {
        test_client_t client(folder);
        client.hello(role_t::message_window);
        raise(SIGSTOP);
        CHECK(client.receive()); // what it is
        for (uint32_t number = 0; number < flood_count; ++number) {
            const auto sample = packet_cast<sample_t>(client.receive());
            CHECK(sample && sample->number == number && sample->is_right());
        }
        return 0;
    });
    const int stopped = clients.back().pid();
    clients.emplace_back([&] {
        test_client_t client(folder);
        CHECK(greeting(client, role_t::frontend) != "");
        for (uint32_t number = 0; number < 1000; ++number) {
            client.send(sample_t(number, 1000));
            CHECK(client.receive());
        }
        return 0;
    });
    clients.emplace_back([&] { // wakes it when it has been stopped for a while
        for (char state = 0; state != 'T'; usleep(1000)) {
            const std::string status = read_file("/proc/" + std::to_string(stopped) + "/stat");
            state = status[status.rfind(')') + 2];
        }
        usleep(200000);
        return kill(stopped, SIGCONT);
    });
    run_service({.folder = folder}, clients);
}

TEST(ipc_service, has_room_for_others_when_one_user_takes_all) {
    NEEDS_ROOT();
    const installation_t installation;
    const string_t folder = installation.folder();
    std::vector<child_process_t> clients;
    clients.emplace_back([&] {
        become_user(someone);
        std::vector<std::unique_ptr<test_client_t>> links;
        links.push_back(std::make_unique<test_client_t>(folder));
        for (link_end_t end = connect_to_service(folder); end.is_valid(); end = connect_to_service(folder))
            links.push_back(std::make_unique<test_client_t>(std::move(end)));
        CHECK(links.size() == ipc_service_t::max_per_user);
        links.clear();
        CHECK(greeting(folder, role_t::frontend) != "");
        return 0;
    });
    clients.emplace_back([&] {
        become_user(another);
        for (int i = 0; i < 100; ++i)
            CHECK(greeting(folder, role_t::frontend) == "(frontend) of 65533");
        return 0;
    });
    run_service({.folder = folder, .first_record_ms = 60000}, clients);
}

TEST(ipc_service, lets_go_who_never_speaks) {
    const installation_t installation;
    std::vector<child_process_t> clients;
    clients.emplace_back([&] {
        test_client_t client(installation.folder());
        CHECK(client.is_connected());
        return client.receive() ? 1 : 0;
    });
    run_service({.folder = installation.folder(), .first_record_ms = 100}, clients);
}

// One who writes to all that he can reach, before and after he has said hello.
void try_everything(const string_t& folder, std::minstd_rand& random) {
    link_end_t end = connect_to_service(folder);
    if (!end.is_valid()) // he has too many
        return;
    link_ring_t& ring = static_cast<link_memory_t*>(end.memory.data())->to_service;
    auto* const words = static_cast<std::atomic<uint32_t>*>(end.memory.data());
    const auto put = [&](std::span<const uint8_t> bytes) {
        for (const uint8_t byte : bytes)
            ring.bytes[ring.written++ % link_ring_t::size] = byte;
    };
    if (random() % 4)
        put(std::array<uint8_t, 14>{
            0, 0, 0, 10, 6, 0, 0, 0, 0, static_cast<uint8_t>(hostile_role), 255, 255, 255, 255});
    for (int i = 0; i < 50; ++i) {
        std::array<uint8_t, 64> bytes;
        for (uint8_t& byte : bytes)
            byte = static_cast<uint8_t>(random() % 3 ? 0 : random());
        const size_t size = random() % bytes.size();
        bytes[0] = bytes[1] = 0;
        bytes[2] = static_cast<uint8_t>(random() % 40 ? 0 : random());
        bytes[3] = static_cast<uint8_t>(random() % 10 ? size - 4 : random());
        bytes[4] = static_cast<uint8_t>(random() % 2 ? 200 : random());
        put(std::span(bytes).first(size));
        const uint32_t kind = random() % 30;
        if (kind == 0)
            words[random() % (sizeof(link_memory_t) / sizeof(uint32_t))] = random();
        if (kind == 1)
            ring.written += random();
        if (kind < 10) {
            iovec data{bytes.data(), size};
            alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(int))> control{};
            msghdr message{};
            message.msg_iov = &data;
            message.msg_iovlen = 1;
            message.msg_control = control.data();
            message.msg_controllen = control.size();
            cmsghdr* const header = CMSG_FIRSTHDR(&message);
            header->cmsg_level = SOL_SOCKET;
            header->cmsg_type = SCM_RIGHTS;
            header->cmsg_len = CMSG_LEN(sizeof(int));
            sendmsg(end.socket.fd(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
        }
    }
}

TEST(ipc_service, goes_on_while_a_stranger_tries_everything) {
    NEEDS_ROOT();
    const installation_t installation;
    const string_t folder = installation.folder();
    std::vector<child_process_t> clients;
    for (uint32_t seed = 1; seed <= 3; ++seed) {
        clients.emplace_back([&, seed] {
            become_user(someone);
            std::minstd_rand random(seed);
            CHECK(test_client_t(folder).is_connected());
            for (int round = 0; round < 200; ++round)
                try_everything(folder, random);
            return 0;
        });
    }
    clients.emplace_back([&] {
        become_user(another);
        test_client_t client(folder);
        CHECK(greeting(client, role_t::frontend) != "");
        for (uint32_t number = 0; number < 2000; ++number) {
            client.send(sample_t(number, 100));
            CHECK(client.receive());
        }
        return 0;
    });
    run_service({.folder = folder}, clients);
}

} // namespace
} // namespace app
