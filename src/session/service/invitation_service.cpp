#include "session/service/invitation_service.h"

#include <algorithm>

#include "actor/run_on.h"
#include "base/system/clocks.h"
#include "base/text/display_text.h"
#include "protocol/record_bytes.h"

namespace app {

using event_t = invitation_event_t;
using vorlix::client_notification_packet_t;
using vorlix::vorlix_client;

namespace {

constexpr uint32_t answer_ms = 10000;
constexpr uint32_t first_retry_ms = 1000, retry_step_ms = 5000, longest_retry_ms = 120000;
constexpr uint32_t longest_expiry_ms = 3'600'000; // a timer can't wait for weeks

const char* invitation_status_name(event_t event) {
    switch (event) {
    case event_t::send:
    case event_t::accept:
        return "active";
    case event_t::reject:
        return "rejected";
    case event_t::cancel:
        return "canceled";
    default:
        return "unknown";
    }
}

template <class Entries>
auto find(Entries& entries, const blob_t& token) {
    return std::ranges::find(entries, token, [](const auto& entry) { return entry.invitation.token; });
}

template <class Entries, class Condition>
bool drop(Entries& entries, Condition condition) {
    Entries kept;
    for (auto& entry : entries) {
        if (!condition(entry))
            kept.push(entry);
    }
    const bool has_dropped = kept.count() != entries.count();
    entries = std::move(kept);
    return has_dropped;
}

} // namespace

invitation_service_t::invitation_service_t(service_process_t& process, ipc_record_table_t& table)
    : process_(process), relay_(process.node().client()), kept_(kept_invitations_t::load(process.settings())),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    table.serve<ipc::invitation_request_t>(ipc_sender_t::anybody, {this, &invitation_service_t::on_request});
    table.on_gone([this](const ipc_port_t& window) { windows_.erase(const_cast<ipc_port_t*>(&window)); });
    login_observer_.emplace([fiber = fiber_] { fiber->post(make_ref<changed_msg_t>()); });
}

// --- What windows want

void invitation_service_t::on_request(ipc_port_t& window, const ipc::invitation_request_t& request) {
    const config_store_t& settings = process_.settings();
    if (!can_invite(settings) && !can_be_invited(settings))
        return log_write_l5(log_, "there are none here");
    windows_.insert(&window); // also while a login screen locks the desktop
    if (request.event != event_t::none &&
        !process_.processes().may_send(window.process(), ipc_sender_t::user_at_screen))
        return log_write_l5(log_, "%S isn't at the screen", window.process().to_string());
    const uint32_t user_id = window.process().user_id;
    bool has_changed = drop_expired();
    switch (request.event) {
    case event_t::none:
        has_changed |= give_out();
        break;
    case event_t::send:
        has_changed |= can_invite(settings) && send(user_id, request);
        break;
    case event_t::cancel:
        has_changed |= cancel(user_id, request.invitation);
        break;
    case event_t::accept:
    case event_t::reject:
        has_changed |= answer(user_id, request.event, request.invitation);
        break;
    }
    if (has_changed)
        on_changed();
    else
        tell(window);
}

bool invitation_service_t::send(uint32_t user_id, const ipc::invitation_request_t& request) {
    const invitation_t& invitation = request.invitation;
    if (invitation.token.size() != invitation_t::token_size || !invitation.endpoint().is_set() ||
        invitation.is_expired(wall_clock_us()) || !profile_from_text(text_of(request.profile)) ||
        kept_.created.count() >= most_created || kept_.unsent.count() >= most_created ||
        find(kept_.created, invitation.token) != kept_.created.end()) {
        log_write_l4(log_, "nobody can be invited by %S", invitation.describe());
        return false;
    }
    kept_.created.push({invitation, user_id, request.profile});
    invitation_t sent = invitation;
    sent.name = request.owner;
    kept_.unsent.push({sent, event_t::send});
    return true;
}

