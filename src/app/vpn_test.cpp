#include <gtest/gtest.h>

#include <csignal>

#include "actor/test_run.h"
#include "app/test_tunnels.h"
#include "base/system/clocks.h"
#include "net/test_network.h"

namespace app {
namespace {

using local::vpn_command_t;
using local::vpn_news_t;
using peer::vpn_control_t;
using vorlix::comes_true;
using vorlix::mixed_bytes;

void command(test_process_t& frontend, vpn_command_t::kind_t kind, ipv4_t first = {}, ipv4_t second = {},
             ipv4_t netmask = {255, 255, 255, 252}) {
    vpn_command_t record;
    record.kind = kind;
    record.first = first.value();
    record.second = second.value();
    record.netmask = netmask.value();
    frontend.send(record);
}

// "connecting 172.18.0.2-172.18.0.1 connected", up to a state that lasts.
std::string wait_for_vpn(test_process_t& frontend) {
    std::string heard;
    while (const auto news = frontend.receive<vpn_news_t>()) {
        if (news->kind == vpn_news_t::addresses)
            heard += std::string(ipv4_t(news->here).to_string().view()) + "-" +
                     std::string(ipv4_t(news->there).to_string().view()) + " ";
        if (news->kind != vpn_news_t::state_changed)
            continue;
        constexpr const char* names[] = {"offline", "connecting ", "connected", "failed "};
        heard += names[news->state];
        if (news->state == vpn_news_t::failed)
            heard += std::to_string(news->error) + (news->is_error_here ? " here" : " there");
        if (news->state != vpn_news_t::connecting)
            return heard;
    }
    return heard + "nothing";
}

bool has_interface() {
    return std::system("ip -o link show type tun | grep -q .") == 0;
}

// The two computers have a cable between them, 10.0.0.1 and 10.0.0.2, and the host is called by another
// address.
TEST(vpn, carries_all_from_one_computer_to_the_other) {
    vorlix::run_in_network("127.0.0.1", "", [] {
        std::atomic<int> host_thread = 0;
        std::atomic<bool> has_cable = false, may_use = true, is_over = false, is_host_clean = false;
        std::atomic<uint16_t> host_port = 0, server_port = 0;
        const std::vector<uint8_t> answer = mixed_bytes(20 << 20);
        std::thread host([&] {
            EXPECT_EQ(unshare(CLONE_NEWNET), 0);
            host_thread = base::gettid();
            while (!has_cable)
                std::this_thread::yield();
            EXPECT_EQ(std::system(
                          "ip link set lo up && ip link set far up && ip address add 10.0.0.2/24 dev far && "
                          "ip address add 10.3.0.1/32 dev lo"),
                      0);
            const server_t server([&](plain_socket_t& socket) { socket.write(answer); }, {});
            server_port = server.port;
            fiber::run_in_fiber([&] {
                tunnel_host_t computer;
                host_port = computer.service.address().first_port();
                const test_process_ptr_t backend = computer.service.next_process();
                admit(*backend);
                while (!is_over) {
                    while (may_use && !is_over && fiber::fiber_sleep(5))
                        ;
                    // What the backend itself tells the viewer may come much later.
                    tell_service(*backend, false, local::permissions_t::reason_t::changed);
                    while (!may_use && !is_over && fiber::fiber_sleep(5))
                        ;
                    allow(*backend, true, local::permissions_t::reason_t::changed);
                }
            });
            is_host_clean = !has_interface();
        });
        while (host_thread == 0)
            std::this_thread::yield();
        const std::string cable = "ip link add near type veth peer name far netns " +
                                  std::to_string(host_thread) +
                                  " && ip address add 10.0.0.1/24 dev near && ip link set near up && "
                                  "ip route add default via 10.0.0.2";
        EXPECT_EQ(std::system(cable.c_str()), 0);
        has_cable = true;
        while (host_port == 0)
            std::this_thread::yield();

        fiber::run_in_fiber([&] {
            const tunnel_viewer_t computer(vorlix::endpoint_t(ipv4_t(10, 3, 0, 1), host_port));
            test_process_t& frontend = *computer.frontend;
            EXPECT_TRUE(frontend.receive<local::session_start_t>());
            command(frontend, vpn_command_t::start_automatic, ipv4_t(10, 0, 0, 0)); // which is taken
            EXPECT_EQ(wait_for_vpn(frontend), "connecting 10.0.1.2-10.0.1.1 connected");
            const auto download = [&](ipv4_t from) {
                bool is_whole = false;
                run_program([&] {
                    const plain_socket_t socket;
                    is_whole = socket.connect(server_port, from) && socket.read_all() == answer;
                });
                return is_whole;
            };
            EXPECT_TRUE(download(ipv4_t(10, 0, 1, 1)));

            may_use = false;
            EXPECT_EQ(wait_for_vpn(frontend), "offline");
            EXPECT_FALSE(has_interface());
            may_use = true; // and it comes back by itself
            EXPECT_EQ(wait_for_vpn(frontend), "connecting 10.0.1.2-10.0.1.1 connected");

            command(frontend, vpn_command_t::start_fixed, ipv4_t(172, 18, 0, 5), ipv4_t(172, 18, 0, 6));
            EXPECT_EQ(wait_for_vpn(frontend), "offline");
            EXPECT_EQ(wait_for_vpn(frontend), "connecting 172.18.0.5-172.18.0.6 connected");
            EXPECT_TRUE(download(ipv4_t(172, 18, 0, 6)));

            // It doesn't take over its own session.
            command(frontend, vpn_command_t::start_automatic, ipv4_t(10, 3, 0, 0));
            EXPECT_EQ(wait_for_vpn(frontend), "offline");
            EXPECT_EQ(wait_for_vpn(frontend), "connecting 10.3.0.6-10.3.0.5 connected");

            command(frontend, vpn_command_t::start_fixed, ipv4_t(8, 8, 8, 9), ipv4_t(8, 8, 8, 10));
            EXPECT_EQ(wait_for_vpn(frontend), "offline");
            EXPECT_EQ(wait_for_vpn(frontend), "connecting failed 6 there");
            command(frontend, vpn_command_t::start_automatic, {10, 3, 0, 0}, {}, {255, 0, 255, 0});
            EXPECT_EQ(wait_for_vpn(frontend), "failed 6 here") << "it isn't the address that is missing";
            EXPECT_FALSE(has_interface());
        });
        EXPECT_FALSE(has_interface());
        is_over = true;
        host.join();
        EXPECT_TRUE(is_host_clean);
    });
}

TEST(vpn, isnt_begun_with_a_computer_that_cant) {
    fiber::run_in_fiber([] {
        test_service_t viewer, host; // without the feature
        EXPECT_EQ(viewer.call(host.address(), 200)->result(), "tramix_vpn_not_supported");
        EXPECT_EQ(host.next_process(50), nullptr) << "nobody was asked";
    });
}

// --- Peers that are not like this one

ref_ptr<vpn_control_t> word(vpn_control_t::kind_t kind, ipv4_t first = {}, ipv4_t second = {}) {
    const auto control = make_ref<vpn_control_t>();
    control->kind = kind;
    control->first = first.value();
    control->second = second.value();
    return control;
}

// What they say on the way to a VPN, as the one who is called.
struct played_vpn_host_t : played_host_t {
    std::string receive_word(uint32_t ms = enough_time) {
        const auto control = receive<vpn_control_t>(ms);
        if (!control)
            return "nothing";
        constexpr const char* names[] = {
            "start", "propose", "counter", "accept", "agreed", "error", "addresses", "stop", "credit"};
        std::string text = names[control->kind];
        if (control->first)
            text += " " + std::string(ipv4_t(control->first).to_string().view());
        return text;
    }
    void agree() {
        EXPECT_EQ(receive_word(), "start");
        tell(*word(vpn_control_t::propose, {10, 0, 0, 1}));
        EXPECT_EQ(receive_word(), "accept");
        tell(*word(vpn_control_t::agreed));
        EXPECT_EQ(receive_word(), "accept");
    }
};

TEST(vpn, serves_a_host_that_grants_five_packets) {
    vorlix::run_in_network("127.0.0.1", "", [] {
        fiber::run_in_fiber([] {
            played_vpn_host_t host;
            command(*host.frontend, vpn_command_t::start_automatic, ipv4_t(10, 0, 0, 0));
            host.agree();
            host.tell(*word(vpn_control_t::addresses, {10, 0, 0, 2}, {10, 0, 0, 1}));
            EXPECT_EQ(wait_for_vpn(*host.frontend), "connecting 10.0.0.2-10.0.0.1 connected");

            peer::vpn_data_t ipv6; // which some systems send by themselves
            ipv6.packet = blob_t(std::vector<uint8_t>(40, 0x60));
            host.tell(ipv6);
            EXPECT_EQ(host.receive_word(), "credit");

            // Somebody writes to the other computer, which says everything back.
            const fd_handle_t program(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
            sockaddr_in there{};
            there.sin_family = AF_INET;
            there.sin_port = htons(7);
            there.sin_addr.s_addr = htonl(ipv4_t(10, 0, 0, 1).value());
            EXPECT_EQ(::connect(program.fd(), reinterpret_cast<sockaddr*>(&there), sizeof(there)), 0);
            constexpr uint8_t letters = 20;
            for (uint8_t letter = 0; letter < letters; ++letter)
                EXPECT_EQ(::send(program.fd(), &letter, 1, 0), 1);
            std::vector<blob_t> packets;
            while (const auto data = host.receive<peer::vpn_data_t>(packets.size() < 5 ? enough_time : 200))
                packets.push_back(data->packet);
            EXPECT_EQ(packets.size(), 5u);
            for (size_t i = 0; i < letters; ++i) {
                ASSERT_LT(i, packets.size());
                std::vector<uint8_t> packet(packets[i].data(), packets[i].data() + packets[i].size());
                std::swap_ranges(&packet[12], &packet[16], &packet[16]); // from there to here
                std::swap_ranges(&packet[20], &packet[22], &packet[22]);
                peer::vpn_data_t answer;
                answer.number = static_cast<uint32_t>(i);
                answer.packet = blob_t(packet);
                host.tell(answer);
                EXPECT_EQ(host.receive_word(), "credit");
                host.tell(*word(vpn_control_t::credit));
                while (packets.size() < letters && packets.size() <= i + 1) {
                    const auto data = host.receive<peer::vpn_data_t>();
                    ASSERT_TRUE(data);
                    packets.push_back(data->packet);
                }
                uint8_t got = 0;
                EXPECT_TRUE(comes_true([&] { return ::recv(program.fd(), &got, 1, 0) == 1; }));
                EXPECT_EQ(got, i);
            }

            // The last ones are told, too, though nothing follows them.
            constexpr uint64_t bytes = letters * 29; // each with the headers of IP and UDP
            uint64_t sent = 0, received = 0;
            while (sent < bytes || received < bytes) {
                const auto news = host.frontend->receive<vpn_news_t>();
                ASSERT_TRUE(news);
                sent += news->sent;
                received += news->received;
            }
            EXPECT_EQ(sent, bytes);
            EXPECT_EQ(received, bytes);

            host.tell(*word(vpn_control_t::stop));
            EXPECT_EQ(wait_for_vpn(*host.frontend), "offline");
            EXPECT_FALSE(has_interface());
        });
    });
}

// "5 10.0.0.1" to this port
blob_t datagram(ipv4_t from, ipv4_t to, uint16_t port, uint8_t byte) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    const auto write = [&](uint16_t sum) {
        writer.write_u32(0x4500001D);
        writer.write_u32(0);
        writer.write_u16(0x4011); // UDP
        writer.write_u16(sum);
        writer.write_u32(from.value());
        writer.write_u32(to.value());
    };
    uint32_t sum = 0x4500 + 0x1D + 0x4011;
    for (const ipv4_t address : {from, to})
        sum += (address.value() >> 16) + (address.value() & 0xFFFF);
    write(static_cast<uint16_t>(~(sum % 0xFFFF)));
    writer.write_u32(uint32_t{7} << 16 | port);
    writer.write_u32(9 << 16); // without a sum of its own
    writer.write_u8(byte);
    return blob_t(bytes.unread());
}

// Sends what is not between the two addresses, and at last what is. A program that takes all gets only that.
void send_where_no_way_leads(played_end_t& end, ipv4_t own, ipv4_t other) {
    const fd_handle_t program(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    sockaddr_in here{};
    here.sin_family = AF_INET;
    socklen_t size = sizeof(here);
    EXPECT_EQ(::bind(program.fd(), reinterpret_cast<const sockaddr*>(&here), size), 0);
    getsockname(program.fd(), reinterpret_cast<sockaddr*>(&here), &size);
    const uint16_t port = ntohs(here.sin_port);

    constexpr ipv4_t lan(10, 0, 0, 9), neighbour(10, 0, 0, 8);
    uint8_t number = 0;
    for (const auto& [from, to] : {std::pair(own, lan),       // another network of that computer
                                   {own, vorlix::loopback},   // and what it keeps to itself
                                   {neighbour, other},        // in somebody else's name
                                   {vorlix::loopback, other}, // even in its own
                                   {other, other},
                                   {own, other}}) {
        peer::vpn_data_t data;
        data.packet = datagram(from, to, port, ++number);
        end.tell(data);
    }
    uint8_t got = 0;
    EXPECT_TRUE(comes_true([&] { return ::recv(program.fd(), &got, 1, 0) == 1; }));
    EXPECT_EQ(got, number);
}

// 10.0.0.9 is this computer's address in its own network, and the name server lies elsewhere.
constexpr char network[] = "&& ip link add lan type veth peer name far && ip address add 10.0.0.9/24 dev lan"
                           "&& ip link set far up && ip link set lan up && ip route add default via 10.0.0.1";
constexpr char name_server[] = "10.7.0.1";

TEST(vpn, lets_a_hostile_host_take_nothing) {
    vorlix::run_in_network(name_server, network, [] {
        fiber::run_in_fiber([] {
            played_vpn_host_t host;
            const auto say_all = [&] {
                peer::vpn_data_t data;
                for (const size_t size : {0, 1, 19, 60000}) {
                    data.packet = blob_t(mixed_bytes(size));
                    host.tell(data);
                }
                for (const auto kind : {vpn_control_t::accept, vpn_control_t::counter, vpn_control_t::start})
                    host.tell(*word(kind, {8, 8, 8, 9}, {8, 8, 8, 10}));
            };
            say_all(); // nobody has asked
            host.tell(*word(vpn_control_t::propose, {10, 0, 1, 1}));
            host.tell(*word(vpn_control_t::agreed));
            host.tell(*word(vpn_control_t::addresses, {10, 0, 1, 2}, {10, 0, 1, 1}));
            EXPECT_EQ(host.receive_word(100), "nothing");
            EXPECT_FALSE(has_interface());

            const auto next = [&] { // but for the credits of what it has said
                std::string text = host.receive_word();
                while (text == "credit")
                    text = host.receive_word();
                return text;
            };
            constexpr ipv4_t free(10, 0, 1, 1), none;
            const struct {
                ipv4_t proposed, given;
                const char *answer, *end;
            } cases[] = {
                {{8, 8, 8, 9}, none, "error", "connecting failed 1 here"},
                {{10, 0, 0, 1}, {10, 0, 0, 1}, "counter 10.0.1.1", "connecting failed 6 here"},
                {{10, 7, 0, 1}, {10, 7, 0, 1}, "counter 10.7.0.5", "connecting failed 6 here"},
                {free, {8, 8, 8, 9}, "accept", "connecting failed 6 here"},
                {free, {10, 0, 2, 1}, "accept", "connecting failed 6 here"},
                {none, {10, 0, 1, 1}, nullptr, "connecting failed 6 here"},
            };
            for (const auto& [proposed, given, answer, end] : cases) {
                SCOPED_TRACE(proposed.to_string().view());
                command(*host.frontend, vpn_command_t::start_automatic, ipv4_t(10, 0, 0, 0));
                EXPECT_EQ(next(), "start");
                say_all();
                if (answer) {
                    host.tell(*word(vpn_control_t::propose, proposed));
                    EXPECT_EQ(next(), answer);
                }
                if (!given.is_zero()) {
                    host.tell(*word(vpn_control_t::addresses, ipv4_t(given.value() + 1), given));
                    EXPECT_EQ(next(), "error");
                }
                EXPECT_EQ(wait_for_vpn(*host.frontend), end);
                EXPECT_FALSE(has_interface());
            }

            command(*host.frontend, vpn_command_t::start_automatic, ipv4_t(10, 0, 0, 0));
            EXPECT_EQ(next(), "start");
            host.tell(*word(vpn_control_t::propose, free));
            EXPECT_EQ(next(), "accept");
            host.tell(*word(vpn_control_t::addresses, {10, 0, 1, 2}, free));
            EXPECT_EQ(wait_for_vpn(*host.frontend), "connecting 10.0.1.2-10.0.1.1 connected");
            send_where_no_way_leads(host, free, {10, 0, 1, 2});
        });
    });
}

TEST(vpn, lets_a_hostile_viewer_take_nothing) {
    vorlix::run_in_network(name_server, network, [] {
        fiber::run_in_fiber([] {
            tunnel_host_t host;
            played_viewer_t viewer(host.service.address());
            constexpr ipv4_t usual(255, 255, 255, 252), own(10, 9, 0, 1), other(10, 9, 0, 2);
            const auto call = [&](bool is_automatic, ipv4_t first, ipv4_t second, ipv4_t netmask) {
                peer::vpn_address_t addresses;
                addresses.config = {.is_automatic = is_automatic,
                                    .start = first.value(),
                                    .viewer = first.value(),
                                    .host = second.value(),
                                    .netmask = netmask.value()};
                viewer.tell(addresses);
                viewer.tell(*word(vpn_control_t::start));
            };
            const auto next = [&] {
                for (;;) {
                    const auto control = viewer.receive<vpn_control_t>();
                    if (!control)
                        throw std::runtime_error("no answer");
                    if (control->kind != vpn_control_t::credit)
                        return control;
                }
            };
            viewer.tell(peer::request_t());
            const test_process_ptr_t backend = host.service.next_process();
            call(true, {10, 0, 0, 0}, {}, usual); // before he is in
            admit(*backend, false);
            ASSERT_TRUE(viewer.receive<peer::version_t>());
            call(true, {10, 0, 0, 0}, {}, usual); // without the right
            EXPECT_EQ(next()->code, vpn_news_t::not_allowed);

            allow(*backend, true, local::permissions_t::reason_t::changed);
            fiber::fiber_sleep(100);
            for (const auto& [first, second, netmask] :
                 {std::tuple(ipv4_t(8, 8, 8, 9), ipv4_t(8, 8, 8, 10), usual),
                  {{10, 0, 0, 1}, {10, 0, 0, 2}, usual}, // in the network that it has
                  {{10, 7, 0, 1}, {10, 7, 0, 2}, usual}, // its name server's
                  {{127, 0, 0, 1}, {127, 0, 0, 2}, usual},
                  {own, other, ipv4_t(255, 0, 0, 0)}, // with much else
                  {own, other, ipv4_t(0, 255, 255, 252)},
                  {own, other, ipv4_t(0, 0, 0, 0)},
                  {own, own, usual},
                  {own, {10, 9, 0, 3}, usual}}) { // all of them
                call(false, first, second, netmask);
                EXPECT_EQ(next()->kind, vpn_control_t::agreed);
                viewer.tell(*word(vpn_control_t::accept));
                EXPECT_EQ(next()->code, vpn_news_t::address_refused);
                EXPECT_FALSE(has_interface());
            }

            call(true, {10, 0, 0, 0}, {}, usual); // and he wants others for ever
            uint32_t proposals = 0;
            for (auto answer = next(); answer->kind != vpn_control_t::error; answer = next(), ++proposals)
                viewer.tell(*word(vpn_control_t::counter, ipv4_t(answer->first + 4)));
            EXPECT_LE(proposals, 100u);

            // Each interface that goes holds up all sessions of this computer.
            const stopwatch_t watch;
            for (int i = 0; i < 30; ++i) {
                call(false, own, other, usual);
                viewer.tell(*word(vpn_control_t::accept));
                viewer.tell(*word(vpn_control_t::stop));
            }
            call(true, {10, 9, 0, 0}, {}, usual);
            int interfaces = 0;
            for (auto answer = next(); answer->kind != vpn_control_t::propose; answer = next())
                interfaces += answer->kind == vpn_control_t::addresses;
            EXPECT_LE(interfaces, 1 + watch.elapsed() / 250'000);
            viewer.tell(*word(vpn_control_t::accept));
            EXPECT_EQ(next()->kind, vpn_control_t::agreed);
            viewer.tell(*word(vpn_control_t::accept));
            EXPECT_EQ(next()->kind, vpn_control_t::addresses);
            EXPECT_TRUE(has_interface());

            // Whatever comes through it, it goes on.
            std::minstd_rand random(1);
            peer::vpn_data_t data;
            std::vector<uint8_t> bytes = mixed_bytes(60000);
            for (int i = 0; i < 1000; ++i) {
                bytes[random() % 40] = static_cast<uint8_t>(random());
                bytes[0] = random() % 4 ? 0x45 : 0x60;
                data.packet = blob_t(std::span(bytes).first(random() % (i % 10 ? 2000 : bytes.size())));
                viewer.tell(data);
                viewer.tell(*word(vpn_control_t::kind_t(random() % 2 ? 8 : 9 + random() % 200)));
            }
            send_where_no_way_leads(viewer, {10, 9, 0, 2}, {10, 9, 0, 1});
            viewer.line = nullptr; // he goes without a word
            EXPECT_TRUE(comes_true([] { return !has_interface(); }));
        });
    });
}

// As for a script that calls several computers at once: all agree before the first has an interface.
TEST(vpn, has_other_addresses_for_each_session) {
    vorlix::run_in_network(name_server, network, [] {
        fiber::run_in_fiber([] {
            tunnel_host_t host;
            played_viewer_t one(host.service.address()), other(host.service.address());
            std::vector<test_process_ptr_t> backends;
            std::vector<string_t> proposed;
            for (played_viewer_t* const viewer : {&one, &other}) {
                viewer->tell(peer::request_t());
                backends.push_back(host.service.next_process());
                ASSERT_TRUE(backends.back());
                admit(*backends.back());
                ASSERT_TRUE(viewer->receive<peer::version_t>());
                peer::vpn_address_t addresses;
                addresses.config.start = ipv4_t(10, 9, 0, 0).value();
                addresses.config.netmask = ipv4_t(255, 255, 255, 252).value();
                viewer->tell(addresses);
                viewer->tell(*word(vpn_control_t::start));
                const auto proposal = viewer->receive<vpn_control_t>();
                ASSERT_TRUE(proposal);
                proposed.push_back(ipv4_t(proposal->first).to_string());
            }
            EXPECT_EQ(proposed, (std::vector<string_t>{"10.9.0.1", "10.9.0.5"}));
        });
    });
}

} // namespace
} // namespace app
