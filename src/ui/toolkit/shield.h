#pragma once

#include "ui/toolkit/layout.h"
#include "ui/toolkit/timer.h"

namespace app {

// Before what comes unasked. Whoever writes or clicks at that moment means something else: his next key would
// decide what he hasn't read. So the shield takes all keys and clicks until there has been none for half a
// second.
//
//   shield_t shield_{question_};
//   shield_.raise();               // the question has just come
//
// Whoever writes in a field beside it goes on there.
class shield_t : public container_t {
public:
    explicit shield_t(child_t content);
    void raise(callable_t<void()> lowered = {}); // which is told when the content takes them
    bool is_up() const { return is_up_; }

private:
    bool on_input(GdkEvent* event);
    void lower();

    bool is_up_ = false;
    callable_t<void()> lowered_;
    ui_timer_t quiet_{{this, &shield_t::lower}};
};

// Whether a key or click of the user is being handled: what it opens, he has asked for.
bool is_asked_for();

} // namespace app
