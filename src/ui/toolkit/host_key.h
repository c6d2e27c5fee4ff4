#pragma once

#include "ui/toolkit/gtk_types.h"
#include "ui/toolkit/timer.h"

namespace app {

// Control and Alt, and nothing beside them, let go: they bring the keyboard back to this window, as in
// viewers of virtual machines, wherever in the window it has been.
class host_key_t {
public:
    explicit host_key_t(callable_t<void()> used) : used_(std::move(used)) {}

    void handle(const GdkEventKey* event); // all that the window gets
    void forget();                         // the window manager has taken the key beside them

private:
    void use();

    const callable_t<void()> used_;
    uint32_t held_ = 0;       // of these two, as GDK's masks
    uint32_t pressed_at_ = 0; // the second one, by the X server's clock
    ui_timer_t sticky_{{this, &host_key_t::use}};
};

} // namespace app
