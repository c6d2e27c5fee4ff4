#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "link/connection.h"
#include "link/node.h"
#include "relay/test_computer.h"

// For tests only.
namespace vorlix {

// A computer that takes calls at some free port. Several may live in one process.
struct test_node_t {
    explicit test_node_t(const std::string& settings = {})
        : computer(folder,
                   "kl.vorlix.listen_port=" + std::to_string(test_listener_t().port) + "\n" + settings),
          node(computer.store, identity_setup(computer.store, computer.disk)) {
        node.start();
        EXPECT_TRUE(comes_true([this] {
            return node.listen_port() != 0 || computer.setting("kl.vorlix.listen_socket") == "0";
        }));
    }

    endpoint_t address() const { return {loopback, node.listen_port()}; }

    const scratch_dir_t folder;
    test_computer_t computer;
    vorlix_node node;
};

inline bool comes_online(const vorlix_node& node) {
    return comes_true([&] { return node.client()->state() == packet_client_t::state_t::connected; });
}

inline endpoint_t id_of(const vorlix_node& node) { // that is online
    return {endpoint_kind_t::id, node.client()->id()};
}

using connection_ptr_t = ref_ptr<connection_t>;

// How it came to stand: success, or why it doesn't.
inline result_t wait_for_connection(const connection_t& connection) {
    const auto got =
        fiber::fiber_wait_for<connect_msg_t, framed_stream_t::close_msg_t>(connection, enough_time);
    if (const auto* const end = got.as<framed_stream_t::close_msg_t>())
        return end->result;
    return got.message ? result_success : result_timeout;
}

inline connection_ptr_t call(vorlix_node& node, const endpoint_t& who,
                             bool only_through_relay = false) { // wait_for_connection() follows
    const auto connection = make_ref<connection_t>(node);
    connection->set_receiving(true);
    connection->connect(who, only_through_relay);
    return connection;
}

// The next call that comes in, when the calling fiber takes them.
inline connection_ptr_t accept(vorlix_node& node) {
    const auto connection = make_ref<connection_t>(node);
    const auto got = fiber::fiber_wait_for<vorlix_node::call_msg_t>(node, enough_time);
    EXPECT_TRUE(got.message);
    if (const auto* const incoming = got.as<vorlix_node::call_msg_t>()) {
        connection->set_receiving(true);
        connection->accept(incoming->call);
        const result_t result = wait_for_connection(*connection);
        EXPECT_EQ(result, result_success) << result.to_string().c_str();
    }
    return connection;
}

// Both ends of a session between two computers, of which the second one's calls come to the calling fiber.
struct session_t {
    session_t(vorlix_node& from, vorlix_node& to, const endpoint_t& who) : caller(call(from, who)) {
        called = accept(to);
        const result_t result = wait_for_connection(*caller);
        EXPECT_EQ(result, result_success) << result.to_string().c_str();
    }

    connection_ptr_t caller, called;
};

// The next packet, or how the connection has ended instead.
inline std::string receive_text(const connection_t& connection) {
    const auto got = fiber::fiber_wait_for<framed_stream_t::data_msg_t, framed_stream_t::close_msg_t>(
        connection, enough_time);
    if (const auto* const data = got.as<framed_stream_t::data_msg_t>())
        return {data->packet.bytes().begin(), data->packet.bytes().end()};
    const auto* const end = got.as<framed_stream_t::close_msg_t>();
    return end ? "ended: " + std::string(end->result.to_string().view()) : "nothing";
}

inline void send_text(connection_t& connection, const std::string& text) {
    connection.write_packet({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

} // namespace vorlix
