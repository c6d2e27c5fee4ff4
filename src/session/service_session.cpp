#include "session/service_session.h"

#include <utility>

#include "base/bytes/encodings.h"
#include "base/errors/call_logged.h"
#include "base/text/format.h"

namespace app {

using vorlix::blob_msg_t;
using vorlix::channel_count;
using vorlix::channel_stream_t;
using vorlix::connection_t;
using vorlix::frame_reader_t;
using vorlix::framed_stream_t;
using vorlix::record_msg_t;

namespace {

constexpr uint32_t first_record_ms = 15000;
constexpr uint32_t welcome_ms = 60000;
constexpr uint32_t farewell_ms = 5000;    // for a process that reads slowly
constexpr uint32_t report_ms = 60000;     // of a restart
constexpr uint32_t asked_back_ms = 10000; // later, the user has turned to something else

// Of strangers, and of who isn't let in yet: a request brings a picture.
constexpr uint32_t max_early_record = 256 << 10;
constexpr uint32_t max_early_packet = 512 << 10;

// A process is told when the line is full, and stops. What it sends all the same waits here up to the first
// mark, and then in the link, where the process notices.
constexpr uint32_t max_excess = 1 << 20;
constexpr uint32_t max_unread = 1 << 20; // by the process, before the other computer has to wait

constexpr uint32_t screen_channel = 3; // the lowest one that the screen uses

// Long enough for a line that only stumbles. The connection ends when it has been silent for half a minute.
constexpr uint32_t most_silent_seconds = 4;
// The same rate again is no news, but for a while: the first ones after a new route count for little.
constexpr uint32_t rate_news_seconds = 5;

} // namespace

service_session_t::service_session_t(service_process_t& process, callers_t& callers)
    : process_(process), callers_(callers) {}

service_session_t::~service_session_t() {
    if (state_ != closed)
        call_logged(log_, [this] { close(); });
}

void service_session_t::connect(const ref_ptr<ipc_port_t>& frontend, const ipc::session_request_t& request) {
    side_ = viewer;
    user_name_ = request.name;
    user_picture_ = request.picture;
    channel_mask_ = request.channel_mask;
    start_local(frontend);

    const config_store_t& settings = process_.settings();
    const uint32_t limit = settings.read_uint32("kl.session.limit_outgoing").value_or(0);
    if (!settings.read_bool("kl.features.connect").value_or(true)) {
        end(result_disabled);
    } else if (limit != 0 && callers_.viewed >= limit) {
        end(result_outgoing_limit_reached);
    } else {
        count_as(&callers_.viewed);
        open_line();
        connection_->connect(request.address, request.is_relay_only);
    }
    run();
}

void service_session_t::accept(uint32_t call, callers_t::key_t caller) {
    side_ = host;
    caller_ = caller;
    if (!callers_.take_place(caller_, fiber_)) // before anything is done for him
        return process_.node().refuse(call);
    open_line();
    connection_->accept(call);
    run();
}

void service_session_t::open_line() {
    connection_ = make_ref<connection_t>(process_.node());
    connection_->set_max_packet(max_early_packet);
    connection_->set_receiving(true);
    peer_ = make_ref<channel_stream_t>(connection_);
    peer_->set_max_record(max_early_record);
    add_classes(source_t::peer, peer_->records());
    peer_->set_also_as_blob(peer::permission_t::packet_info.type);
}

void service_session_t::run() {
    while (state_ < closing) {
        const auto got = fiber::fiber_wait_if(
            [this](const fiber::msg_t& message) {
                return !is_held_ || !local_ ||
                       (!msg_cast<record_msg_t>(message, *local_) && !msg_cast<blob_msg_t>(message, *local_));
            },
            deadline_);
        if (got.timed_out && std::exchange(is_switching_, false))
            set_state(running); // the host doesn't want to, and all stays as it is
        else if (got.timed_out)
            on_time_over();
        else if (!got.message)
            end(tramix_quit);
        else if (!call_logged(log_, [&] { handle(*got.message); }))
            end(tramix_internal_error);
    }
    close();
}

void service_session_t::handle(const fiber::msg_t& message) {
    if (const auto* const received = msg_cast<record_msg_t>(message)) {
        if (received->sender == local_.get())
            on_record(source_t::local, *received->record);
        else if (received->sender == peer_.get())
            on_record(source_t::peer, *received->record);
    } else if (const auto* const bytes = msg_cast<blob_msg_t>(message, *peer_)) {
        on_peer_bytes(*bytes);
    } else if (msg_cast<vorlix::block_limit_msg_t>(message, *peer_)) {
        on_line_filling();
    } else if (msg_cast<fiber::timer_t::expired_msg_t>(message, second_)) {
        on_second();
    } else if (msg_cast<fiber::timer_t::expired_msg_t>(message, question_)) {
        kill_backend(); // and another one asks
    } else if (local_ && msg_cast<vorlix::writable_msg_t>(message, *local_)) {
        connection_->set_receiving(true);
    } else if (local_ && msg_cast<vorlix::close_msg_t>(message, *local_)) {
        side_ == viewer ? end(tramix_ipc_error, source_t::local) : on_backend_gone();
    } else if (const auto* const lost = msg_cast<framed_stream_t::close_msg_t>(message, *connection_)) {
        end(lost->result, source_t::peer);
    } else if (msg_cast<vorlix::connect_msg_t>(message, *connection_)) {
        on_connected();
    } else if (msg_cast<connection_t::reroute_msg_t>(message, *connection_)) {
        send_route();
    } else if (const auto* const opened = msg_cast<process_msg_t>(message)) {
        on_process(*opened);
    } else if (msg_cast<callers_t::place_lost_msg_t>(message)) {
        if (!admitted_)
            end(tramix_incoming_limit_reached);
    } else if (const auto* const report = msg_cast<restart_msg_t>(message)) {
        on_restart_report(report->will_restart);
    }
}

void service_session_t::set_state(state_t state, uint32_t patience_ms, result_t when_over) {
    state_ = state;
    deadline_ = patience_ms;
    when_over_ = when_over;
}

void service_session_t::end(result_t result, std::optional<source_t> told_by) {
    if (state_ >= closing)
        return;
    set_state(closing);
    log_write_l6(log_, "ends: %S", result.to_string());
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
    const fiber::fiber_quit_guard_t opener(opener_);
    stop_asking();
    callers_.leave_place(*fiber_);
    count_as(nullptr);
    if (local_) {
        local_->request_writable();
        (void)fiber::fiber_wait_for<vorlix::writable_msg_t>(*local_, farewell_ms);
    }
    if (side_ == viewer)
        local_ = nullptr;
    peer_ = nullptr;
    const blob_t other = connection_ ? connection_->remote().fingerprint : blob_t();
    connection_ = nullptr;
    if (is_restarting_) { // who has hung up can't come back with the token of a restart that never was
        const auto report = fiber::fiber_wait_for<restart_msg_t>(report_ms);
        if (const auto* const restart = report.as<restart_msg_t>();
            restart ? !restart->will_restart : report.timed_out)
            restart_token_remove(process_.settings(), other);
    }
    // One that hangs still holds the local user's keyboard and screen.
    if (local_ && fiber::fiber_wait_for<vorlix::close_msg_t>(*local_, process_.patience_ms()).timed_out)
        kill_backend();
    local_ = nullptr;
    set_state(closed);
}

void service_session_t::on_connected() {
    if (side_ == host)
        return set_state(connecting, first_record_ms);
    send_route();
    send_request();
}

void service_session_t::send_request() {
    const auto client = process_.node().client();
    peer::request_t request;
    request.viewer_id = client->id();
    request.address = client->alias();
    if (request.address.is_empty())
        request.address = client->id() ? string_format("%u", client->id()) : string_t("-");
    request.name = user_name_;
    request.picture = user_picture_;
    request.program = own_program();
    request.channel_mask = channel_mask_;
    tell_peer(request);
    set_state(connecting, welcome_ms);
}

void service_session_t::start_running() {
    set_state(running);
    connection_->set_max_packet(frame_reader_t::default_max_size);
    peer_->set_max_record(frame_reader_t::default_max_size);
    peer_->apply_window();
    second_.start(1000);
}

// From end to end

void service_session_t::on_forward(const local::session_forward_t& forward) {
    const auto record = forward.record.bytes();
    if (record.empty() || is_for_services(record) || forward.channel >= channel_count)
        return log_write_l5(log_, "the process here sends a record that isn't its own");
    if (side_ == host && record.front() == peer::permission_t::packet_info.type) {
        byte_reader_be_t reader(record.subspan(1));
        peer::permission_t permission;
        permission.read_body(reader);
        on_permission(permission);
    }
    peer_->write_block(record, forward.channel, forward.key);
    if (peer_->block_limit() < channel_count) {
        excess_ += static_cast<uint32_t>(record.size());
        is_held_ = excess_ > max_excess;
    }
}

void service_session_t::on_permission(const peer::permission_t& permission) {
    if (permission.feature < features_.size())
        features_[permission.feature] = permission.state;
}

void service_session_t::on_peer_bytes(const blob_msg_t& message) {
    if (state_ != running || !local_ || message.bytes.is_empty() || is_for_services(message.bytes))
        return;
    local::session_forward_t forward;
    forward.record = message.bytes;
    forward.channel = static_cast<uint8_t>(message.channel);
    local_->send(forward);
    if (local_->pending_output() > max_unread) {
        connection_->set_receiving(false);
        local_->request_writable();
    }
}

void service_session_t::on_line_filling() {
    const uint32_t limit = peer_->block_limit();
    if (limit == channel_count) {
        excess_ = 0;
        is_held_ = false;
    }
    const bool is_full = limit <= screen_channel;
    if (side_ == host && state_ == running && is_full != std::exchange(is_line_full_, is_full))
        tell_local(local::line_full_t(is_full));
}

void service_session_t::on_second() {
    second_.start(1000);
    // Nothing is read from a process that is held, not even its end.
    if (is_held_ && local_ && !local_->process().handle.is_alive())
        is_held_ = false;
    if (side_ == host) {
        local::line_rate_t rate;
        rate.kilobytes_per_second = static_cast<uint32_t>(peer_->window().throughput());
        if (std::exchange(line_rate_, rate.kilobytes_per_second) != rate.kilobytes_per_second)
            rate_age_ = 0;
        if (rate_age_++ < rate_news_seconds)
            tell_local(rate);
    } else {
        silent_seconds_ = connection_->is_silent() ? silent_seconds_ + 1 : 0;
        const bool is_silent = silent_seconds_ >= most_silent_seconds;
        if (is_silent != std::exchange(is_line_full_, is_silent))
            tell_local(local::line_full_t(is_silent));
    }
}

// The process here

void service_session_t::start_local(const ref_ptr<ipc_port_t>& link) {
    local_ = link;
    is_held_ = false;
    is_line_full_ = false;
    add_classes(source_t::local, local_->records());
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

void service_session_t::send_route() {
    rate_age_ = 0;
    const vorlix::remote_t& remote = connection_->remote();
    local::route_t route;
    route.is_direct = remote.way == vorlix::remote_t::way_t::direct;
    route.is_near = remote.is_near;
    route.cipher = remote.cipher;
    route.fingerprint = blob_to_hex(remote.fingerprint);
    tell_local(route);
}

void service_session_t::on_local_end(const local::end_t& record) {
    if (side_ == host && state_ == waiting && !admitted_)
        reject(record.result, source_t::local);
    else
        end(record.result, source_t::local);
}

void service_session_t::on_command(const local::command_t& command) {
    using kind_t = local::command_t::kind_t;
    static constexpr struct {
        side_t side;
        kind_t command;
        peer::notice_kind_t notice;
    } passed_on[] = {
        {viewer, kind_t::display_is_clear, peer::notice_kind_t::go_on},
        {viewer, kind_t::elevate, peer::notice_kind_t::elevate},
        {viewer, kind_t::elevate_as, peer::notice_kind_t::elevate_as},
        {host, kind_t::switch_back, peer::notice_kind_t::switch_back},
        {host, kind_t::cannot_capture, peer::notice_kind_t::cannot_capture},
        {host, kind_t::can_capture, peer::notice_kind_t::can_capture},
    };
    if (side_ == viewer && command.kind == kind_t::switch_sides)
        return begin_switch();
    if (side_ == host && command.kind == kind_t::switch_back)
        asked_back_.emplace(asked_back_ms);
    for (const auto& entry : passed_on) {
        if (entry.side == side_ && entry.command == command.kind)
            tell_peer(entry.notice, command.user, command.password_or_domain);
    }
}

// The other computer

void service_session_t::tell_peer(peer::notice_kind_t kind, const string_t& user,
                                  const string_t& password_or_domain) {
    peer::notice_t notice;
    notice.kind = kind;
    notice.user = user;
    notice.password_or_domain = password_or_domain;
    if (kind == peer::notice_kind_t::choose_account && user.is_empty())
        notice.flags = peer::notice_t::is_console;
    tell_peer(notice);
}

void service_session_t::tell_peer(peer::restart_step_t step, const blob_t& token) {
    peer::restart_t restart;
    restart.step = step;
    restart.token = token;
    tell_peer(restart);
}

void service_session_t::on_notice(const peer::notice_t& notice) {
    using kind_t = peer::notice_kind_t;
    static constexpr struct {
        kind_t notice;
        session_event_t event;
    } told[] = {
        {kind_t::display_restarts, session_event_t::display_restarts},
        {kind_t::display_is_back, session_event_t::display_is_back},
        {kind_t::switch_back, session_event_t::switch_back},
        {kind_t::elevation_failed, session_event_t::elevation_failed},
        {kind_t::elevation_denied, session_event_t::elevation_denied},
        {kind_t::wrong_credentials, session_event_t::wrong_credentials},
        {kind_t::cannot_capture, session_event_t::cannot_capture},
        {kind_t::can_capture, session_event_t::can_capture},
    };
    if (side_ == host && notice.kind == kind_t::switch_sides)
        return become_viewer();
    if (side_ == host && notice.kind == kind_t::go_on && std::exchange(waits_for_viewer_, false))
        return introduce();
    // The frontend does so without a question: only who has been seen before has agreed to it.
    if (notice.kind == kind_t::switch_back && !was_host_)
        return log_write_l4(log_, "a host that was never the viewer wants to switch back");
    if (side_ == viewer && notice.kind == kind_t::display_restarts &&
        (notice.flags & peer::notice_t::waits_for_user))
        return tell_local(session_event_t::waits_for_consent);
    for (const auto& entry : told) {
        if (side_ == viewer && entry.notice == notice.kind)
            tell_local(entry.event);
    }
}

peer::version_record_t service_session_t::own_program() const {
    return peer::announced_version_record(process_.settings());
}

local::person_t service_session_t::person(uint32_t id, const string_t& address, const string_t& name,
                                          const blob_t& picture) const {
    local::person_t person{.id = id, .address = address, .name = name, .picture = picture};
    const vorlix::remote_t& remote = connection_->remote();
    if (remote.id != 0) {
        person.is_verified = true;
        person.id = remote.id;
        person.address = remote.alias.is_empty() ? string_format("%u", remote.id) : remote.alias;
    }
    return person;
}

} // namespace app
