#pragma once

#include <cstdint>
#include <optional>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/system/geometry.h"
#include "base/threads/timers.h"
#include "input/key_composer.h"
#include "input/pointer_guest.h"
#include "protocol/peer/records.h"

namespace app {

// A pointer event as a window gets it.
struct view_pointer_event_t {
    point_t place;          // in the picture
    uint32_t buttons = 0;   // peer::pointer_t::buttons_t that go down or up with it
    int16_t wheel = 0;      // 300 for a step; above 0 is up
    uint32_t modifiers = 0; // X's, that are on
};

// The viewer's keyboard and pointer: makes one numbered row of records of what he does, and knows what he
// holds down, so that nothing stays down over there. It belongs to the thread of the windows.
class input_stream_t {
public:
    using send_t = callable_t<void(const peer::record_t& record)>;
    // `post_flush` has flush() called on that thread; it runs on another one.
    input_stream_t(send_t send, callable_t<void()> post_flush);

    void set_peer(peer::capability_flags_t capabilities, characters_t wanted);
    void set_guests(std::vector<pointer_guest_t*> guests) { guests_ = std::move(guests); }
    // Whether he may control the other computer, or at least point there. Once he may not control it, all
    // that he holds is let go.
    void set_allowed(bool controls, bool points);

    void set_dump(bool on) { dumps_ = on; } // has the log name his keys, but never characters

    void handle_key(const view_key_event_t& event);
    // Of moves alone, one in 8 ms leaves; the last one always does.
    void handle_pointer(const view_pointer_event_t& event);
    void type(const string_t& text);
    // A key_code_t that no keyboard here has. One of them is down at a time.
    void press_extra_key(uint16_t key, bool is_down);
    void press_ctrl_alt_del(); // also while he may not control
    void release();            // all keys and buttons that are down
    void flush();              // the last move

private:
    void send_pointer(const view_pointer_event_t& event);
    void let_go_all();
    void send(peer::record_t& record);

    const log_source_t log_{"view input"};
    const send_t send_;
    key_composer_t keys_;
    peer::capability_flags_t capabilities_;
    std::vector<pointer_guest_t*> guests_;
    bool controls_ = false;
    bool points_ = false;
    bool dumps_ = false;
    uint8_t number_ = 0; // of the next record
    uint32_t held_ = 0;  // buttons, each by the bit with which it went down
    uint16_t extra_key_ = 0;
    uint64_t last_move_ms_ = 0;
    point_t last_place_{-1, -1};
    std::optional<view_pointer_event_t> waiting_;
    posix_timer_t timer_;
};

} // namespace app
