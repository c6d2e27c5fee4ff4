#pragma once

#include <atomic>
#include <mutex>

#include "config/setting.h"
#include "feature/session_feature.h"
#include "tunnels/tunnel_records.h"
#include "tunnels/tunnel_script.h"
#include "tunnels/vpn_records.h"

namespace app {

// The ports of his rules that can't be opened at the moment, by this computer and the other one.
struct taken_ports_t {
    std::vector<uint16_t> here = {}, there = {};
};

// For the viewer's window: as soon as he has the right, and whenever he changes them, his rules for the other
// computer go to the service, which does all else. Beside them runs his script, which has that user's rights.
class viewer_tunnels_t final : public session_feature_t {
public:
    explicit viewer_tunnels_t(feature_session_t& session);
    ~viewer_tunnels_t() override;

    // On any thread.
    tunnel_peer_t peer() const;
    bool can() const; // the host allows it
    taken_ports_t taken_ports() const;
    // Once for each session whose rules miss something, or contradict each other.
    bool take_question();

private:
    void on_stage(stage_t stage, result_t reason) override;
    void set_active(bool on) override;
    std::vector<record_handler_t> service_handlers() override;
    void on_ports(const ref_ptr<local::tunnel_ports_t>& ports);
    void send_rules();
    void run_script(bool on);
    void renew_script();
    tunnel_script_t script() const; // as it is stored

    feature_session_t& session_;
    bool is_active_ = false;
    tunnel_config_t rules_; // as sent last
    std::shared_ptr<running_script_t> script_;
    tunnel_script_t started_;  // as that runs
    mutable std::mutex mutex_; // guards the next three
    ref_ptr<local::tunnel_ports_t> ports_;
    bool has_question_ = false;
    bool has_asked_ = false;
    msg_port_t port_; // to the session's strand
    config_observer_t observer_;
};

// The same for the VPN, which he starts in its panel. A session that is for nothing else starts it by itself.
class viewer_vpn_t final : public session_feature_t {
public:
    explicit viewer_vpn_t(feature_session_t& session);

    // What there is to be shown, on any thread.
    struct status_t {
        local::vpn_news_t::state_t state = local::vpn_news_t::offline;
        uint8_t error = 0;
        bool is_error_here = true;
        ipv4_t here, there;
        uint64_t sent = 0, received = 0; // bytes
    };
    status_t status() const;
    peer::feature_state_t right() const { return session_.permission_state(permission_id_t::vpn); }
    bool can() const { return right().is_allowed() && right().is_supported(); } // the host's side
    void ask_for_panel();                                                       // which then shows itself
    bool take_question() { return is_panel_wanted_.exchange(false); }
    void start(); // by what is set
    void stop();

    // For this computer, and else for all.
    peer_setting_t<bool> is_automatic;
    peer_setting_t<uint32_t> start_address, own_address, other_address, netmask;

private:
    void on_stage(stage_t stage, result_t reason) override;
    void set_active(bool on) override;
    std::vector<record_handler_t> service_handlers() override;
    void on_news(const ref_ptr<local::vpn_news_t>& news);

    feature_session_t& session_;
    bool has_started_ = false; // by itself
    std::atomic<bool> is_panel_wanted_ = false;
    mutable std::mutex mutex_; // guards the status
    status_t status_;
};

} // namespace app
