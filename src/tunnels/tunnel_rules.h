#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "config/store.h"
#include "feature/records.h"
#include "net/endpoint.h"

namespace app {

using vorlix::endpoint_t;

// One line of the dialog: what connects to `local_port` reaches host:remote_port at the other end. The texts
// are kept as typed; only a usable rule becomes a tunnel.
struct tunnel_rule_t {
    string_t local_port;
    string_t host = "localhost";
    string_t remote_port;
    bool is_in_conflict = false; // another rule leads the same port elsewhere

    static tunnel_rule_t parse(char_view_t text); // "8080@localhost:80"
    string_t format() const;
    bool has_text() const { return !local_port.is_empty() || !remote_port.is_empty(); }
    bool is_complete() const;
    bool is_usable() const { return is_complete() && !is_in_conflict; }
    endpoint_t target() const;
};

std::optional<uint16_t> tunnel_port_parse(char_view_t text); // from 1 to 65535
bool tunnel_host_is_valid(char_view_t text);                 // also an empty one, which is this computer

// Under which names rules are stored for one computer. Either may be missing.
struct tunnel_peer_t {
    uint32_t id = 0;
    string_t alias; // or the address as typed, of who has neither

    // The address is what the windows show of him.
    tunnel_peer_t(const local::person_t& person, const string_t& address);
    tunnel_peer_t(uint32_t its_id, string_t its_alias) : id(its_id), alias(std::move(its_alias)) {}
};

enum class tunnel_direction_t : uint8_t {
    forward,  // from a port here to the other computer
    backward, // from a port there to this one
};

// The rules of one direction for one computer, as its user edits them: those under the alias, then those
// under the ID. All stay in their order.
class tunnel_list_t {
public:
    enum class scope_t : uint8_t { alias, id };

    tunnel_list_t(const config_store_t& store, tunnel_direction_t direction, const tunnel_peer_t& peer);
    void save(config_store_t& store) const;

    const std::vector<tunnel_rule_t>& rules(scope_t scope) const {
        return rules_[static_cast<size_t>(scope)];
    }
    // At the end the rule is appended.
    void set(scope_t scope, size_t index, tunnel_rule_t rule);
    void remove(scope_t scope, size_t index);

    bool has_incomplete() const; // a rule in use misses something
    bool has_conflicts() const;

private:
    friend struct tunnel_config_t;
    string_t key(scope_t scope) const; // empty where this peer has no such name
    void mark_conflicts();
    std::vector<const tunnel_rule_t*> all() const;

    tunnel_direction_t direction_;
    tunnel_peer_t peer_;
    std::vector<tunnel_rule_t> rules_[2];
};

// What runs: where each port leads. Forward are the ports of the computer that holds it, and backward those
// of the other one.
struct tunnel_config_t {
    struct entry_t {
        uint16_t port = 0;
        endpoint_t target; // a host and one port
        void fields(record_io_t& io);
    };
    static constexpr uint32_t most_entries = 1000; // in each direction

    array_t<entry_t> forward, backward;

    tunnel_config_t() = default;
    tunnel_config_t(const tunnel_list_t& forward_rules, const tunnel_list_t& backward_rules);

    bool is_empty() const { return forward.count() + backward.count() == 0; }
    bool is_too_long() const { return forward.count() > most_entries || backward.count() > most_entries; }
    bool allows(char_view_t host, uint16_t port) const; // the other computer to connect there
    tunnel_config_t mirrored() const;                   // as the other computer sees it

    void fields(record_io_t& io) { io.list(forward).list(backward); }
    friend bool operator==(const tunnel_config_t& a, const tunnel_config_t& b); // in any order
};

} // namespace app
