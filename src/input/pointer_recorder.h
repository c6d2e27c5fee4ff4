#pragma once

#include "base/containers/callable.h"
#include "base/names.h"
#include "display/x_dispatcher.h"

namespace app {

// Tells of each move of the pointer, also when a program has moved it: of that, XInput2 has no event that
// reaches everybody. The X server's RECORD extension has, on a connection of its own; without it, nothing is
// told.
class pointer_recorder_t {
public:
    pointer_recorder_t(x_dispatcher_t& x11,
                       callable_t<void()> on_move); // made, called and destroyed on "x11"
    ~pointer_recorder_t();
    pointer_recorder_t(const pointer_recorder_t&) = delete;
    pointer_recorder_t& operator=(const pointer_recorder_t&) = delete;

private:
    x_dispatcher_t& x11_;
    callable_t<void()> on_move_;
    _XDisplay* connection_ = nullptr;
    unsigned long context_ = 0;
    fd_waitable_t readable_;
};

} // namespace app