// From now on it lets nobody in.
bool invitation_service_t::cancel(uint32_t user_id, const invitation_t& invitation) {
    const auto found = find(kept_.created, invitation.token);
    if (found == kept_.created.end() || found->user_id != user_id)
        return false;
    const invitation_t canceled = found->invitation;
    kept_.created.erase(static_cast<uint32_t>(found - kept_.created.begin()));
    drop(kept_.unsent, [&](const auto& news) { return news.invitation == canceled; });
    kept_.unsent.push({canceled, event_t::cancel}); // it may have arrived, though no answer has come
    trace(canceled, connection_trace_kind::invitation_canceled, false);
    return true;
}

bool invitation_service_t::answer(uint32_t user_id, event_t event, const invitation_t& invitation) {
    const auto found = find(kept_.received, invitation.token);
    if (found == kept_.received.end() || found->user_id != user_id)
        return false;
    const invitation_t answered = found->invitation;
    if (std::ranges::none_of(kept_.unsent, [&](const kept_invitations_t::unsent_t& news) {
            return news.invitation == answered && news.event == event;
        }))
        kept_.unsent.push({answered, event});
    if (event == event_t::reject) {
        kept_.received.erase(static_cast<uint32_t>(found - kept_.received.begin()));
        trace(answered, connection_trace_kind::invitation_rejected, false);
    }
    return true;
}

// --- What other computers hear, and say

void invitation_service_t::run() {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    retry_.bind();
    expiry_.bind();
    relay_->add_observer(self);
    relay_->subscribe<client_notification_packet_t>(self);
    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const notice = msg_cast<vorlix_client::notice_msg_t>(*message, *relay_)) {
            if (const auto told = packet_cast<client_notification_packet_t>(notice->packet))
                on_notification(static_cast<uint32_t>(told->receiver), told->data);
            continue;
        }
        if (msg_cast<vorlix_client::connect_msg_t>(*message, *relay_) || msg_cast<changed_msg_t>(*message))
            retries_ = 0;
        if (drop_expired() | give_out())
            on_changed();
        send_all();
    }
    relay_->unsubscribe(*self);
    relay_->remove_observer(*self);
    retry_.unbind();
    expiry_.unbind();
}

// Each with its own answer, since what waits may change meanwhile.
void invitation_service_t::send_all() {
    retry_.cancel();
    const auto waiting = kept_.unsent;
    for (kept_invitations_t::unsent_t news : waiting) {
        if (relay_->state() != vorlix_client::state_t::connected)
            return; // it starts anew with the next connection
        if (!deliver(news))
            continue;
        const auto is_sent = [&](const auto& other) {
            return other.invitation == news.invitation && other.event == news.event;
        };
        if (drop(kept_.unsent, is_sent))
            on_changed();
    }
    if (!kept_.unsent.is_empty())
        retry_.start(std::clamp(retries_++ * retry_step_ms, first_retry_ms, longest_retry_ms));
}

bool invitation_service_t::deliver(kept_invitations_t::unsent_t& news) {
    invitation_t& invitation = news.invitation;
    if (invitation.client_id == 0) {
        vorlix::connect_target_t target;
        if (!relay_->resolve(invitation.endpoint(), target).is_success() || target.id == 0)
            return false;
        invitation.client_id = target.id;
        const auto found = find(kept_.created, invitation.token);
        if (found != kept_.created.end())
            found->invitation.client_id = target.id;
    }
    invitation_packet_t packet;
    packet.data = invitation.token;
    packet.event = news.event;
    packet.number = invitation.expiry;
    packet.text = news.event == event_t::send ? invitation.name : string_t();
    const auto request = make_ref<client_notification_packet_t>();
    request->receiver = invitation.client_id;
    request->data = record_bytes(packet);
    ref_ptr<vorlix::client_notification_response_t> response;
    const result_t result = relay_->request_wait(request, response, answer_ms);
    log_write_l6(
        log_, "%S, %s: %S", invitation.describe(), invitation_status_name(news.event), result.to_string());
    if (result.is_success() && news.event == event_t::send)
        trace(invitation, connection_trace_kind::invitation, false);
    return result.is_success();
}

void invitation_service_t::on_notification(uint32_t sender, const blob_t& data) {
    prot_registry_t records;
    records.add<invitation_packet_t>();
    byte_reader_be_t reader(data);
    const auto packet = packet_cast<invitation_packet_t>(records.read(reader));
    if (packet && sender != 0 && receive(sender, *packet))
        on_changed();
}

