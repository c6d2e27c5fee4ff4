#pragma once

#include <bitset>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "actor/timer.h"
#include "feature/service_feature.h"
#include "ipc/ipc_port.h"
#include "net/channel_stream.h"
#include "session/records.h"
#include "session/service/callers.h"

namespace app {

class service_end_t;

// A session's road through the service, from the first word to the last, on one fiber:
//
//   frontend or backend  ── local ──  this  ── peer ──  the same object in the other computer's service
//
// It keeps the line, and passes on what isn't for the services. What a viewer's end or a host's does is in
// viewer_end_t and host_end_t; switching sides swaps them. Each subject has a feature, as on the windows'
// side. docs/session.md tells the whole story.
class service_session_t final : public service_line_t {
public:
    using source_t = service_route_t::source_t;

    service_session_t(service_process_t& process, callers_t& callers); // on its fiber
    ~service_session_t();
    service_session_t(const service_session_t&) = delete;
    service_session_t& operator=(const service_session_t&) = delete;

    // One of the two, once. Returns when the session is over.
    void connect(const ref_ptr<ipc_port_t>& frontend, const ipc::session_request_t& request);
    void accept(uint32_t call, const callers_t::key_t& caller); // the number of a vorlix_node::call_msg_t

    // For its features, too
    session_side_t side() const override;
    service_process_t& process() override { return process_; }
    const vorlix::remote_t& remote() const override { return connection_->remote(); }
    bool is_for(peer::session_channel_bit_t channel) const override {
        return peer::has_channel(channel_mask, channel);
    }
    const ref_ptr<fiber::fiber_t>& fiber() const override { return fiber_; }
    void tell_peer(const peer::record_t& record) override { peer_->write_packet(record, record.channel()); }
    void tell_local(const packet_t& record) override;
    bool has_room(uint32_t channel) const override { return peer_->room().test(channel); }
    const viewer_rights_t& rights() const override { return rights_; }
    ipc_process_t process_here() const override { return local_ ? local_->process() : ipc_process_t(); }
    void end(result_t result) override { end(result, {}); }

    // For its end only.
    // What is known of a user: the one here, and the other as he claims to be.
    struct user_t {
        string_t name = "-";
        blob_t picture = {};
    };
    user_t user;
    uint32_t channel_mask = 0;
    callers_t& callers() { return callers_; }
    vorlix::connection_t& connection() { return *connection_; }
    const log_source_t& log() const {
        return log_;
    } // names the other computer: there may be several sessions
    const ref_ptr<ipc_port_t>& local() const { return local_; }

    session_state_t state() const { return state_; }
    result_t when_over() const { return when_over_; }
    // It ends with that result if no other state follows in time. 0 has no limit.
    void set_state(session_state_t state, uint32_t patience_ms = 0, result_t when_over = result_timeout);
    void end(result_t result, std::optional<source_t> told_by);
    void start_running();             // the viewer is in
    void count_as(uint32_t* counter); // one of the callers', or none

    void start_local(const ref_ptr<ipc_port_t>& link);
    void drop_local(result_t result);
    void forget_local() { local_ = nullptr; } // it has gone by itself
    // What the process here says stays behind too much that waits for the line.
    bool is_local_unheard() const { return is_held_ && local_ && local_->has_unheard(); }
    uint32_t line_rate() const { return static_cast<uint32_t>(peer_->window().throughput()); } // in KB/s
    void send_route();
    void tell_notice(peer::notice_kind_t kind, const string_t& name = {}, const string_t& other = {},
                     uint32_t flags = 0);

    viewer_rights_t& rights() { return rights_; }
    // From now on this computer knows what it can do: a bit for each right that it can give thanks to them.
    uint32_t add_features();
    void become(std::unique_ptr<service_end_t> end); // the sides are switched

private:
    void run();
    void handle(const fiber::msg_t& message);
    void close();
    void open_line(std::unique_ptr<service_end_t> end);
    void add_routes(std::vector<service_route_t> routes);
    void add_local_class(const service_route_t& route);
    void on_record(source_t from, const packet_t& record);
    void on_forward(const local::session_forward_t& forward);
    void on_peer_bytes(const vorlix::blob_msg_t& message);
    void on_line_changed();
    void on_second();
    void on_peer_notice(const peer::notice_t& notice);
    void on_local_notice(const local::notice_t& notice);
    bool is_for_services(std::span<const uint8_t> record) const;
    void show_passing(std::span<const uint8_t> record, source_t from);

    log_source_t log_{"session"};
    service_process_t& process_;
    callers_t& callers_;
    const ref_ptr<fiber::fiber_t> fiber_{&fiber::calling_fiber()};

    session_state_t state_ = connecting;
    fiber::deadline_t deadline_; // of the state
    result_t when_over_;
    uint32_t* counted_as_ = nullptr;

    ref_ptr<vorlix::connection_t> connection_;
    ref_ptr<vorlix::channel_stream_t> peer_;
    ref_ptr<ipc_port_t> local_;                    // the frontend or the backend, while there is one
    std::unique_ptr<service_end_t> end_, old_end_; // the latter may still be at work
    std::vector<std::unique_ptr<service_feature_t>> features_;
    std::vector<service_route_t> routes_;
    size_t own_routes_ = 0;            // the first ones, which both sides have
    std::bitset<256> service_records_; // the types of `peer` records that never pass from end to end

    viewer_rights_t rights_{[this] {
        for (const auto& feature : features_)
            feature->on_rights_changed();
    }};

    bool is_held_ = false; // nothing of the process here is passed on: too much waits for the line
    local::line_t line_;   // as it knows it
    fiber::timer_t second_;
};

} // namespace app
