#pragma once

#include <cstdint>
#include <map>

#include "base/containers/callable.h"
#include "base/errors/log.h"
#include "base/names.h"
#include "input/compose_keys.h"
#include "input/dead_key_table.h"
#include "protocol/peer/records.h"

namespace app {

// A key event as a window gets it.
struct view_key_event_t {
    uint8_t keycode = 0; // X's, "hardware_keycode"
    uint32_t keysym = 0; // under the event's modifiers and layout, "keyval"
    uint32_t state = 0;  // all of X's modifiers, as they were before it
    bool is_down = true;
    uint32_t time = 0;     // of the X server
    bool has_place = true; // false where the keycode only stands for the keysym, see borrowed_keys_t
};

// Which keys arrive as the characters that they write here.
enum class characters_t {
    none,    // all keys stand for their place on the keyboard, whatever they do here
    accents, // the keyboards are alike, but one of them may let an accent wait for its letter
    all,     // they differ
};

// The viewer's half of the keyboard: makes the records of what he types.
//
//   key_composer_t keys([&](peer::record_t& record) { session.send_numbered(record); });
//   keys.set_peer(session.peer_program().capabilities, characters_t::all);
//   keys.handle_key(event);                                       // for each event of the window
//   keys.release_keys();                                          // the window loses the focus
//
//   a dead key and what follows    a character, unless the session wants none; so does a Compose key
//   a dead key in a command        the key itself, as for Alt + ^
//   a key that has a character     key and character, where the session wants this one
//   AltGr                          nothing, but its characters: it may be Alt there
//   a key that has none            the key that does the same on a usual keyboard: also Caps Lock, where it
//                                  has been made a Control key
//   a key that only acts here      nothing: Space, where Super + Space changes his layout. But Alt and Super
//                                  get a touch of Control then, or they would open a menu there
//
// A key goes up as it went down, whatever modifiers have changed since. One that goes down while a modifier
// is on of which the other computer hasn't heard, takes it along: it was pressed in another window, or on the
// screen. It belongs to one thread.
class key_composer_t {
public:
    // Each record comes without a number, in the order in which it has to leave.
    using send_t = callable_t<void(peer::record_t& record)>;
    explicit key_composer_t(send_t send) : send_(std::move(send)) {}

    // What the session wants may change at any time.
    void set_peer(peer::capability_flags_t capabilities, characters_t wanted);

    void handle_key(const view_key_event_t& event);
    void handle_click(uint32_t state); // takes the modifiers along that are on
    void release_keys();               // all that are down, and forgets a dead key

private:
    struct sent_t {
        peer::key_t::op_t op = peer::key_t::op_t::key;
        uint16_t key = 0;
        char32_t character = 0;
        uint32_t modifier = 0; // that the key holds here
    };
    dead_key_table_t::result_t compose(uint32_t keysym, uint32_t& character);
    uint16_t key_of(const view_key_event_t& event, bool is_by_place) const;
    void press(const view_key_event_t& event);
    void take_modifiers(uint32_t state); // those that are on
    void drop_modifiers(uint32_t modifiers);
    void keep_menus_shut();
    void press(uint8_t keycode, const sent_t& sent);
    void send(const sent_t& sent, bool is_down);

    const log_source_t log_{"key composer"};
    const send_t send_;
    bool has_keys_ = true; // or only virtual keys
    bool has_characters_ = false;
    bool is_by_place_ = false;
    characters_t wanted_ = characters_t::none;
    dead_key_table_t dead_keys_;
    compose_keys_t compose_keys_;
    std::map<uint8_t, sent_t> down_; // by X keycode, and modifiers without a key by their number below 8
    uint16_t locks_ = 0;             // as they were at the last event
};

} // namespace app
