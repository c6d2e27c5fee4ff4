#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "actor/fiber.h"
#include "config/setting.h"
#include "link/connection.h"
#include "relay/identity.h"
#include "relay/vorlix_client.h"

namespace vorlix {

class lines_t;
class listener_t;

// This computer in the network: its line to the relay, those to other computers, and the port at which they
// call it. There is one for the whole service, and all that use it run on its thread.
//
//   vorlix_node node(store, identity);
//   node.start();
//   node.take_calls();
//   while (const auto message = fiber_receive()) {
//       if (const auto* const call = msg_cast<vorlix_node::call_msg_t>(*message, node))
//           fiber_spawn([&, number = call->call] {
//               const auto connection = make_ref<connection_t>(node);
//               connection->accept(number);
//               ...
//
// All connections end before it.
class vorlix_node : public fiber::sender_t {
public:
    // Another computer wants a session: connection_t::accept(), or refuse(). Of the caller only his ID is
    // known by now, or the address of a direct line.
    FIBER_NOTICE(call_msg_t, (uint32_t, call), (remote_t, caller));
    FIBER_NOTICE(port_msg_t, (uint16_t, port)); // as listen_port() gives it

    vorlix_node(config_store_t& store, ref_ptr<identity_t> identity);
    ~vorlix_node(); // waits until all lines have ended, and first, for a second, until all has left

    void start();   // the line to the relay, and the listener where the settings allow it
    void suspend(); // until the next start: all sessions end, and the listener refuses everybody

    // The calling fiber gets all calls from now on, and nobody else. Without it they are refused, and so is
    // one that isn't accepted within a minute.
    void take_calls();
    void refuse(uint32_t call); // which costs next to nothing, unlike a connection that ends at once

    // At which this computer can be called, or 0. The fiber gets it at once and after each change.
    uint16_t listen_port() const;
    void add_port_observer(ref_ptr<fiber::fiber_t> fiber);
    void remove_port_observer(const fiber::fiber_t& fiber);

    const ref_ptr<vorlix_client>& client() const; // to the relay; each start makes another one

    lines_t& lines() { return *lines_; } // for this layer

private:
    void run(); // on a fiber of its own
    void listen();
    void on_port(uint16_t port);
    bool on_call(uint32_t call);

    const ref_ptr<identity_t> identity_;
    const std::unique_ptr<lines_t> lines_;
    std::unique_ptr<listener_t> listener_;
    ref_ptr<fiber::fiber_t> call_taker_;
    std::vector<ref_ptr<fiber::fiber_t>> port_observers_;
    const ref_ptr<fiber::fiber_t> fiber_;
    setting_t<uint16_t> listen_port_;
    setting_t<uint16_t> listen_socket_;
};

} // namespace vorlix
