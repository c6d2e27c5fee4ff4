#pragma once

#include "base/processes/process.h"
#include "tunnels/tunnel_rules.h"

namespace app {

// What a user runs beside his tunnels to one computer, as a backup that uses them.
struct tunnel_script_t {
    bool is_enabled = false;
    string_t text;
    bool is_in_terminal = false;

    static tunnel_script_t load(const config_store_t& store, const tunnel_peer_t& peer);
    void save(config_store_t& store, const tunnel_peer_t& peer) const;
    friend bool operator==(const tunnel_script_t&, const tunnel_script_t&) = default;
};

// A script that runs, as this process's own user. It ends with this object, and so does all that it has
// started; but a terminal is for its user to close. Both calls may take a second.
class running_script_t {
public:
    running_script_t() = default;
    ~running_script_t();
    running_script_t(const running_script_t&) = delete;
    running_script_t& operator=(const running_script_t&) = delete;

    void start(const tunnel_script_t& script); // once

private:
    string_t path_;
    process_handle_t process_;
    bool is_in_terminal_ = false;
};

} // namespace app
