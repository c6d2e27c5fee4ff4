#include <gtest/gtest.h>

#include "config/config_text.h"
#include "link/test_node.h"
#include "net/test_identity.h"
#include "net/test_network.h"
#include "net/tls_stream.h"
#include "relay/test_relay.h"

namespace vorlix {
namespace {

// A computer that has made its certificate by a clock of its own.
struct computer_t {
    computer_t(const std::string& settings, long begin_s, long end_s)
        : computer(folder,
                   settings + "kl.vorlix.listen_port=" + std::to_string(test_listener_t().port) + "\n"),
          node(computer.store, make_identity(begin_s, end_s)) {
        node.start();
    }
    static ref_ptr<identity_t> make_identity(long begin_s, long end_s) {
        const test_identity_t made(nullptr, end_s, begin_s);
        auto identity = make_ref<identity_t>();
        identity->private_key = made.key;
        identity->certificate = made.certificate;
        return identity;
    }

    const scratch_dir_t folder;
    test_computer_t computer;
    vorlix_node node;
};

constexpr long day = 86400;

// One has been installed just now by its clock, which is ahead, and the other long ago.
TEST(clocks, may_differ_by_more_than_a_day) {
    run_in_network(
        "127.0.0.1",
        "&& ip link add near type veth peer name far && ip address add 10.0.0.1/24 dev near && "
        "ip link set near up && ip link set far up",
        [] {
            const scratch_dir_t folder;
            relay_process_t relay(folder / "relay", {"127.0.0.1:6568"});
            run_in_fiber([&] {
                computer_t ahead(relay.settings(), day, 10 * day), behind(relay.settings(), -10 * day, -day);
                ASSERT_TRUE(comes_online(ahead.node) && comes_online(behind.node));
                ASSERT_TRUE(
                    comes_true([&] { return ahead.node.listen_port() && behind.node.listen_port(); }));
                ahead.node.take_calls();
                const session_t direct(behind.node, ahead.node, {loopback, ahead.node.listen_port()});
                EXPECT_EQ(direct.caller->remote().way, remote_t::way_t::direct);
                const session_t relayed(behind.node, ahead.node, id_of(ahead.node));
                EXPECT_TRUE(
                    comes_true([&] { return relayed.called->remote().way == remote_t::way_t::direct; }));
            });
        });
}

// The relay's certificate begins tomorrow, by this computer's clock.
TEST(clocks, are_named_where_they_keep_a_computer_from_its_relay) {
    run_in_fiber([] {
        const test_identity_t relay(nullptr, 10 * day, day);
        const test_listener_t listener;
        listener.socket->unbind_loop();
        const auto server = fiber::fiber_spawn([&] {
            listener.socket->bind_current_loop();
            while (stream_wait_for<accept_msg_t>(*listener.socket, UINT32_MAX).is_success()) {
                const auto socket = make_ref<tcp_socket_t>();
                if (!socket->accept(*listener.socket).is_success())
                    continue;
                const auto stream = make_ref<tls_stream_t>(*relay.credentials());
                stream->set_base(socket);
                if (stream->start(false, enough_time) == result_quit)
                    return;
            }
        });
        const string_t port = string_format("%u", listener.port);
        config_table_t settings;
        settings["kl.vorlix.boot_addrs"] = "127.0.0.1:" + port;
        settings["kl.vorlix.conn_methods"] = "direct:" + port;
        settings["kl.vorlix.ca_certs"] = relay.certificate->pem_text();
        test_node_t alice(config_format_text(settings).c_str());
        EXPECT_EQ(wait_for_connection(*call(alice.node, endpoint_t("123456789"))), result_wrong_clock);
        server->quit();
    });
}

} // namespace
} // namespace vorlix
