#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/names.h"
#include "base/text/string.h"
#include "base/threads/msg_loop.h"

struct _XDisplay; // "Display" and "XEvent" of Xlib, whose header brings macros such as None and Bool
union _XEvent;

namespace app {

// The Xlib connection of a process, with the thread "x11" that makes every request on it and hears its
// events:
//
//   x_dispatcher_t x11;                                         // the display that DISPLAY names
//   x11.select_input(x11.root_window(), PropertyChangeMask);
//   x11.add_handler(PropertyNotify, {this, &title_watch_t::on_property});
//   x11.send([&] { XQueryPointer(x11.display(), ...); });       // on "x11", from any thread
//
// When the X server goes, the process ends. All but send(), post() and the watches of the loop may be called
// on any thread without a lock, and have taken effect when they return.
class x_dispatcher_t final : public msg_loop_t {
public:
    using event_handler_t = callable_t<void(_XEvent&)>;

    explicit x_dispatcher_t(const string_t& display_name = {}); // raises x11_exception_t where there is none
    ~x_dispatcher_t() override;

    _XDisplay* display() const { return display_; }
    unsigned long root_window() const { return root_window_; }
    int xinput_opcode() const { return xinput_opcode_; } // of XInput2 events; -1 where the server has none

    // An extension's event type is its event base and the event's own number. The handlers of a type run on
    // "x11", in the order in which they were added. A GenericEvent, as XInput2 has them, comes with its data
    // in event.xcookie.data, which stays the dispatcher's.
    void add_handler(int event_type, event_handler_t handler);
    void remove_handler(int event_type, const void* bound_object);

    // On "x11": all events of this type that the server has sent reach their handlers now, before what else
    // waits.
    void catch_up(int event_type);

    // The numbers in a property of the root window, by the atoms of its name and its type. None where there
    // is no such property.
    std::vector<unsigned long> root_property(unsigned long name, unsigned long type, bool deletes = false);

    // Have events sent, beside those that others have selected. Nobody can take his own back: the others'
    // would go with them.
    void select_input(unsigned long window, long event_mask);
    // Events of XInput2 at the root window: of the master devices only, or of all that there are. Changes of
    // the devices themselves (XI_HierarchyChanged) always come for all.
    void select_xi_event(int event_type, bool masters_only);

private:
    struct handler_t {
        int event_type;
        event_handler_t call;
        bool is_removed = false;
    };

    void on_wait(bool begins) override;
    void pump();
    void dispatch(_XEvent& event);

    log_source_t log_{"x11"};
    _XDisplay* display_ = nullptr;
    unsigned long root_window_ = 0;
    int xinput_opcode_ = -1;
    fd_waitable_t connection_;

    // Only "x11" touches what follows.
    std::vector<std::shared_ptr<handler_t>> handlers_;
    std::array<uint32_t, 2> xi_masks_{}; // of all devices, and of the masters
};

// Has the log tell of X errors, which change nothing else. A dispatcher does so for its process; who starts
// GTK does it again afterwards, since GTK puts a handler of its own there.
void log_x_errors();

// What becomes of a process whose X server has gone: it ends at once. Neither destructors nor exit handlers
// run, since they would wait for the server.
[[noreturn]] void end_without_x_server();

} // namespace app
