#include "channels/clipboard.h"

namespace app {

using peer::clipboard_payload_t;

namespace {

constexpr uint8_t only_key = 1; // an older one that still waits gives way to the newer

} // namespace

clipboard_t::clipboard_t(feature_session_t& session, local_clipboard_t& desktop)
    : session_feature_t({permission_id_t::clipboard}), session_(session), desktop_(desktop),
      ui_(session.process().ui), strand_(session.strand()) {
    if (session.side() == session_side_t::viewer)
        choice_.emplace(session.choices(), "kl.session.sync_clipbrd", "kl.security.frontend_clipboard");
    work_.start("clipboard");
    ui_.open();
    strand_.open();
}

clipboard_t::~clipboard_t() {
    ui_.close();
    strand_.close();
    ++sent_;
    ++received_;
    work_.stop();
    take_back();
    watch(false);
}

void clipboard_t::on_stage(stage_t stage, result_t /*reason*/) {
    if (stage == stage_t::ended)
        ui_.post({this, &clipboard_t::take_back});
}

// The host loses what the viewer has brought. The viewer keeps what he has.
void clipboard_t::take_back() {
    if (const auto brought = std::exchange(brought_, std::nullopt);
        brought && session_.side() == session_side_t::host)
        desktop_.clear(*brought);
}

// --- Whether anything passes

std::optional<bool> clipboard_t::choice(permission_id_t permission) const {
    return choice_ && permission == permission_id_t::clipboard ? std::optional(choice_->get()) : std::nullopt;
}
void clipboard_t::choose(permission_id_t permission, bool on) {
    if (choice_ && permission == permission_id_t::clipboard)
        choice_->set(on);
}

// The other end may say what it wants: this one asks itself, and at each step.
bool clipboard_t::may_pass() const {
    return session_.permission_state(permission_id_t::clipboard).is_active() && (!choice_ || choice_->get());
}

void clipboard_t::set_active(bool on) {
    if (!on) {
        ++sent_;
        ++received_;
        waiting_ = nullptr;
    }
    ui_.post([this, on] { watch(on); });
}

void clipboard_t::watch(bool on) {
    if (std::exchange(is_watching_, on) == on)
        return;
    if (!on)
        return desktop_.remove(*this);
    is_changing_ = false;
    early_.reset();
    unseen_ = 0; // another process may be at the other end now
    last_ = {};
    desktop_.add(*this);
}

// --- From here

void clipboard_t::on_copied(const copied_t& copied) {
    is_changing_ = false;
    const std::optional<arrival_t> early = std::exchange(early_, std::nullopt);
    const ref_ptr<local::route_t> route = session_.route();
    const bool is_from_there = !copied.origin.is_empty() && route && copied.origin == route->fingerprint;
    const bool is_new = copied.kind != copied_t::nothing && copied.id != last_ && !is_from_there;
    if (is_from_there) {
        last_ = copied.id;
        unseen_ = 0;
    }
    if (!is_new || !may_pass()) {
        if (early)
            receive(*early);
        return;
    }
    if (early) { // that was copied before
        turn_ = std::max(turn_, early->turn);
        answer(early->turn);
    }
    send(copied);
}

void clipboard_t::send(const copied_t& copied) {
    last_ = copied.id;
    unseen_ = ++turn_;
    work_.post([this, copied, turn = turn_, number = ++sent_] {
        const ref_ptr<clipboard_payload_t> payload = pack(copied, [&] { return number == sent_; });
        if (!payload) // too large, or there is a newer one
            return ui_.post([this, turn] {
                if (turn == unseen_)
                    unseen_ = 0;
            });
        payload->turn = turn;
        strand_.post([this, payload, number] {
            if (number != sent_)
                return;
            waiting_ = payload;
            send_waiting();
        });
    });
}

void clipboard_t::send_waiting() {
    if (!waiting_ || !session_.has_room(waiting_->channel()))
        return;
    const ref_ptr<clipboard_payload_t> payload = std::exchange(waiting_, nullptr);
    if (!may_pass())
        return;
    log_write_l6(log_, "sends %u bytes", payload->size);
    session_.send(*payload, only_key);
}

// --- From there

std::vector<record_handler_t> clipboard_t::peer_handlers() {
    return {record_handler<clipboard_payload_t>(this, &clipboard_t::on_payload)};
}

void clipboard_t::on_payload(const ref_ptr<clipboard_payload_t>& payload) {
    if (!may_pass())
        return log_write_l6(log_, "%u bytes come without the right to it", payload->size);
    if (payload->flags == clipboard_payload_t::seen)
        return ui_.post([this, turn = payload->turn] {
            if (turn >= unseen_)
                unseen_ = 0;
        });
    log_write_l6(log_, "%u bytes come", payload->size);
    work_.post([this, payload, number = ++received_] {
        const std::optional<copied_t> copied = unpack(*payload, [&] { return number == received_; });
        if (!copied)
            return answer(payload->turn);
        ui_.post([this, arrival = arrival_t{*copied, payload->turn}, number] {
            if (number == received_)
                receive(arrival);
        });
    });
}

void clipboard_t::receive(const arrival_t& arrival) {
    if (!is_watching_ || !may_pass())
        return;
    if (is_changing_) {
        early_ = arrival;
        return;
    }
    copied_t copied = arrival.copied;
    const bool has_crossed = unseen_ != 0 && arrival.turn != 0;
    const bool is_older = arrival.turn < turn_ || (arrival.turn == turn_ && last_ < copied.id);
    turn_ = std::max(turn_, arrival.turn);
    if (has_crossed && is_older) {
        log_write_l6(log_, "what comes is older than what goes");
        return answer(arrival.turn);
    }
    ++sent_; // what hasn't left yet is older
    strand_.post([this] { waiting_ = nullptr; });
    answer(arrival.turn);
    unseen_ = 0;
    last_ = copied.id;
    brought_ = copied.id;
    if (const ref_ptr<local::route_t> route = session_.route())
        copied.origin = route->fingerprint;
    desktop_.put(copied);
}

// It leaves behind what has been sent before.
void clipboard_t::answer(uint32_t turn) {
    if (turn != 0)
        strand_.post([this, turn] {
            clipboard_payload_t seen;
            seen.turn = turn;
            session_.send(seen, 0);
        });
}

} // namespace app