bool invitation_service_t::receive(uint32_t sender, const invitation_packet_t& packet) {
    const auto is_his = [&](const auto& entry) {
        return entry.invitation.client_id == sender && entry.invitation.token == packet.data;
    };
    invitation_t invitation;
    invitation.token = packet.data;
    invitation.client_id = sender;
    invitation.name = harmless_line(packet.text, longest_name);
    invitation.expiry = packet.number;
    switch (packet.event) {
    case event_t::send:
        if (!can_be_invited(process_.settings()) || packet.data.size() != invitation_t::token_size ||
            invitation.is_expired(wall_clock_us()) || std::ranges::any_of(kept_.received, is_his) ||
            !has_place_for(sender))
            return false;
        places_.push_back({sender});
        kept_.received.push({invitation});
        trace(invitation, connection_trace_kind::invitation, true);
        return true;
    case event_t::accept:
        return false; // he comes, or doesn't
    case event_t::reject:
        if (!drop(kept_.created, is_his))
            return false;
        trace(invitation, connection_trace_kind::invitation_rejected, true);
        return true;
    case event_t::cancel:
        if (!drop(kept_.received, is_his))
            return false;
        trace(invitation, connection_trace_kind::invitation_canceled, true);
        return true;
    default:
        return false;
    }
}

bool invitation_service_t::has_place_for(uint32_t sender) {
    std::erase_if(places_, [](const place_t& place) { return place.end.left() == 0; });
    const auto kept_of_him = std::ranges::count_if(
        kept_.received, [&](const auto& entry) { return entry.invitation.client_id == sender; });
    return kept_.received.count() < most_received && kept_of_him < most_of_one &&
           places_.size() < most_received &&
           std::ranges::count(places_, sender, &place_t::sender) < most_of_one;
}

bool invitation_service_t::drop_expired() {
    const uint64_t now = wall_clock_us();
    uint64_t next = UINT64_MAX;
    const auto is_over = [&](const auto& entry) {
        const bool is_expired = entry.invitation.is_expired(now);
        if (!is_expired)
            next = std::min(next, entry.invitation.expiry);
        return is_expired;
    };
    const bool has_changed =
        drop(kept_.created, is_over) | drop(kept_.received, is_over) | drop(kept_.unsent, is_over);
    if (next != UINT64_MAX)
        expiry_.start(static_cast<uint32_t>(std::min((next - now) / 1000 + 1, uint64_t{longest_expiry_ms})));
    return has_changed;
}

// --- What follows

// What has come is for who sits there.
bool invitation_service_t::give_out() {
    bool has_changed = false;
    for (kept_invitations_t::received_t& entry : kept_.received) {
        for (const ipc_port_t* const window : windows_) {
            if (entry.user_id == kept_invitations_t::nobody &&
                process_.processes().may_send(window->process(), ipc_sender_t::user_at_screen)) {
                entry.user_id = window->process().user_id;
                has_changed = true;
            }
        }
    }
    return has_changed;
}

void invitation_service_t::on_changed() {
    give_out();
    kept_.save(process_.settings());
    fiber::fiber_run_on(process_.disk(), [&] { (void)process_.settings().save(layer_id_t::service); });
    for (ipc_port_t* const window : windows_)
        tell(*window);
    fiber_->post(make_ref<changed_msg_t>());
}

void invitation_service_t::tell(ipc_port_t& window) const {
    ipc::invitations_t all;
    for (const auto& entry : kept_.created) {
        if (entry.user_id == window.process().user_id)
            all.created.push(entry.invitation);
    }
    for (const auto& entry : kept_.received) {
        if (entry.user_id == window.process().user_id)
            all.received.push(entry.invitation);
    }
    window.send(all);
}

void invitation_service_t::trace(const invitation_t& invitation, connection_trace_kind kind,
                                 bool is_incoming) const {
    if (!process_.settings().is_on("kl.features.trace.connection"))
        return;
    process_.workers().post([is_system_wide = process_.is_system_wide(), invitation, kind, is_incoming] {
        write_connection_trace(
            is_system_wide, invitation.endpoint().to_string(), invitation.client_id, kind, is_incoming);
    });
}

} // namespace app
