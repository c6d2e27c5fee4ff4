#pragma once

#include <cstdint>
#include <vector>

#include "base/names.h"
#include "base/system/geometry.h"
#include "protocol/record_handlers.h"

namespace app {

// A feature that has a use of its own for a viewer's pointer: a pen and the board on which it draws, or an
// arrow that shows where he points. At the viewer's end it is asked before his pointer and keys leave, on the
// thread of the windows; on the computer that is seen before they are played, on "x11".
class pointer_guest_t {
public:
    struct event_t {
        point_t place;        // in the picture, or on the X screen
        uint32_t buttons = 0; // peer::pointer_t::buttons_t that go down or up with it
    };

    // Whether it keeps the event for itself. It may also only take the buttons out of it.
    virtual bool take_pointer(event_t& /*event*/) { return false; }
    virtual bool take_escape() { return false; } // the key, as it goes down or up
    virtual void let_go() {} // some of what he does has been lost: whatever he has begun is over

    // The viewer's: whether his pointer is of use over there, though he may not control the other computer.
    virtual bool wants_pointer() const { return false; }

    // Over there: what nobody has kept. `is_played`: the real pointer has followed it.
    virtual void on_pointer(const event_t& /*event*/, bool /*is_played*/) {}
    // Records that have their place among his keys and moves. They are handled in that order, on "x11".
    virtual std::vector<record_handler_t> input_handlers() { return {}; }

protected:
    ~pointer_guest_t() = default;
};

} // namespace app
