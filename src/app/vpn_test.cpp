#include <gtest/gtest.h>

#include <csignal>

#include "actor/test_run.h"
#include "app/test_tunnels.h"
#include "net/test_network.h"

namespace app {
namespace {

using local::vpn_command_t;
using local::vpn_news_t;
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

} // namespace
} // namespace app
