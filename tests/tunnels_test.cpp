#include <netinet/tcp.h>
#include <sys/mman.h>

#include "test_office.h"
#include "tunnels/viewer_tunnels.h"

// Tunnels and the VPN of real services, under traffic, while everything that they need comes and goes.
namespace app {
namespace {

constexpr uint16_t servers = 4, first_server = 8000, first_forward = 8100, first_backward = 9100;
constexpr size_t most_bytes = 300000;

// What the processes have in common.
struct table_t {
    std::atomic<bool> is_over;
    std::atomic<uint32_t> vpn_host;                // its address, while there is a VPN
    std::atomic<uint32_t> by_tunnel, back, by_vpn; // answers that came whole
    std::atomic<uint32_t> windows_ended;
};

sockaddr_in at(ipv4_t host, uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(host.value());
    return address;
}

// Each server says its number, and then all that it has heard.
void serve() {
    for (uint16_t number = 0; number < servers; ++number) {
        std::thread([number] {
            const fd_handle_t listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
            const int on = 1;
            setsockopt(listener.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
            const sockaddr_in here = at({}, first_server + number);
            EXPECT_EQ(bind(listener.fd(), reinterpret_cast<const sockaddr*>(&here), sizeof(here)), 0);
            EXPECT_EQ(listen(listener.fd(), 100), 0);
            for (;;) {
                const int caller = accept4(listener.fd(), nullptr, nullptr, SOCK_CLOEXEC);
                std::thread([number, caller] {
                    const fd_handle_t socket(caller);
                    std::string heard(1, static_cast<char>(number)), part(65536, 0);
                    for (ssize_t n = 0; (n = recv(caller, part.data(), part.size(), 0)) > 0;)
                        heard.append(part, 0, static_cast<size_t>(n));
                    for (size_t sent = 0; sent < heard.size();) {
                        const ssize_t n = send(caller, &heard[sent], heard.size() - sent, MSG_NOSIGNAL);
                        if (n <= 0)
                            return;
                        sent += static_cast<size_t>(n);
                    }
                }).detach();
            }
        }).detach();
    }
    pause();
}

enum class end_t : uint8_t { whole, broken, hangs };

bool connect_to(const fd_handle_t& program, ipv4_t host, uint16_t port, int patience_s) {
    const timeval patience{.tv_sec = patience_s, .tv_usec = 0};
    for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(program.fd(), SOL_SOCKET, option, &patience, sizeof(patience));
    const sockaddr_in there = at(host, port);
    return connect(program.fd(), reinterpret_cast<const sockaddr*>(&there), sizeof(there)) == 0;
}

end_t ask(ipv4_t host, uint16_t port, uint16_t server, std::minstd_rand& random, int patience_s) {
    const auto failed = [] { return errno == EAGAIN || errno == EINPROGRESS ? end_t::hangs : end_t::broken; };
    const fd_handle_t program(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!connect_to(program, host, port, patience_s))
        return failed();
    std::string question(random() % most_bytes, 0);
    for (size_t i = 0; i < question.size(); ++i)
        question[i] = static_cast<char>(i * i >> 7);
    for (size_t sent = 0; sent < question.size();) {
        const ssize_t n = send(program.fd(), &question[sent], question.size() - sent, MSG_NOSIGNAL);
        if (n <= 0)
            return failed();
        sent += static_cast<size_t>(n);
    }
    if (random() % 8 == 0)
        return end_t::broken; // it was this one
    shutdown(program.fd(), SHUT_WR);
    std::string answer, part(65536, 0);
    ssize_t n = 0;
    while ((n = recv(program.fd(), part.data(), part.size(), 0)) > 0)
        answer.append(part, 0, static_cast<size_t>(n));
    if (n < 0)
        return failed();
    EXPECT_TRUE(answer == std::string(1, static_cast<char>(server)) + question)
        << "port " << port << ": " << answer.size() << " bytes of " << question.size() + 1 << ", from server "
        << (answer.empty() ? -1 : answer[0]);
    return end_t::whole;
}

// Programs that use all ports, whether or not somebody listens there.
void use(table_t& table, uint16_t first_port, std::atomic<uint32_t>& whole) {
    std::vector<std::thread> programs;
    for (uint32_t number = 0; number < 4; ++number) {
        programs.emplace_back([&, number] {
            std::minstd_rand random(number);
            while (!table.is_over) {
                const auto server = static_cast<uint16_t>(random() % servers);
                const end_t end = ask(ipv4_t(127, 0, 0, 1), first_port + server, server, random, 60);
                EXPECT_NE(end, end_t::hangs) << "port " << first_port + server;
                whole += end == end_t::whole;
                sleep_ms(end == end_t::whole ? 5 : 20);
            }
        });
    }
    programs.emplace_back([&] { // its server waits for more, and so nobody answers
        for (uint16_t i = 0; !table.is_over; ++i) {
            const fd_handle_t program(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
            char answer = 0;
            const bool is_whole = connect_to(program, ipv4_t(127, 0, 0, 1), first_port + i % servers, 60) &&
                                  recv(program.fd(), &answer, 1, 0) >= 0;
            EXPECT_FALSE(is_whole) << "what is cut short must not look whole";
            sleep_ms(20);
        }
    });
    for (std::thread& program : programs)
        program.join();
}

// Where the line is gone, a VPN's programs wait for it as on any line.
void use_vpn(table_t& table) {
    std::minstd_rand random(5);
    while (!table.is_over) {
        const ipv4_t host(table.vpn_host);
        const auto server = static_cast<uint16_t>(random() % servers);
        if (!host.is_zero())
            table.by_vpn += ask(host, first_server + server, server, random, 1) == end_t::whole;
        sleep_ms(10);
    }
}

// Somebody changes his mind all the time, until his session ends.
void live(table_t& table, uint32_t seed) {
    become(anna, "anna", display);
    std::minstd_rand random(seed);
    test_frontend_t frontend;
    const auto set_rules = [&] {
        for (const auto& [name, first_port] : {std::pair("fwd", first_forward), {"bwd", first_backward}}) {
            std::string rules;
            for (int server = 0; server < servers; ++server) {
                if (random() % 3)
                    rules += std::to_string(first_port + server) +
                             "@localhost:" + std::to_string(first_server + server) + ",";
            }
            const std::string key = std::string("kl.session.tcp_tunneling.") + name + ".local.10.0.0.2";
            frontend.runner().surroundings().settings.write(layer_id_t::user, key.c_str(), rules.c_str());
        }
    };
    set_rules();
    test_view_t view;
    auto session = frontend.call(view, {.address = "10.0.0.2", .password = {}});
    viewer_vpn_t* const vpn = session->find<viewer_vpn_t>();
    while (frontend.has_service && view.heard().find("state 6") == std::string::npos) {
        const uint32_t choice = random() % 8;
        if (choice == 0)
            set_rules();
        else if (choice == 1)
            frontend.on_ui([&] { vpn->stop(); });
        else if (vpn->status().state == local::vpn_news_t::connected)
            table.vpn_host = vpn->status().there.value();
        else if (vpn->status().state != local::vpn_news_t::connecting && vpn->right().is_active())
            frontend.on_ui([&] { vpn->start(); });
        sleep_ms(random() % 200);
    }
    frontend.end(session);
    ++table.windows_ended;
}

using tunnels = machines_test_t;

// LIVES=1000 is a trial for a night.
TEST_F(tunnels, leave_nothing_behind_whoever_dies) {
    const char* const wanted = getenv("LIVES");
    const int lives = wanted ? std::atoi(wanted) : 2;
    const char* const chosen = getenv("SEED");
    const uint32_t seed = chosen ? static_cast<uint32_t>(std::atoi(chosen)) : std::random_device()();
    SCOPED_TRACE("SEED=" + std::to_string(seed));
    std::minstd_rand random(seed);
    auto& table = *new (
        mmap(nullptr, sizeof(table_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) table_t;
    office_t viewer, host("", HOST_PROGRAM);
    host.machine.output("mkfifo -m 666 /tmp/orders");
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t all_servers[] = {viewer.machine.run(serve), host.machine.run(serve)};
    child_process_t programs[] = {
        viewer.machine.run([&] { use(table, first_forward, table.by_tunnel); }),
        host.machine.run([&] { use(table, first_backward, table.back); }),
        viewer.machine.run([&] { use_vpn(table); }),
    };

    std::optional<child_process_t> window;
    uint32_t ended = 0;
    const auto open_window = [&] {
        ended = table.windows_ended;
        window.reset();
        window.emplace(viewer.machine.run([&, own = random()] { live(table, own); }));
    };
    open_window();
    const auto set_rights = [&](const char* verb) { // where somebody is in, and his window there
        for (const permission_id_t right : {permission_id_t::tcp_tunnel, permission_id_t::vpn})
            host.machine.output("echo 10.0.0.1 " + std::string(verb) + " " +
                                std::to_string(static_cast<uint32_t>(right)) + " 1<>/tmp/orders");
    };
    const std::function<void()> deaths[] = {
        [&] {
            const char* const connected = "ss -Htn state established | grep '127.0.0.1:810'";
            for (int i = 0; i < 100 && viewer.machine.output(connected).empty(); ++i)
                sleep_ms(10);
            viewer.start_root_service();
        },
        open_window,
        [&] { host.start_root_service(); },
        [&] { host.machine.output("pkill -KILL -f -- '[-]-backend'"); },
        [&] {
            const std::string cable = "$(ip -br link | grep -o '^cable[0-9]*')";
            host.machine.output("ip link set " + cable + " down; sleep " + std::to_string(random() % 3) +
                                "; ip link set " + cable + " up");
        },
        [&] {
            set_rights("forbid");
            sleep_ms(random() % 1000);
            set_rights("allow");
        },
    };
    for (int life = 0; life < lives && !HasFailure(); ++life) {
        const uint32_t before[] = {table.by_tunnel, table.back, table.by_vpn};
        stopwatch_t watch;
        ASSERT_TRUE(eventually([&] {
            if (table.windows_ended != ended)
                open_window();
            if (watch.elapsed() > 5'000'000) { // the one who had heard it may have died
                set_rights("allow");
                watch.restart();
            }
            return table.by_tunnel > before[0] && table.back > before[1] && table.by_vpn > before[2];
        })) << "life "
            << life << ": " << table.by_tunnel - before[0] << " by tunnel, " << table.back - before[1]
            << " back, " << table.by_vpn - before[2] << " by VPN";
        sleep_ms(random() % 300);
        const size_t death = life == 0 ? 0 : random() % std::size(deaths);
        if (wanted)
            std::printf("%d: death %zu; %u by tunnel, %u back, %u by VPN\n",
                        life,
                        death,
                        table.by_tunnel.load(),
                        table.back.load(),
                        table.by_vpn.load());
        std::fflush(stdout);
        deaths[death]();
    }
    window.reset();
    table.is_over = true;
    for (child_process_t& program : programs)
        EXPECT_EQ(program.wait(), 0);
    // Connections by the VPN may outlive it, as on any line.
    const auto rest = [](const office_t& office) {
        return office.machine.output("ss -Hltn | grep ':[89]10[0-3]'; ip -o link show type tun; "
                                     "ss -Htn state established | grep 127.0.0.1");
    };
    EXPECT_TRUE(eventually([&] { return rest(viewer) + rest(host) == ""; })) << rest(viewer) << rest(host);
}

} // namespace
} // namespace app
