#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "base/threads/msg_loop.h"
#include "config/setting.h"
#include "config/store.h"
#include "link/connection.h"
#include "link/direct_route.h"
#include "link/race.h"
#include "link/relay_route.h"
#include "relay/identity.h"
#include "relay/receivers.h"
#include "relay/vorlix_client.h"

namespace vorlix {

// All lines of this computer, and the calls that come in on them. Whoever asks for a line gets the one that
// there is, or a new one: sessions with the same computer share it. A line that nobody uses ends half a
// minute later.
//
// Who comes in has a place until his session begins: there are 400, and 50 for each address. When they are
// taken, the address with the most gives up its oldest one, so no flood keeps others out.
class lines_t {
public:
    // Of a session that another computer wants. One of the two routes is set.
    struct call_t {
        ref_ptr<direct_route_t> direct = {};
        uint32_t request = 0;
        uint16_t tag = 0; // the caller's number, with a direct route
        ref_ptr<relay_route_t> relay = {};
        ref_ptr<punch_offer_t> offer = {};

        void refuse(result_t result) const;
    };
    // To a computer that is known by its certificate. The race has to get addresses.
    struct peer_line_t {
        ref_ptr<direct_route_t> route = {};
        ref_ptr<race_t> race = {};
    };

    lines_t(config_store_t& store, callable_t<bool(uint32_t)> on_call);
    ~lines_t() { close(); }
    lines_t(const lines_t&) = delete;
    lines_t& operator=(const lines_t&) = delete;

    void open(ref_ptr<identity_t> identity); // with the line to the relay
    void close();                            // every line. Waits
    void say_goodbye(deadline_t deadline);   // waits until all has left that was written
    bool is_open() const { return own_relay_ != nullptr; }

    const ref_ptr<vorlix_client>& client() const { return client_; }
    receivers_t receivers;
    std::vector<ref_ptr<fiber::fiber_t>> sessions; // their fibers, which end with the lines
    uint32_t leaving = 0; // connections that have something to send, but no owner any more

    ref_ptr<direct_route_t> to_address(const endpoint_t& address);
    peer_line_t to_peer(const blob_t& fingerprint);
    ref_ptr<relay_route_t> to_relay(const endpoint_t& relay);

    // A connection that has come in, on a fiber of its own: at the listener, or at a punched port.
    void accept(ref_ptr<tcp_socket_t> socket, bool is_punched);

    // Fails when nobody takes calls, or too many wait: the result is for the caller.
    result_t add_call(direct_route_t& route, uint32_t request, uint16_t tag);
    result_t add_call(relay_route_t& route, const ref_ptr<punch_offer_t>& offer);
    remote_t caller(uint32_t number) const; // of a call that waits
    std::optional<call_t> take_call(uint32_t number);

    // Where other computers may reach this one. The outside address is that of the line to the relay.
    array_t<address_entry_t> own_addresses(const address_entry_t& outside) const;
    void set_listen_port(uint16_t port) { listen_port_ = port; }
    uint16_t listen_port() const { return listen_port_; }
    bool may_listen() const { return listen_socket_.get() != 0; }
    bool may_go_directly() const { return direct_.get() && !relay_only_.get(); }
    bool has_heartbeat() const { return keepalive_.get(); } // of sessions that this computer begins

private:
    using clock_t = std::chrono::steady_clock;

    template <class Route>
    struct entry_t {
        ref_ptr<Route> route;
        endpoint_t address = {};
        ref_ptr<race_t> race = {};
        ip_address_t from = {}; // of one that has come in
        clock_t::time_point last_use = clock_t::now();
    };
    struct waiting_call_t {
        call_t call;
        clock_t::time_point since = clock_t::now();
    };
    // Who comes in, until his line stands.
    struct greeting_t {
        ref_ptr<fiber::fiber_t> fiber;
        ip_address_t from;
        clock_t::time_point since = clock_t::now();
    };

    ref_ptr<direct_route_t> add_route(entry_t<direct_route_t> entry);
    result_t add_call(call_t call);
    bool wait_for_place(const ip_address_t& address);
    bool take_place(const ip_address_t& address);
    void drop_stranger(const void* who); // a greeting's fiber, or a line
    ref_ptr<race_t> find_race(const ip_address_t& address, uint16_t port) const;
    void keep_tidy();
    bool tidy(); // false when there is nothing left to do
    void return_memory();
    template <class Route>
    void drop_unused(std::vector<entry_t<Route>>& entries);

    log_source_t log_{"lines"};
    config_store_t& store_;
    ref_ptr<identity_t> identity_;
    const callable_t<bool(uint32_t)> on_call_;
    setting_t<bool> direct_;
    setting_t<bool> relay_only_;
    setting_t<bool> keepalive_;
    setting_t<uint16_t> listen_socket_;
    uint16_t listen_port_ = 0;
    msg_loop_t helper_; // for the arithmetic of TLS: a flood of callers would hold up all sessions

    ref_ptr<vorlix_client> client_;
    ref_ptr<relay_route_t> own_relay_;
    std::vector<entry_t<relay_route_t>> relays_; // others
    std::vector<entry_t<direct_route_t>> direct_routes_;
    std::vector<greeting_t> greetings_;
    std::vector<ip_address_t> waiting_; // for a place
    uint32_t visitors_ = 0;             // since memory was last returned
    uint32_t seen_visitors_ = 0;

    uint32_t last_call_ = 0;
    std::map<uint32_t, waiting_call_t> calls_;
    ref_ptr<fiber::fiber_t> tidier_;
};

} // namespace vorlix
