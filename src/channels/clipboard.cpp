#include "channels/clipboard.h"

#include "base/system/clocks.h"
#include "base/system/user.h"

namespace app {

using peer::clipboard_payload_t;

namespace {

constexpr uint64_t quiet_us = 300'000;
constexpr uint8_t only_key = 1; // an older one that still waits gives way to the newer

// What an end tells that it holds after files were copied there, or another viewer has brought something:
// more than the other one could send.
constexpr copied_t::id_t files_id = {.size = UINT32_MAX, .hash = 0};

} // namespace

clipboard_t::clipboard_t(feature_session_t& session, local_clipboard_t& desktop)
    : session_feature_t({permission_id_t::clipboard, permission_id_t::clipboard_files}), session_(session),
      desktop_(desktop), quiet_([this] {
          ui_.post({this, &clipboard_t::on_quiet});
      }),
      ui_(session.process().ui), strand_(session.strand()), files_(session, desktop) {
    if (session.side() == session_side_t::viewer) {
        choice_.emplace(session.choices(), "kl.session.sync_clipbrd", "kl.security.frontend_clipboard");
        file_choice_.emplace(
            session.choices(), "kl.session.sync_clipbrd_files", "kl.security.frontend_clipboard_files");
    }
    work_.start("clipboard");
    ui_.open();
    strand_.open();
}

clipboard_t::~clipboard_t() {
    quiet_.stop();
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
        ui_.post([this] {
            take_back();
            files_.take_back();
        });
}

// The host loses what the viewer has brought. The viewer keeps what he has.
void clipboard_t::take_back() {
    if (const auto brought = std::exchange(brought_, std::nullopt);
        brought && session_.side() == session_side_t::host)
        desktop_.clear(*brought);
}

// --- Whether anything passes

// On a login screen nobody has files.
bool clipboard_t::offers(permission_id_t permission) const {
    return permission == permission_id_t::clipboard || session_.side() == session_side_t::viewer ||
           !is_system_user();
}

std::optional<bool> clipboard_t::choice(permission_id_t permission) const {
    if (permission == permission_id_t::clipboard && choice_)
        return choice_->get();
    if (permission == permission_id_t::clipboard_files && file_choice_)
        return file_choice_->get();
    return {};
}
void clipboard_t::choose(permission_id_t permission, bool on) {
    if (choice_ && permission == permission_id_t::clipboard) {
        if (on)
            file_choice_->end_for_now(); // windows have one switch for all that is copied
        choice_->set(on);
    }
    if (file_choice_ && permission == permission_id_t::clipboard_files)
        file_choice_->set(on);
    strand_.post({this, &clipboard_t::update});
}

void clipboard_t::keep(bool all, bool files) {
    if (all)
        choice_->set_for_now(false);
    if (files)
        file_choice_->set_for_now(false);
}

// The other end may say what it wants: this one asks itself, and at each step.
bool clipboard_t::may_pass(permission_id_t permission) const {
    return session_.permission_state(permission).is_active() && choice(permission).value_or(true);
}

void clipboard_t::set_active(bool on) {
    is_active_ = on;
    update();
}

void clipboard_t::update() {
    const bool has_right = is_active_ && session_.permission_state(permission_id_t::clipboard).is_active();
    if (std::exchange(has_right_, has_right) != has_right) {
        if (!has_right) {
            has_turns_ = false; // another program may follow
            ++sent_;
            ++received_;
            waiting_ = nullptr;
        }
        ui_.post([this, has_right] { watch(has_right); });
    }
    files_.set_on(has_right && may_pass() && may_pass(permission_id_t::clipboard_files));
}

void clipboard_t::on_line_changed() {
    send_waiting();
    files_.on_line_changed();
}

void clipboard_t::watch(bool on) {
    if (std::exchange(is_watching_, on) == on)
        return;
    if (!on)
        return desktop_.remove(*this);
    is_changing_ = false;
    early_.reset();
    unseen_ = 0; // another process may be at the other end now
    held_ = {};
    has_crossed_ = false;
    last_ = {};
    is_replaced_ = false;
    desktop_.add(*this);
}

// --- From here

void clipboard_t::on_copied(const copied_t& copied) {
    // Another viewer's is for the user here alone, also when a clipboard manager takes it over.
    if (copied.kind != copied_t::nothing && copied.id == others_ && monotonic_ms() - others_ms_ < takeover_ms)
        return on_copied({});
    is_changing_ = false;
    if (copied.kind == copied_t::files) {
        strand_.post({this, &clipboard_t::update});
        drop_unsent();
        last_ = {};          // the text before them may be copied once more
        tell_held(files_id); // there, too, also where no files may come
    }
    files_.on_copied(copied);
    const bool can_go = copied.kind == copied_t::text || copied.kind == copied_t::picture;
    held_ = can_go ? copied : copied_t();
    const std::optional<arrival_t> early = std::exchange(early_, std::nullopt);
    const bool is_from_there = files_.is_from_there(copied);
    if (is_from_there) {
        last_ = copied.id;
        unseen_ = 0;
    }
    if (has_crossed_)
        quiet_.start_once(quiet_us);
    const bool is_there = copied.id == last_ && !is_replaced_;
    if (!can_go || is_there || is_from_there || !may_pass()) {
        if (early)
            receive(*early);
        return;
    }
    if (early) { // that was copied before
        turn_ = std::max(turn_, early->turn);
        answer(early->turn);
        note_crossing();
    }
    send(copied);
}

// What this session's viewer has copied before may come once more.
void clipboard_t::on_put(const copied_t& copied) {
    const bool is_from_there = files_.is_from_there(copied);
    held_ = is_from_there && copied.kind != copied_t::files ? copied : copied_t(); // the others can't be sent
    if (is_from_there)
        return;
    others_ = copied.id;
    others_ms_ = monotonic_ms();
    tell_held(files_id);
}

void clipboard_t::send(const copied_t& copied) {
    last_ = copied.id;
    is_replaced_ = false;
    unseen_ = ++turn_;
    work_.post([this, copied, turn = turn_, number = ++sent_] {
        const ref_ptr<clipboard_payload_t> payload = pack(copied, [&] { return number == sent_; });
        if (!payload) // too large, or there is a newer one
            return forget(turn);
        payload->turn = turn;
        strand_.post([this, payload, number] {
            if (number != sent_)
                return forget(payload->turn);
            waiting_ = payload;
            send_waiting();
        });
    });
}

// What hasn't left yet gives way to something newer.
void clipboard_t::drop_unsent() {
    ++sent_;
    strand_.post([this] {
        if (const auto payload = std::exchange(waiting_, nullptr))
            forget(payload->turn);
    });
}

// The other end has seen it, or never will.
void clipboard_t::forget(uint32_t turn) {
    ui_.post([this, turn] {
        if (turn >= unseen_)
            unseen_ = 0;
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
    const auto pass = [this](const auto& record) {
        update();
        files_.take(record);
    };
    return {record_handler<clipboard_payload_t>(this, &clipboard_t::on_payload),
            record_handler<peer::copied_files_t>(pass),
            record_handler<peer::copied_file_request_t>(pass),
            record_handler<peer::copied_file_t>(pass)};
}

void clipboard_t::on_payload(const ref_ptr<clipboard_payload_t>& payload) {
    has_turns_ |= payload->turn != 0;
    if (!may_pass())
        return log_write_l6(log_, "%u bytes come without the right to it", payload->size);
    if (payload->flags == clipboard_payload_t::seen)
        return work_.post([this, turn = payload->turn] { forget(turn); }); // behind what came before it
    if (payload->flags == clipboard_payload_t::holds)
        return work_.post([this, id = copied_t::id_t{payload->size, payload->turn}] {
            ui_.post([this, id] { compare(id); });
        });
    log_write_l6(log_, "%u bytes come", payload->size);
    ui_.post([this] { files_.on_other_content(); });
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
    answer(arrival.turn);
    if (has_crossed) {
        note_crossing();
        if (is_older)
            return log_write_l6(log_, "what comes is older than what goes");
    }
    drop_unsent();
    unseen_ = 0;
    last_ = copied.id;
    is_replaced_ = false;
    brought_ = copied.id;
    held_ = copied;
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

// --- After two copies have crossed

void clipboard_t::note_crossing() {
    has_crossed_ = true;
    quiet_.start_once(quiet_us);
}

void clipboard_t::on_quiet() {
    if (!std::exchange(has_crossed_, false) || held_.kind == copied_t::nothing || is_changing_)
        return;
    tell_held(held_.id);
}

void clipboard_t::tell_held(const copied_t::id_t& id) {
    strand_.post([this, id] {
        clipboard_payload_t holds;
        holds.flags = clipboard_payload_t::holds;
        holds.size = id.size;
        holds.turn = id.hash;
        if (has_turns_ && may_pass())
            session_.send(holds, 0);
    });
}

void clipboard_t::compare(const copied_t::id_t& theirs) {
    is_replaced_ |= theirs == files_id;
    if (held_.kind != copied_t::nothing && theirs < held_.id && !is_changing_ && is_watching_ && may_pass())
        send(held_);
}

} // namespace app
