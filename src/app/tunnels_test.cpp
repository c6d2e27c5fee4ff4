#include <gtest/gtest.h>

#include <random>

#include "actor/test_run.h"
#include "app/test_tunnels.h"
#include "base/system/clocks.h"
#include "net/test_network.h"
#include "net/test_sockets.h"
#include "session/service/test_calls.h"
#include "tunnels/tunnel_connection.h"

namespace app {
namespace {

using fiber::run_in_fiber;
using vorlix::comes_true;
using vorlix::mixed_bytes;

// --- Every byte arrives, and each end as well

TEST(tunnels, carry_every_byte_and_each_end) {
    const std::vector<uint8_t> question = mixed_bytes(3 << 20), answer = mixed_bytes(20 << 20);
    const server_t answers_at_the_end([&](plain_socket_t& socket) { // as `nc -N` needs it
        if (socket.read_all() == question)
            socket.write(answer);
    });
    const server_t answers_unasked([&](plain_socket_t& socket) { // and closes with unread input
        socket.write(answer);
        socket.end();
        socket.read_all();
    });
    const server_t breaks([&](plain_socket_t& socket) {
        socket.write({answer.data(), 1000});
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        socket.reset();
    });
    run_in_fiber([&] {
        const two_computers_t computers;
        const uint16_t ports[] = {free_port(), free_port(), free_port(), free_port(), free_port()};
        computers.set_rules({rule(ports[0], answers_at_the_end.port),
                             rule(ports[1], answers_unasked.port),
                             rule(ports[2], breaks.port),
                             rule(ports[3], free_port())},
                            {rule(ports[4], answers_at_the_end.port)});
        const auto running = computers.ports();
        ASSERT_TRUE(running);
        EXPECT_TRUE(running->is_running);
        EXPECT_EQ(running->listening.count(), 4u);
        run_program([&] {
            for (const uint16_t port : {ports[0], ports[4]}) {
                const plain_socket_t program;
                ASSERT_TRUE(program.connect(port));
                EXPECT_TRUE(program.write(question));
                program.end();
                bool is_clean = false;
                EXPECT_TRUE(program.read_all(&is_clean) == answer);
                EXPECT_TRUE(is_clean);
            }
            bool is_clean = false;
            const plain_socket_t slow;
            ASSERT_TRUE(slow.connect(ports[1]));
            EXPECT_TRUE(slow.read_all(&is_clean, 5) == answer);
            EXPECT_TRUE(is_clean);

            const plain_socket_t broken;
            ASSERT_TRUE(broken.connect(ports[2]));
            EXPECT_EQ(broken.read_all(&is_clean).size(), 1000u);
            EXPECT_FALSE(is_clean) << "what is cut short must not look whole";

            const plain_socket_t refused;
            ASSERT_TRUE(refused.connect(ports[3]));
            EXPECT_TRUE(refused.read_all(&is_clean).empty());
            EXPECT_FALSE(is_clean);
        });
    });
}

TEST(tunnels, go_on_beside_a_program_that_stops_reading) {
    const std::vector<uint8_t> answer = mixed_bytes(10 << 20);
    std::atomic<size_t> taken = 0;
    const server_t endless([&](plain_socket_t& socket) {
        while (socket.write({answer.data(), 1000}))
            taken += 1000;
    });
    const server_t server([&](plain_socket_t& socket) { socket.write(answer); });
    run_in_fiber([&] {
        const two_computers_t computers;
        const uint16_t stalled = free_port(), other = free_port();
        computers.set_rules({rule(stalled, endless.port), rule(other, server.port)});
        ASSERT_TRUE(computers.ports());
        run_program([&] {
            plain_socket_t sleeper;
            ASSERT_TRUE(sleeper.connect(stalled));
            size_t before = 0;
            do { // until nothing moves any more
                before = taken;
                std::this_thread::sleep_for(std::chrono::milliseconds(300));
            } while (taken != before || before == 0);
            // The windows of both sides, and what the system keeps for four ends of sockets.
            EXPECT_LT(before, 30u << 20);
            for (int i = 0; i < 3; ++i) {
                const plain_socket_t program;
                ASSERT_TRUE(program.connect(other));
                EXPECT_TRUE(program.read_all() == answer);
            }
            sleeper.reset();
        });
    });
}

TEST(tunnels, take_five_hundred_programs_at_once) {
    constexpr int programs = 500;
    const std::vector<uint8_t> bytes = mixed_bytes(20000);
    const server_t echo([&](plain_socket_t& socket) { socket.write(socket.read_all()); });
    run_in_fiber([&] {
        const two_computers_t computers;
        const uint16_t port = free_port();
        computers.set_rules({rule(port, echo.port)});
        ASSERT_TRUE(computers.ports());
        run_program([&] {
            std::deque<plain_socket_t> all(programs);
            for (const plain_socket_t& program : all)
                ASSERT_TRUE(program.connect(port) && program.write(bytes));
            for (const plain_socket_t& program : all)
                program.end();
            for (const plain_socket_t& program : all)
                ASSERT_TRUE(program.read_all() == bytes);
        });
        EXPECT_EQ(echo.accepted, programs);
    });
}

// --- Nothing goes where no rule leads

TEST(tunnels, last_as_long_as_the_right_and_the_rules) {
    const server_t echo([](plain_socket_t& socket) { socket.write(socket.read_all()); });
    run_in_fiber([&] {
        const two_computers_t computers(false);
        const uint16_t port = free_port(), back = free_port(), other = free_port();
        const auto answers = [&](uint16_t at) {
            bool has_answered = false;
            run_program([&] {
                const plain_socket_t program;
                const uint8_t byte[] = {42};
                has_answered = program.connect(at) && program.write(byte);
                program.end();
                has_answered = has_answered && program.read_all().size() == 1;
            });
            return has_answered;
        };
        computers.set_rules({rule(port, echo.port)}, {rule(back, echo.port)});
        EXPECT_FALSE(computers.ports(200));
        EXPECT_FALSE(answers(port) || answers(back));

        const auto changed = local::permissions_t::reason_t::changed;
        allow(*computers.backend, true, changed);
        ASSERT_TRUE(computers.ports());
        EXPECT_TRUE(answers(port) && answers(back));

        computers.set_rules({rule(other, echo.port)});
        EXPECT_FALSE(computers.ports()->is_running);
        EXPECT_TRUE(computers.ports()->is_running);
        EXPECT_TRUE(answers(other));
        EXPECT_FALSE(answers(port) || answers(back));

        run_program([&] { // one that is connected sees it break
            plain_socket_t program;
            ASSERT_TRUE(program.connect(other));
            while (echo.accepted < 4)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            allow(*computers.backend, false, changed);
            bool is_clean = true;
            program.read_all(&is_clean);
            EXPECT_FALSE(is_clean);
        });
        EXPECT_FALSE(computers.ports()->is_running);
        EXPECT_FALSE(answers(other));
    });
}

// The service keeps them going without a backend. So it has to know whose word they were.
TEST(tunnels, end_when_another_user_comes_to_the_screen) {
    const server_t echo([](plain_socket_t& socket) { socket.write(socket.read_all()); });
    const login_session_t anna{.number = 5, .user_id = 1001}, ben{.number = 6, .user_id = 1002};
    run_in_fiber([&] {
        const test_screen_t screen(anna);
        two_computers_t computers;
        const uint16_t port = free_port();
        computers.set_rules({rule(port, echo.port)});
        ASSERT_TRUE(computers.ports());
        run_program([&] {
            const plain_socket_t program;
            ASSERT_TRUE(program.connect(port));
            while (echo.accepted < 1)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            login_session_set(ben);
            bool is_clean = true;
            program.read_all(&is_clean);
            EXPECT_FALSE(is_clean);
        });
        EXPECT_FALSE(computers.ports()->is_running);

        // He agrees, too.
        computers.backend = computers.tunnel_host_t::service.next_process();
        ASSERT_TRUE(computers.backend);
        computers.frontend->send(local::notice_t(peer::notice_kind_t::go_on));
        admit(*computers.backend);
        const auto ports = computers.ports();
        ASSERT_TRUE(ports);
        EXPECT_TRUE(ports->is_running);
        run_program([&] {
            const plain_socket_t program;
            const uint8_t byte[] = {42};
            EXPECT_TRUE(program.connect(port) && program.write(byte));
            program.end();
            EXPECT_EQ(program.read_all().size(), 1u);
        });
    });
}

// Before the next user has answered, the first one comes back, and is asked anew: what the viewer wants
// meanwhile isn't heard.
TEST(tunnels, go_on_once_their_user_has_agreed_again) {
    const login_session_t anna{.number = 5, .user_id = 1001}, ben{.number = 6, .user_id = 1002};
    run_in_fiber([&] {
        const test_screen_t screen(anna);
        two_computers_t computers;
        computers.set_rules({rule(free_port(), free_port())});
        ASSERT_TRUE(computers.ports());
        for (const login_session_t& next : {ben, anna}) {
            login_session_set(next);
            computers.backend = computers.tunnel_host_t::service.next_process();
            ASSERT_TRUE(computers.backend);
            EXPECT_TRUE(computers.backend->receive<local::visitor_t>()->is_asked);
        }
        EXPECT_FALSE(computers.ports()->is_running);

        allow(*computers.backend, true, local::permissions_t::reason_t::accepted);
        while (const auto notice = computers.frontend->receive<local::notice_t>()) {
            if (notice->kind == peer::notice_kind_t::display_is_back)
                break;
        }
        computers.frontend->send(local::notice_t(peer::notice_kind_t::go_on));
        admit(*computers.backend);
        const auto ports = computers.ports();
        ASSERT_TRUE(ports);
        EXPECT_TRUE(ports->is_running);
    });
}

// Beside the screen he opens that computer's files, in another window, to which the same rules belong.
TEST(tunnels, serve_two_windows_of_one_viewer) {
    run_in_fiber([] {
        two_computers_t computers;
        const uint16_t port = free_port();
        computers.set_rules({rule(port, 80)});
        ASSERT_TRUE(computers.ports());

        test_service_t& host = computers.tunnel_host_t::service;
        const test_process_ptr_t files = computers.tunnel_viewer_t::service.call(host.address());
        files->port().records().set<local::tunnel_ports_t>();
        const test_process_ptr_t backend = host.next_process();
        ASSERT_TRUE(backend);
        admit(*backend);
        EXPECT_TRUE(files->receive<local::session_start_t>());
        local::tunnel_rules_t rules;
        rules.config.forward.push(rule(port, 80));
        files->send(rules);
        auto ports = files->receive<local::tunnel_ports_t>();
        ASSERT_TRUE(ports);
        EXPECT_TRUE(ports->taken.is_empty()) << "nothing is amiss";
        EXPECT_EQ(ports->shared, array_t<uint16_t>({port}));

        // There he leads it elsewhere, and the first window hears of that a moment later.
        fiber::fiber_sleep(1100); // hosts take new rules once a second
        const stopwatch_t since_change;
        rules.config.forward.first() = rule(port, 81);
        files->send(rules);
        ports = files->receive<local::tunnel_ports_t>();
        ASSERT_TRUE(ports);
        EXPECT_FALSE(ports->is_running);
        const auto passes = [](test_process_t& from, test_process_t& to) { // behind the rules
            constexpr uint8_t tunnel_channel = 6;
            send_forward(from, "!", tunnel_channel);
            return comes_true([&] { return receive_forward(to) == "!"; });
        };
        ASSERT_TRUE(passes(*files, *backend) && passes(*backend, *files)); // both ends go by them
        computers.frontend->send(rules);
        ports = computers.ports();
        ASSERT_TRUE(ports);
        EXPECT_FALSE(ports->is_running);
        ASSERT_TRUE(computers.ports());
        if (since_change.elapsed() > 1'000'000) // on a busy machine the port has counted as taken by then
            return;
        ports = files->receive<local::tunnel_ports_t>();
        ASSERT_TRUE(ports);
        EXPECT_TRUE(ports->taken.is_empty()) << "nor now";
        EXPECT_EQ(ports->shared, array_t<uint16_t>({port}));

        computers.frontend->send(local::end_t(tramix_user_close));
        ports = files->receive<local::tunnel_ports_t>();
        ASSERT_TRUE(ports);
        EXPECT_EQ(ports->listening, array_t<uint16_t>({port}));
    });
}

TEST(tunnels, share_no_port_and_open_none_of_root) {
    const char* const set_first = "&& echo 2000 >/proc/sys/net/ipv4/ip_unprivileged_port_start";
    vorlix::run_in_network("127.0.0.1", set_first, [] {
        const scratch_dir_t folder;
        log_set_file_path(folder / "log");
        run_in_fiber([] {
            const two_computers_t computers;
            auto program = std::make_unique<plain_socket_t>();
            const uint16_t taken = program->listen(), free = free_port();
            computers.set_rules({rule(taken, 80), rule(free, 80), rule(1999, 80)});
            auto ports = computers.ports();
            ASSERT_TRUE(ports);
            EXPECT_EQ(ports->listening, array_t<uint16_t>({free}));
            EXPECT_EQ(ports->taken, array_t<uint16_t>({taken, 1999}));

            program = nullptr; // then the port is free, and runs
            ports = computers.ports();
            ASSERT_TRUE(ports);
            EXPECT_EQ(ports->listening, array_t<uint16_t>({taken, free}));
        });
        const std::string log = read_file(folder / "log"), refusal = "port 1999: ";
        EXPECT_NE(log.find(refusal), log.npos);
        EXPECT_EQ(log.find(refusal), log.rfind(refusal)) << "each second it is tried again";
    });
}

// Else he would wait for a program over there, and nobody would tell him why it never reaches him.
TEST(tunnels, tell_the_viewer_which_ports_the_host_cannot_open) {
    run_in_fiber([] {
        const two_computers_t computers;
        auto program = std::make_unique<plain_socket_t>();
        const uint16_t taken = program->listen(), free = free_port();
        computers.set_rules({}, {rule(taken, 80), rule(free, 80)});
        const auto hears = [&](const array_t<uint16_t>& ports) {
            while (const auto told = computers.ports()) {
                if (told->taken_there == ports)
                    return true;
            }
            return false;
        };
        EXPECT_TRUE(hears({taken}));
        program = nullptr;
        EXPECT_TRUE(hears({}));
    });
}

// --- Peers that are not like this one

TEST(tunnels, serve_a_host_that_knows_one_end_only) {
    run_in_fiber([] {
        played_host_t host;
        tunnel_config_t rules;
        rules.forward.push(rule(free_port(), 80, "db"));
        host.set_rules(rules);
        EXPECT_EQ(host.acknowledge(), rules);
        ASSERT_TRUE(host.frontend->receive<local::tunnel_ports_t>());

        const std::vector<uint8_t> answer = mixed_bytes(5 << 20);
        std::vector<uint8_t> got;
        bool is_clean = false, is_asked = false;
        std::atomic<bool> is_done = false;
        std::thread program([&] {
            const plain_socket_t socket;
            const uint8_t question[] = {1, 2, 3};
            is_asked = socket.connect(rules.forward.first().port) && socket.write(question);
            got = socket.read_all(&is_clean, 1);
            is_done = true;
        });
        const auto connect = host.receive<peer::tunnel_connect_t>();
        ASSERT_TRUE(connect);
        EXPECT_EQ(connect->host, "db");
        EXPECT_EQ(connect->port, 80);
        EXPECT_EQ(connect->connection & UINT32_MAX, 1u);
        const auto data = host.receive<peer::tunnel_data_t>();
        ASSERT_TRUE(data);
        EXPECT_EQ(data->number, 0u);
        EXPECT_EQ(data->data.size(), 3u);
        uint32_t number = 0;
        for (size_t i = 0; i < answer.size(); i += 20000)
            host.tell_data(connect->connection,
                           number++,
                           std::span(answer).subspan(i, std::min<size_t>(20000, answer.size() - i)));
        host.close(connect->connection); // while nearly all of it waits
        while (!is_done && fiber::fiber_sleep(1))
            ;
        program.join();
        EXPECT_TRUE(is_asked && is_clean);
        EXPECT_TRUE(got == answer);
    });
}

// As a browser leaves a page that never ends. Its server waits until somebody tells it.
TEST(tunnels, tell_that_a_program_has_gone_which_had_said_all) {
    run_in_fiber([] {
        played_host_t host;
        peer::tunnel_credit_t counts;
        counts.bytes = tunnel_connection_t::window;
        host.tell(counts);
        tunnel_config_t rules;
        rules.forward.push(rule(free_port(), 80));
        host.set_rules(rules);
        host.acknowledge();
        ASSERT_TRUE(host.frontend->receive<local::tunnel_ports_t>());
        auto program = std::make_unique<plain_socket_t>();
        ASSERT_TRUE(program->connect(rules.forward.first().port));
        program->end();
        const auto connect = host.receive<peer::tunnel_connect_t>();
        ASSERT_TRUE(connect);
        const auto end = host.receive<peer::tunnel_data_t>();
        ASSERT_TRUE(end);
        EXPECT_TRUE(end->data.is_empty());

        program = nullptr;
        const uint8_t byte[] = {42};
        ref_ptr<peer::tunnel_close_t> close;
        for (uint32_t number = 0; !close && number < 100; ++number) {
            host.tell_data(connect->connection, number, byte);
            close = host.receive<peer::tunnel_close_t>(50);
        }
        ASSERT_TRUE(close);
        EXPECT_EQ(close->connection, connect->connection);
    });
}

TEST(tunnels, let_a_hostile_host_nowhere) {
    const server_t secret([](plain_socket_t& socket) { socket.read_all(); });
    const server_t open([](plain_socket_t& socket) { socket.read_all(); });
    run_in_fiber([&] {
        played_host_t host;
        const auto connect = [&](uint64_t connection, const char* to, uint16_t port) {
            peer::tunnel_connect_t record;
            record.connection = connection;
            record.host = to;
            record.port = port;
            host.tell(record);
        };
        const uint16_t unwanted = free_port();
        peer::tunnel_config_t forced;
        forced.config.forward.push(rule(unwanted, 80));
        forced.config.backward.push(rule(80, secret.port));
        for (const auto kind : {peer::tunnel_config_t::request, peer::tunnel_config_t::acknowledge}) {
            forced.kind = kind;
            host.tell(forced); // nobody has asked for any
        }
        connect(1, "localhost", secret.port);
        EXPECT_EQ(host.receive<peer::tunnel_close_t>()->connection, 1u);

        tunnel_config_t rules;
        rules.backward.push(rule(80, open.port));
        host.set_rules(rules);
        host.tell(forced); // in place of his
        connect(2, "localhost", secret.port);
        EXPECT_EQ(host.receive<peer::tunnel_close_t>()->connection, 2u);
        host.acknowledge();
        connect(3, "localhost", secret.port);
        EXPECT_EQ(host.receive<peer::tunnel_close_t>()->connection, 3u);
        connect(4, "LOCALHOST", open.port);
        EXPECT_EQ(host.receive<peer::tunnel_close_t>()->connection, 4u);
        connect(5, "localhost", open.port);
        EXPECT_TRUE(comes_true([&] { return open.accepted == 1; }));
        host.tell_data(5, 0, {});
        host.tell_data(5, 1, {});
        host.tell_data(5, 3, {}); // one is missing
        EXPECT_EQ(host.receive<peer::tunnel_close_t>()->connection, 5u);
        host.tell_data(77, 0, {});
        host.close(77);

        run_program([&] { EXPECT_FALSE(plain_socket_t().connect(unwanted)); });
        EXPECT_EQ(secret.accepted, 0);
    });
}

TEST(tunnels, let_a_hostile_viewer_nowhere) {
    const server_t secret([](plain_socket_t& socket) { socket.read_all(); });
    run_in_fiber([&] {
        tunnel_host_t host;
        played_viewer_t viewer(host.service.address());
        const uint16_t port = free_port();
        peer::tunnel_config_t rules;
        rules.config.forward.push(rule(port, 80));
        rules.config.backward.push(rule(1, secret.port));
        peer::tunnel_connect_t connect;
        connect.host = "localhost";
        connect.port = secret.port;
        const auto try_all = [&] {
            ++connect.connection;
            viewer.tell(rules);
            viewer.tell(connect);
        };

        viewer.tell(peer::request_t());
        const test_process_ptr_t backend = host.service.next_process();
        try_all(); // before he is in
        admit(*backend, false);
        ASSERT_TRUE(viewer.receive<peer::version_t>());
        try_all(); // without the right
        EXPECT_EQ(viewer.receive<peer::tunnel_close_t>()->connection, 2u);
        EXPECT_FALSE(viewer.receive<peer::tunnel_config_t>(100));
        EXPECT_EQ(secret.accepted, 0);
        run_program([&] { EXPECT_FALSE(plain_socket_t().connect(port)); });

        allow(*backend, true, local::permissions_t::reason_t::changed);
        fiber::fiber_sleep(100);
        const stopwatch_t watch;
        for (int i = 0; i < 2000; ++i) // each would open the port anew
            viewer.tell(rules);
        int answers = 0;
        while (viewer.receive<peer::tunnel_config_t>(answers < 2 ? enough_time : 1100))
            ++answers;
        EXPECT_GE(answers, 2);
        EXPECT_LE(answers, 1 + watch.elapsed() / 1'000'000) << "one a second is enough";
        try_all();
        EXPECT_TRUE(viewer.receive<peer::tunnel_config_t>());
        ++connect.connection;
        viewer.tell(connect);
        EXPECT_TRUE(comes_true([&] { return secret.accepted > 0; }));

        // More than the window, while nothing of it is read.
        peer::tunnel_credit_t counts;
        counts.bytes = 1000;
        viewer.tell(counts);
        connect.connection = 99;
        viewer.tell(connect);
        peer::tunnel_data_t data;
        data.connection = 99;
        data.data = blob_t(mixed_bytes(tunnel_connection_t::window + 1));
        viewer.tell(data);
        for (;;) {
            const auto close = viewer.receive<peer::tunnel_close_t>();
            ASSERT_TRUE(close);
            if (close->connection == 99)
                break;
        }
    });
}

// The viewer's settings keep it.
TEST(restart, takes_no_token_that_nobody_has_asked_for) {
    run_in_fiber([] {
        played_host_t host;
        host.line->records().set<peer::restart_t>();
        peer::restart_t token;
        token.step = peer::restart_step_t::token;
        token.token = blob_t(mixed_bytes(32));
        host.tell(token);
        EXPECT_FALSE(host.frontend->receive<local::keep_token_t>(300));
        host.frontend->send(local::restart_t(peer::restart_step_t::give_token));
        EXPECT_TRUE(host.receive<peer::restart_t>());
        host.tell(token);
        EXPECT_TRUE(host.frontend->receive<local::keep_token_t>());
        host.frontend->send(local::restart_t(peer::restart_step_t::give_token));
        EXPECT_TRUE(host.receive<peer::restart_t>());
        token.token = blob_t(mixed_bytes(1 << 20));
        host.tell(token);
        EXPECT_FALSE(host.frontend->receive<local::keep_token_t>(300));
    });
}

// Each one is work for the window's thread, which the user needs to hang up.
TEST(viewer_end, passes_on_only_so_many_questions_of_a_host) {
    run_in_fiber([] {
        test_service_t viewer;
        vorlix::test_node_t computer;
        computer.node.take_calls();
        const auto frontend = viewer.call(computer.address());
        played_end_t host;
        host.line = make_ref<vorlix::channel_stream_t>(vorlix::accept(computer.node));
        host.line->records().set<peer::request_t>();
        EXPECT_TRUE(host.receive<peer::request_t>());
        host.tell(peer::welcome_t());
        for (int i = 0; i < 1000; ++i)
            host.tell(peer::login_question_t());
        host.tell(peer::version_t());
        EXPECT_TRUE(frontend->receive<local::session_start_t>());
        int questions = 0;
        while (frontend->receive<local::login_question_t>(1))
            ++questions;
        EXPECT_GE(questions, 3);
        EXPECT_LE(questions, 100);
    });
}

// He gives up each connection while this computer still tries.
TEST(tunnels, try_only_so_much_for_a_hostile_viewer) {
    const plain_socket_t silent, only_caller;
    const uint16_t port = silent.listen();
    ASSERT_EQ(::listen(silent.fd(), 0), 0); // nobody else is answered
    ASSERT_TRUE(only_caller.connect(port));
    run_in_fiber([&] {
        tunnel_host_t host;
        played_viewer_t viewer(host.service.address());
        viewer.line->records().set<peer::permission_t>();
        viewer.tell(peer::request_t());
        const test_process_ptr_t backend = host.service.next_process();
        admit(*backend);
        ASSERT_TRUE(viewer.receive<peer::permission_t>());
        peer::tunnel_config_t rules;
        rules.config.backward.push(rule(1, port, ""));
        viewer.tell(rules);
        ASSERT_TRUE(viewer.receive<peer::tunnel_config_t>());

        peer::tunnel_connect_t connect;
        connect.port = port;
        peer::tunnel_close_t close;
        for (uint64_t number = 1; number <= 1001; ++number) {
            connect.connection = close.connection = number;
            viewer.tell(connect);
            viewer.tell(close);
        }
        connect.port = 1; // which he may not, whatever else he does
        connect.connection = 1002;
        viewer.tell(connect);
        EXPECT_EQ(viewer.receive<peer::tunnel_close_t>()->connection, 1001u);
    });
}

// --- Whatever happens

// Programs come, send, pause and break off, while rules and rights change and sessions end.
TEST(tunnels, leave_nothing_behind_after_random_lives) {
    const std::vector<uint8_t> bytes = mixed_bytes(300000);
    const server_t echo([](plain_socket_t& socket) { socket.write(socket.read_all()); });
    const auto seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::minstd_rand random(seed);
    const std::array<uint16_t, 4> ports = {free_port(), free_port(), free_port(), free_port()};
    std::atomic<bool> is_over = false;
    std::atomic<int> whole = 0;
    std::vector<std::thread> programs;
    for (uint32_t i = 0; i < 12; ++i) {
        programs.emplace_back([&, own = std::minstd_rand(seed + i)]() mutable {
            while (!is_over) {
                plain_socket_t program;
                const size_t size = own() % bytes.size();
                if (!program.connect(ports[own() % ports.size()]) || !program.write({bytes.data(), size})) {
                    std::this_thread::sleep_for(std::chrono::milliseconds(2));
                    continue;
                }
                if (own() % 4 == 0) {
                    program.reset();
                    continue;
                }
                program.end();
                bool is_clean = false;
                const auto answer = program.read_all(&is_clean, own() % 8 == 0 ? 5 : 0);
                if (!is_clean) // the tunnel has gone, and it says so
                    continue;
                EXPECT_TRUE(answer.size() == size && std::equal(answer.begin(), answer.end(), bytes.begin()))
                    << answer.size() << " of " << size;
                ++whole;
            }
        });
    }
    for (int session = 0; session < 2; ++session) {
        run_in_fiber([&] {
            const two_computers_t computers;
            for (int step = 0; step < 12; ++step) {
                array_t<tunnel_config_t::entry_t> rules[2];
                for (const uint16_t port : ports) {
                    if (const auto way = random() % 3; way < 2)
                        rules[way].push(rule(port, echo.port));
                }
                if (random() % 3 == 0)
                    allow(*computers.backend, random() % 2, local::permissions_t::reason_t::changed);
                else
                    computers.set_rules(rules[0], rules[1]);
                fiber::fiber_sleep(random() % 4 == 0 ? 1300
                                                     : random() % 100); // new rules hold within a second
            }
            allow(*computers.backend, true, local::permissions_t::reason_t::changed);
            array_t<tunnel_config_t::entry_t> rules;
            for (const uint16_t port : ports)
                rules.push(rule(port, echo.port));
            computers.set_rules(std::move(rules));
            const int before = whole;
            EXPECT_TRUE(comes_true([&] { return whole > before; })) << "after all that they still work";
        });
        for (const uint16_t port : ports)
            EXPECT_FALSE(plain_socket_t().connect(port));
    }
    is_over = true;
    for (std::thread& program : programs)
        program.join();
}

} // namespace
} // namespace app
