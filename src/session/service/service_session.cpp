#include "session/service/service_session.h"

#include <algorithm>
#include <utility>

#include "base/bytes/encodings.h"
#include "base/errors/call_logged.h"
#include "base/text/format.h"
#include "session/service/host_end.h"
#include "session/service/viewer_end.h"

namespace app {

using vorlix::blob_msg_t;
using vorlix::channel_count;
using vorlix::channel_stream_t;
using vorlix::connection_t;
using vorlix::frame_reader_t;
using vorlix::framed_stream_t;
using vorlix::record_msg_t;
using notice_kind_t = peer::notice_kind_t;

namespace {

constexpr uint32_t farewell_ms = 5000; // for a process that reads slowly

// Of strangers, and of who isn't let in yet: a request brings a picture.
constexpr uint32_t max_early_record = 256 << 10;
constexpr uint32_t max_early_packet = 512 << 10;

constexpr uint32_t max_unread = 1 << 20; // by the process, before the other computer has to wait

constexpr uint32_t before_end = connecting | waiting | running;

// The notices that pass between a process and the other computer, and whose process it is.
constexpr struct {
    notice_kind_t kind;
    session_side_t side;
    service_route_t::source_t from;
    uint32_t states = running;
} passing_notices[] = {
    {notice_kind_t::go_on, session_side_t::viewer, service_route_t::source_t::local},
    {notice_kind_t::elevate, session_side_t::viewer, service_route_t::source_t::local},
    {notice_kind_t::elevate_as, session_side_t::viewer, service_route_t::source_t::local},
    {notice_kind_t::choose_account, session_side_t::viewer, service_route_t::source_t::local, waiting},
    {notice_kind_t::switch_back, session_side_t::host, service_route_t::source_t::local},
    {notice_kind_t::cannot_capture, session_side_t::host, service_route_t::source_t::local},
    {notice_kind_t::can_capture, session_side_t::host, service_route_t::source_t::local},

    {notice_kind_t::display_restarts, session_side_t::viewer, service_route_t::source_t::peer},
    {notice_kind_t::display_is_back, session_side_t::viewer, service_route_t::source_t::peer},
    {notice_kind_t::switch_back, session_side_t::viewer, service_route_t::source_t::peer},
    {notice_kind_t::elevation_failed, session_side_t::viewer, service_route_t::source_t::peer},
    {notice_kind_t::elevation_denied, session_side_t::viewer, service_route_t::source_t::peer},
    {notice_kind_t::wrong_credentials, session_side_t::viewer, service_route_t::source_t::peer},
    {notice_kind_t::cannot_capture, session_side_t::viewer, service_route_t::source_t::peer},
    {notice_kind_t::can_capture, session_side_t::viewer, service_route_t::source_t::peer},
    {notice_kind_t::accounts, session_side_t::viewer, service_route_t::source_t::peer, waiting},
};

bool passes(notice_kind_t kind, session_side_t side, service_route_t::source_t from, uint32_t state) {
    return std::ranges::any_of(passing_notices, [&](const auto& row) {
        return row.kind == kind && row.side == side && row.from == from && (row.states & state);
    });
}

} // namespace

service_session_t::service_session_t(service_process_t& process, callers_t& callers)
    : process_(process), callers_(callers) {}

service_session_t::~service_session_t() {
    if (state_ != closed)
        call_logged(log_, [this] { close(); });
}

void service_session_t::connect(const ref_ptr<ipc_port_t>& frontend, const ipc::session_request_t& request) {
    user = {.name = request.name, .picture = request.picture};
    channel_mask = request.channel_mask;
    open_line(std::make_unique<viewer_end_t>(*this));
    start_local(frontend);

    const config_store_t& settings = process_.settings();
    const uint32_t limit = settings.read_uint32("kl.session.limit_outgoing").value_or(0);
    if (!settings.read_bool("kl.features.connect").value_or(true)) {
        end(result_disabled);
    } else if (limit != 0 && callers_.viewed >= limit) {
        end(result_outgoing_limit_reached);
    } else {
        count_as(&callers_.viewed);
        connection_->connect(request.address, request.is_relay_only, request.token);
    }
    run();
}

void service_session_t::accept(uint32_t call, const callers_t::key_t& caller) {
    if (!callers_.take_place(caller, fiber_)) // before anything is done for him
        return process_.node().refuse(call);
    open_line(std::make_unique<host_end_t>(*this, caller));
    connection_->accept(call);
    run();
}

void service_session_t::open_line(std::unique_ptr<service_end_t> end) {
    connection_ = make_ref<connection_t>(process_.node());
    connection_->set_max_packet(max_early_packet);
    connection_->set_receiving(true);
    peer_ = make_ref<channel_stream_t>(connection_);
    peer_->set_max_record(max_early_record);
    peer_->set_also_as_blob(peer::permission_t::packet_info.type);
    peer_->records().set<vorlix::way_mark_t>(); // the other side may begin sooner
    service_records_.set(vorlix::way_mark_t::packet_info.type);

    constexpr source_t peer = source_t::peer, local = source_t::local;
    add_routes({
        make_route<peer::end_t>(
            peer, before_end, [this](const auto& told) { this->end(told.result, source_t::peer); }),
        make_route<peer::notice_t>(peer, waiting | running, {this, &service_session_t::on_peer_notice}),
        make_route<local::notice_t>(local, waiting | running, {this, &service_session_t::on_local_notice}),
        make_route<local::session_forward_t>(local, running, {this, &service_session_t::on_forward}),
        make_route<local::end_t>(local, before_end, [this](const auto& told) { end_->on_local_end(told); }),
    });
    own_routes_ = routes_.size();
    end_ = std::move(end);
    add_routes(end_->routes());
}

void service_session_t::run() {
    while (state_ < closing) {
        const auto got = fiber::fiber_wait_if(
            [this](const fiber::msg_t& message) {
                return !is_held_ || !local_ ||
                       !vorlix::record_cast<local::session_forward_t>(message, *local_);
            },
            deadline_);
        if (got.timed_out)
            end_->on_time_over();
        else if (!got.message)
            end(tramix_quit);
        else if (!call_logged(log_, [&] { handle(*got.message); }))
            end(tramix_internal_error);
        old_end_ = nullptr;
    }
    close();
}

void service_session_t::handle(const fiber::msg_t& message) {
    if (const auto* const received = msg_cast<record_msg_t>(message)) {
        if (received->sender == local_.get())
            return on_record(source_t::local, *received->record);
        if (received->sender == peer_.get())
            return on_record(source_t::peer, *received->record);
    } else if (const auto* const bytes = msg_cast<blob_msg_t>(message, *peer_)) {
        return on_peer_bytes(*bytes);
    } else if (msg_cast<vorlix::block_limit_msg_t>(message, *peer_)) {
        return on_line_changed();
    } else if (msg_cast<fiber::timer_t::expired_msg_t>(message, second_)) {
        return on_second();
    } else if (local_ && msg_cast<vorlix::writable_msg_t>(message, *local_)) {
        return connection_->set_receiving(true);
    } else if (local_ && msg_cast<vorlix::close_msg_t>(message, *local_)) {
        return end_->on_local_gone();
    } else if (const auto* const lost = msg_cast<framed_stream_t::close_msg_t>(message, *connection_)) {
        return end(lost->result, source_t::peer);
    } else if (msg_cast<vorlix::connect_msg_t>(message, *connection_)) {
        const string_t other = remote().id ? string_format("%u", remote().id) : remote().address.to_string();
        log_ = string_format("session with %S", other);
        return end_->on_connected();
    } else if (msg_cast<connection_t::reroute_msg_t>(message, *connection_)) {
        return send_route();
    }
    if (!end_->handle(message))
        std::ranges::any_of(features_, [&](const auto& feature) { return feature->handle(message); });
}

void service_session_t::set_state(session_state_t state, uint32_t patience_ms, result_t when_over) {
    state_ = state;
    deadline_ = patience_ms;
    when_over_ = when_over;
}

void service_session_t::end(result_t result, std::optional<source_t> told_by) {
    if (state_ >= closing)
        return;
    set_state(closing);
    const bool is_said = result.category == result_category_t::tramix; // else the line has gone
    log_write_l6(log_,
                 "ends: %S%s",
                 result.to_string(),
                 is_said && told_by == source_t::local  ? ", by the user here"
                 : is_said && told_by == source_t::peer ? ", by the other computer"
                                                        : "");
    if (peer_ && told_by != source_t::peer) {
        peer::end_t record;
        record.result = result;
        tell_peer(record);
    }
    if (told_by != source_t::local)
        tell_local(local::end_t(result));
}

void service_session_t::count_as(uint32_t* counter) {
    if (counted_as_)
        --*counted_as_;
    counted_as_ = counter;
    if (counted_as_)
        ++*counted_as_;
}

// What has been said still leaves.
void service_session_t::close() {
    set_state(closing);
    callers_.leave_place(*fiber_);
    count_as(nullptr);
    if (end_)
        end_->on_closing();
    if (local_) {
        local_->request_writable();
        (void)fiber::fiber_wait_for<vorlix::writable_msg_t>(*local_, farewell_ms);
    }
    if (end_ && side() == session_side_t::viewer)
        local_ = nullptr;
    peer_ = nullptr;
    for (const auto& feature : features_)
        call_logged(log_, [&] { feature->finish(); });
    connection_ = nullptr;
    if (end_)
        end_->on_closed();
    local_ = nullptr;
    features_.clear();
    set_state(closed);
}

session_side_t service_session_t::side() const {
    return end_->side();
}

void service_session_t::become(std::unique_ptr<service_end_t> end) {
    old_end_ = std::exchange(end_, std::move(end));
    features_.clear();
    rights_.forget_viewer();
    routes_.resize(own_routes_);
    add_routes(end_->routes());
}

void service_session_t::start_running() {
    peer_->flush(); // permissions have a faster channel, and would be lost if they came first
    set_state(running);
    connection_->set_max_packet(frame_reader_t::default_max_size);
    peer_->set_max_record(frame_reader_t::default_max_size);
    peer_->apply_window();
    peer_->control_congestion();
    const config_store_t& settings = process_.settings();
    if (settings.is_on("kl.bandwidth.limit"))
        peer_->set_rate_limit(settings.read_uint32("kl.bandwidth.limit_kbs").value_or(0));
    second_.start(1000);
}

// --- Records

void service_session_t::add_routes(std::vector<service_route_t> routes) {
    for (service_route_t& route : routes) {
        if (route.from == source_t::peer) {
            service_records_.set(route.type, route.type != peer::permission_t::packet_info.type);
            if (!route.add_class(peer_->records()))
                log_write_l1(log_, "records of type %u would have two classes", route.type);
        } else if (local_) {
            add_local_class(route);
        }
        routes_.push_back(std::move(route));
    }
}

void service_session_t::add_local_class(const service_route_t& route) {
    if (route.from == source_t::local && !route.add_class(local_->records()))
        log_write_l1(log_, "records of type %u would have two classes", route.type);
}

// At any other time than its own a record is ignored.
void service_session_t::on_record(source_t from, const packet_t& record) {
    for (size_t index = 0; index < routes_.size(); ++index) {
        const service_route_t& route = routes_[index];
        if (route.from == from && route.type == record.type() && (route.states & state_)) {
            const auto call = route.call; // it may switch sides
            call(record);
            return;
        }
    }
    log_write_l7(log_, "ignores a record of type %u", record.type());
}

// All others are between frontend and backend.
bool service_session_t::is_for_services(std::span<const uint8_t> record) const {
    return service_records_.test(record.front());
}

void service_session_t::on_forward(const local::session_forward_t& forward) {
    const auto record = forward.record.bytes();
    if (record.empty() || is_for_services(record) || forward.channel >= channel_count)
        return log_write_l5(log_, "the process here sends a record that isn't its own");
    show_passing(record, source_t::local);
    peer_->write_block(record, forward.channel, forward.key);
    on_line_changed();
}

void service_session_t::on_peer_bytes(const blob_msg_t& message) {
    if (state_ != running || !local_ || message.bytes.is_empty() || is_for_services(message.bytes))
        return;
    show_passing(message.bytes, source_t::peer);
    local::session_forward_t forward;
    forward.record = message.bytes;
    forward.channel = static_cast<uint8_t>(message.channel);
    local_->send(forward);
    if (local_->pending_output() > max_unread) {
        connection_->set_receiving(false);
        local_->request_writable();
    }
}

void service_session_t::show_passing(std::span<const uint8_t> record, source_t from) {
    for (const auto& feature : features_) {
        if (feature->watches())
            feature->on_passing(record, from);
    }
}

// --- The line

void service_session_t::on_line_changed() {
    is_held_ = peer_->is_overfull();
    const local::line_t now(end_->is_line_stuck(), static_cast<uint16_t>(peer_->room().to_ulong()));
    if (state_ != running)
        return;
    if (now.is_full != line_.is_full || now.room != line_.room) {
        line_.is_full = now.is_full;
        line_.room = now.room;
        tell_local(now);
    }
    // Also where all is as it was: it may have been full in between, and one of them waits since then.
    for (const auto& feature : features_)
        feature->on_line_changed();
}

void service_session_t::on_second() {
    second_.start(1000);
    end_->on_second();
    on_line_changed();
}

void service_session_t::send_route() {
    const vorlix::remote_t& other = connection_->remote();
    local::route_t route;
    route.is_direct = other.way == vorlix::remote_t::way_t::direct;
    route.is_near = other.is_near;
    route.cipher = other.cipher;
    route.fingerprint = blob_to_hex(other.fingerprint);
    tell_local(route);
}

// --- The process here

void service_session_t::start_local(const ref_ptr<ipc_port_t>& link) {
    local_ = link;
    is_held_ = false;
    line_.is_full = false;
    line_.room = static_cast<uint16_t>(vorlix::channel_set_t().set().to_ulong());
    for (const service_route_t& route : routes_)
        add_local_class(route);
    local_->start();
}

void service_session_t::drop_local(result_t result) {
    tell_local(local::end_t(result));
    local_ = nullptr;
}

void service_session_t::tell_local(const packet_t& record) {
    if (local_)
        local_->send(record);
}

void service_session_t::on_local_notice(const local::notice_t& notice) {
    if (!end_->on_notice(notice) && passes(notice.kind, side(), source_t::local, state_))
        tell_notice(notice.kind, notice.user, notice.password_or_domain);
}

// --- The other computer

void service_session_t::tell_notice(notice_kind_t kind, const string_t& name, const string_t& other,
                                    uint32_t flags) {
    peer::notice_t notice;
    notice.kind = kind;
    notice.user = name;
    notice.password_or_domain = other;
    notice.flags = flags;
    if (kind == notice_kind_t::choose_account && name.is_empty())
        notice.flags = peer::notice_t::is_console;
    // The viewer's commands follow, and would be lost if they came first.
    const bool is_before_commands = kind == notice_kind_t::go_on;
    peer_->write_packet(notice, is_before_commands ? peer::command_t().channel() : notice.channel());
}

void service_session_t::on_peer_notice(const peer::notice_t& notice) {
    if (end_->on_notice(notice) || !passes(notice.kind, side(), source_t::peer, state_))
        return;
    local::notice_t told(notice.kind);
    told.flags = notice.flags;
    tell_local(told);
}

// --- What the viewer may do

uint32_t service_session_t::add_features() {
    uint32_t rights = 0;
    for (const service_feature_maker_t& make : process_.features()) {
        auto made = make(*this);
        if (!made)
            continue;
        add_routes(made->routes());
        for (const permission_id_t right : made->rights())
            rights |= 1u << static_cast<uint32_t>(right);
        features_.push_back(std::move(made));
    }
    return rights;
}

} // namespace app
