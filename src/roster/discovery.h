#pragma once

#include <map>

#include "actor/timer.h"
#include "actor/wait.h"
#include "base/net/host.h"
#include "net/address_watch.h"
#include "net/fragments.h"
#include "net/udp_socket.h"
#include "roster/discovery_message.h"

namespace app {

// Finds the computers of the local networks that belong to the same relay network, and lets them find this
// one. It announces itself for some seconds, on each interface, and then only answers:
//
//   this one   ── who is there? ──> the group     at the start, and when this computer's network changes
//   another    ── me, and I am ... ──> this one
//
// Whoever hasn't been heard of by the last announcement is gone.
//
// It lives on a scheduler's thread, as its owner does.
class discovery_t {
public:
    struct settings_t {
        string_t key;
        string_t network_id;
        vorlix::endpoint_t group; // and the first of the ports
        uint16_t port_range = 3;  // several services of one computer have one each
        uint32_t repeat_ms = 1000;
        uint32_t repeat_limit = 10;
        bool is_verbose = false;

        friend bool operator==(const settings_t&, const settings_t&) = default;
    };
    using neighbours_t = std::map<uint32_t, ipc::neighbour_t>; // by their IDs

    // The call tells of each neighbour who is new, has changed, or is gone.
    discovery_t(const settings_t& settings, const ipc::neighbour_t& own, bool is_hidden,
                callable_t<void(uint32_t id)> changed);
    ~discovery_t();
    discovery_t(const discovery_t&) = delete;
    discovery_t& operator=(const discovery_t&) = delete;

    void set_own(const ipc::neighbour_t& own, bool is_hidden);
    void search_again() { fiber_->post(make_ref<search_again_msg_t>()); }
    const neighbours_t& neighbours() const { return neighbours_; }

    static constexpr size_t max_neighbours = 1000;

private:
    FIBER_MSG(own_changed_msg_t);
    FIBER_MSG(search_again_msg_t);

    struct interface_t {
        int32_t index;
        ipv4_t address, netmask;
        uint32_t link_changes; // it may have been in another network since
        friend bool operator==(const interface_t&, const interface_t&) = default;
    };
    struct answered_t {
        fiber::deadline_t next; // before that he gets no other answer
        bool is_owed = false;   // he has asked again
    };

    void run();
    static std::vector<interface_t> find_interfaces();
    void begin();
    bool open_socket();
    bool is_last_announcement() const;
    void announce();
    void on_datagram(std::span<const uint8_t> bytes, const vorlix::endpoint_t& sender);
    void on_message(const blob_t& message, const vorlix::endpoint_t& sender);
    void note(const ipc::neighbour_t& neighbour);
    void forget_silent();
    void answer(const vorlix::endpoint_t& who);
    void send_owed_answers();
    void send_to_group(uint32_t flags);
    std::vector<blob_t> own_datagrams(uint32_t flags) const;
    bool is_near(ipv4_t address) const;

    log_source_t log_{"discovery"};
    const settings_t settings_;
    const discovery_seal_t seal_;
    const callable_t<void(uint32_t)> changed_;
    ipc::neighbour_t own_;
    bool is_hidden_;

    std::vector<interface_t> interfaces_;
    std::optional<vorlix::udp_socket_t> socket_;
    uint16_t port_ = 0;
    vorlix::fragment_assembler_t fragments_{8192};

    neighbours_t neighbours_;
    std::map<uint32_t, uint32_t> heard_; // in which round of announcements each was heard of last
    uint32_t round_ = 0;
    uint32_t announcements_ = 0; // in this round

    using place_t = std::pair<ipv4_t, uint16_t>; // several services of one computer have one each
    std::map<place_t, answered_t> answered_;
    std::map<place_t, uint32_t> useless_; // messages that nobody here can read, by their senders
    std::map<ipv4_t, uint32_t> accepted_; // messages of each address, until
    fiber::deadline_t window_end_;

    fiber::timer_t announce_timer_{false}, answer_timer_{false}, settle_timer_{false};
    ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
