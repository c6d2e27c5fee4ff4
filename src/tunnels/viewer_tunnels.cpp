#include "tunnels/viewer_tunnels.h"

#include <algorithm>
#include <utility>

namespace app {

using local::vpn_command_t;
using local::vpn_news_t;

viewer_tunnels_t::viewer_tunnels_t(feature_session_t& session)
    : session_feature_t({permission_id_t::tcp_tunnel}), session_(session), port_(session.strand()),
      observer_(session.process().settings, {"kl.session.tcp_tunneling."}, [this] {
          port_.post({this, &viewer_tunnels_t::send_rules});
      }) {
    port_.open();
}

viewer_tunnels_t::~viewer_tunnels_t() {
    port_.close();
    run_script(false);
}

tunnel_peer_t viewer_tunnels_t::peer() const {
    return {session_.peer_identity(), session_.address()};
}

bool viewer_tunnels_t::can() const {
    return session_.permission_state(permission_id_t::tcp_tunnel).is_active();
}

taken_ports_t viewer_tunnels_t::taken_ports() const {
    const std::lock_guard guard(mutex_);
    if (!ports_)
        return {};
    return {.here = {ports_->taken.begin(), ports_->taken.end()},
            .there = {ports_->taken_there.begin(), ports_->taken_there.end()}};
}

bool viewer_tunnels_t::take_question() {
    const std::lock_guard guard(mutex_);
    return std::exchange(has_question_, false);
}

void viewer_tunnels_t::on_stage(stage_t stage, result_t /*reason*/) {
    if (stage != stage_t::ended)
        return;
    run_script(false);
    const std::lock_guard guard(mutex_);
    ports_ = nullptr; // the next call tells of its own, also of one that is still taken
}

// Where the host has a new backend, the services' tunnels go on, and so does the script: on_ports() ends it.
void viewer_tunnels_t::set_active(bool on) {
    is_active_ = on;
    send_rules();
}

void viewer_tunnels_t::send_rules() {
    if (!is_active_)
        return;
    const config_store_t& settings = session_.process().settings;
    const tunnel_list_t forward(settings, tunnel_direction_t::forward, peer());
    const tunnel_list_t backward(settings, tunnel_direction_t::backward, peer());
    local::tunnel_rules_t rules;
    rules.config = tunnel_config_t(forward, backward);
    session_.tell_service(rules);
    if (rules.config == rules_) // else the tunnels begin anew, and the script with them
        renew_script();
    rules_ = rules.config;
    {
        const std::lock_guard guard(mutex_);
        const bool is_first = !std::exchange(has_asked_, true);
        has_question_ =
            (is_first || has_question_) && (forward.has_incomplete() || forward.has_conflicts() ||
                                            backward.has_incomplete() || backward.has_conflicts());
    }
    session_.update_windows();
}

std::vector<record_handler_t> viewer_tunnels_t::service_handlers() {
    return {record_handler<local::tunnel_ports_t>(this, &viewer_tunnels_t::on_ports)};
}

void viewer_tunnels_t::on_ports(const ref_ptr<local::tunnel_ports_t>& ports) {
    bool is_new = false;
    std::vector<session_notice_t::fact_t> taken; // all of them: each notice takes the last one's place
    {
        const std::lock_guard guard(mutex_);
        const auto note = [&](array_t<uint16_t> local::tunnel_ports_t::*list, const char* name) {
            for (const uint16_t port : *ports.*list) {
                is_new |= !ports_ || !(*ports_.*list).contains(port);
                taken.push_back({name, string_format("%u", port)});
            }
        };
        note(&local::tunnel_ports_t::taken, "kl.tcp_tunnel.local_port");
        note(&local::tunnel_ports_t::taken_there, "kl.tcp_tunnel.remote_port");
        ports_ = ports;
    }
    // What would answer at a port that is taken is another program. Beside one that is shared, the other
    // session has its script.
    const bool has_ports = ports->taken.is_empty() && ports->shared.is_empty();
    run_script(ports->is_running && !rules_.is_empty() && (script_ || has_ports));
    if (is_new)
        session_.show_notice({.drawing = "tunnel",
                              .title = "kl.tcp_tunnel.taken.title",
                              .text = "kl.tcp_tunnel.taken.message",
                              .facts = std::move(taken)});
    session_.update_windows();
}

// It is written, started and ended by workers, and lives for as long as one of them or this object has it.
void viewer_tunnels_t::run_script(bool on) {
    if (on == (script_ != nullptr))
        return;
    const feature_session_t::process_t& process = session_.process();
    if (!on)
        return process.pool.workers().post([ended = std::exchange(script_, nullptr)] {});
    script_ = std::make_shared<running_script_t>();
    started_ = script();
    if (started_.is_enabled)
        process.pool.workers().post([started = script_, script = started_] { started->start(script); });
}

// He has saved another one.
void viewer_tunnels_t::renew_script() {
    if (!script_ || script() == started_)
        return;
    started_ = script();
    auto next = std::make_shared<running_script_t>();
    session_.process().pool.workers().post(
        [ended = std::exchange(script_, next), next, script = started_]() mutable {
            ended = nullptr; // first: both may use the same things
            if (script.is_enabled)
                next->start(script);
        });
}

tunnel_script_t viewer_tunnels_t::script() const {
    const config_store_t& settings = session_.process().settings;
    return settings.is_on("kl.features.tcp_tun_script") ? tunnel_script_t::load(settings, peer())
                                                        : tunnel_script_t();
}

// --- VPN

viewer_vpn_t::viewer_vpn_t(feature_session_t& session)
    : session_feature_t({permission_id_t::vpn}),
      is_automatic(session.choices(), "kl.session.vpn_auto_config", "kl.vpn.auto_config"),
      start_address(session.choices(), "kl.session.vpn_start_ip", "kl.vpn.start_ip"),
      own_address(session.choices(), "kl.session.vpn_client_ip", "kl.vpn.client_ip"),
      other_address(session.choices(), "kl.session.vpn_server_ip", "kl.vpn.server_ip"),
      netmask(session.choices(), "kl.session.vpn_default_netmask", "kl.vpn.default_netmask"),
      session_(session) {}

// The service says nothing more of a VPN that ends with its session. The same call may come again.
void viewer_vpn_t::on_stage(stage_t stage, result_t /*reason*/) {
    if (stage != stage_t::ended)
        return;
    has_started_ = false;
    const std::lock_guard guard(mutex_);
    status_ = {};
}

void viewer_vpn_t::set_active(bool on) {
    if (on && session_.is_for(peer::session_channel_bit_t::vpn) && !std::exchange(has_started_, true) &&
        is_automatic.get())
        start();
    session_.update_windows();
}

void viewer_vpn_t::ask_for_panel() {
    is_panel_wanted_ = true;
    session_.update_windows();
}

void viewer_vpn_t::start() {
    vpn_command_t command;
    command.kind = is_automatic.get() ? vpn_command_t::start_automatic : vpn_command_t::start_fixed;
    command.first = is_automatic.get() ? start_address.get() : own_address.get();
    command.second = other_address.get();
    command.netmask = netmask.get();
    session_.tell_service(command);
}

void viewer_vpn_t::stop() {
    vpn_command_t command;
    command.kind = vpn_command_t::stop;
    session_.tell_service(command);
}

viewer_vpn_t::status_t viewer_vpn_t::status() const {
    const std::lock_guard guard(mutex_);
    return status_;
}

std::vector<record_handler_t> viewer_vpn_t::service_handlers() {
    return {record_handler<vpn_news_t>(this, &viewer_vpn_t::on_news)};
}

void viewer_vpn_t::on_news(const ref_ptr<vpn_news_t>& news) {
    {
        const std::lock_guard guard(mutex_);
        if (news->kind == vpn_news_t::traffic) {
            status_.sent += news->sent;
            status_.received += news->received;
        } else if (news->kind == vpn_news_t::addresses) {
            status_.here = ipv4_t(news->here);
            status_.there = ipv4_t(news->there);
        } else {
            if (news->state == vpn_news_t::offline)
                status_ = {};
            status_.state = news->state;
            status_.error = news->error;
            status_.is_error_here = news->is_error_here;
        }
    }
    session_.update_windows();
}

} // namespace app
