#include <gtest/gtest.h>

#include <csignal>

#include "actor/test_run.h"
#include "app/test_tunnels.h"
#include "net/test_network.h"

namespace app {
namespace {

using local::vpn_command_t;
using local::vpn_news_t;
using peer::vpn_control_t;
using vorlix::comes_true;
using vorlix::mixed_bytes;

void command(test_process_t& frontend, vpn_command_t::kind_t kind, ipv4_t first = {}, ipv4_t second = {}) {
    vpn_command_t record;
    record.kind = kind;
    record.first = first.value();
    record.second = second.value();
    record.netmask = ipv4_t(255, 255, 255, 252).value();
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

// The two computers have a cable between them, 10.0.0.1 and 10.0.0.2.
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
            EXPECT_EQ(
                std::system("ip link set lo up && ip link set far up && ip address add 10.0.0.2/24 dev far"),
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
                    allow(*backend, false, local::permissions_t::reason_t::changed);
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
                                  " && ip address add 10.0.0.1/24 dev near && ip link set near up";
        EXPECT_EQ(std::system(cable.c_str()), 0);
        has_cable = true;
        while (host_port == 0)
            std::this_thread::yield();

        fiber::run_in_fiber([&] {
            const tunnel_viewer_t computer(vorlix::endpoint_t(ipv4_t(10, 0, 0, 2), host_port));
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

            command(frontend, vpn_command_t::start_fixed, ipv4_t(8, 8, 8, 9), ipv4_t(8, 8, 8, 10));
            EXPECT_EQ(wait_for_vpn(frontend), "offline");
            EXPECT_EQ(wait_for_vpn(frontend), "connecting failed 6 there");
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
            while (const auto data = host.receive<peer::vpn_data_t>(200))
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
            host.tell(*word(vpn_control_t::stop));
            EXPECT_EQ(wait_for_vpn(*host.frontend), "offline");
            EXPECT_FALSE(has_interface());
        });
    });
}

} // namespace
} // namespace app
