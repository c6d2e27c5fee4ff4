#include "session/viewer/input_stream.h"

#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>

#include "base/system/clocks.h"
#include "base/text/utf8.h"
#include "input/key_codes.h"

namespace app {

namespace {

constexpr uint64_t move_pause_ms = 8;
constexpr uint32_t most_coordinate = 0xffff;

// Each button has the bit of its release above that of its press.
constexpr uint32_t presses =
    peer::pointer_t::left_down | peer::pointer_t::right_down | peer::pointer_t::middle_down;
constexpr uint32_t releases = presses << 1;

} // namespace

input_stream_t::input_stream_t(send_t send, callable_t<void()> post_flush)
    : send_(std::move(send)), keys_([this](peer::record_t& record) { this->send(record); }),
      timer_(std::move(post_flush)) {}

void input_stream_t::set_peer(peer::capability_flags_t capabilities, characters_t wanted) {
    capabilities_ = capabilities;
    keys_.set_peer(capabilities, wanted);
}

void input_stream_t::set_allowed(bool controls, bool points) {
    if (controls_ && !controls)
        let_go_all();
    controls_ = controls;
    points_ = points;
}

void input_stream_t::handle_key(const view_key_event_t& event) {
    flush(); // the key is meant for where the pointer is
    if (event.keysym == XKB_KEY_Escape &&
        std::ranges::any_of(guests_, [](pointer_guest_t* guest) { return guest->take_escape(); }))
        return;
    if (!controls_)
        return;
    keys_.handle_key(event);
}

void input_stream_t::handle_pointer(const view_pointer_event_t& event) {
    if (!points_)
        return;
    if (event.buttons || event.wheel) {
        if (controls_)
            keys_.handle_click(event.modifiers);
        return send_pointer(event);
    }
    if (!waiting_ && event.place == last_place_)
        return;
    const uint64_t now = monotonic_ms();
    if (now - last_move_ms_ > move_pause_ms) {
        last_move_ms_ = now;
        return send_pointer(event);
    }
    if (!std::exchange(waiting_, event))
        timer_.start_once(move_pause_ms * 1000);
}

void input_stream_t::flush() {
    if (waiting_)
        send_pointer(*waiting_);
}

void input_stream_t::send_pointer(const view_pointer_event_t& event) {
    waiting_.reset(); // it is older, or this one itself
    last_place_ = event.place;
    pointer_guest_t::event_t shown = {event.place, event.buttons};
    const bool is_release = held_ & (event.buttons & releases) >> 1; // of what is down over there
    if (!is_release &&
        std::ranges::any_of(guests_, [&](pointer_guest_t* guest) { return guest->take_pointer(shown); }))
        return;
    held_ = (held_ | (shown.buttons & presses)) & ~((shown.buttons & releases) >> 1);
    const auto coordinate = [](int value) {
        return static_cast<uint16_t>(std::clamp<int>(value, 0, most_coordinate));
    };
    peer::pointer_t record;
    record.x = coordinate(event.place.x);
    record.y = coordinate(event.place.y);
    record.wheel = event.wheel;
    record.buttons = shown.buttons | (event.wheel ? 0u : uint32_t{peer::pointer_t::no_wheel});
    send(record);
}

void input_stream_t::type(const string_t& text) {
    if (!controls_)
        return;
    if (capabilities_.has(peer::capability_t::string_input)) {
        peer::text_t record;
        record.text = text;
        return send(record);
    }
    for (utf8_iterator_t it(text); it.valid(); it.next()) {
        peer::key_t record;
        record.op = peer::key_t::op_t::character;
        record.code_point = it.current();
        send(record);
        record.flags = peer::key_t::release;
        send(record);
    }
}

void input_stream_t::press_extra_key(uint16_t key, bool is_down) {
    if (!controls_ || is_down == (key == extra_key_))
        return;
    peer::key_t record;
    if (const uint16_t held = std::exchange(extra_key_, is_down ? key : uint16_t{})) {
        record.key = held;
        record.flags = peer::key_t::release;
        send(record);
    }
    if (is_down) {
        record.key = key;
        record.flags = 0;
        send(record);
    }
}

void input_stream_t::press_ctrl_alt_del() {
    peer::ctrl_alt_del_t record;
    send(record);
}

void input_stream_t::release() {
    flush();
    for (pointer_guest_t* const guest : guests_)
        guest->let_go();
    let_go_all();
}

void input_stream_t::let_go_all() {
    keys_.release_keys();
    press_extra_key(extra_key_, false);
    for (uint32_t button = 1; held_; button <<= 1) {
        if (held_ & button)
            send_pointer({.place = last_place_, .buttons = button << 1});
    }
}

void input_stream_t::send(peer::record_t& record) {
    if (dumps_ && record.is<peer::key_t>()) {
        const auto& key = static_cast<const peer::key_t&>(record);
        log_write_l6(log_, "%s %s", key_code_name(key.key), key.flags & peer::key_t::release ? "up" : "down");
    }
    record.set_sub_id(number_++);
    send_(record);
}

} // namespace app
