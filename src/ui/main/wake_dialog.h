#pragma once

#include "roster/addresses.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/timer.h"

namespace app {

// Has a computer switched on, for as long as it is there.
class wake_dialog_t final : public dialog_t {
public:
    // The call comes once: success when the computer is there. It may delete the dialog, and so may the one
    // for the user who doesn't want to wait.
    wake_dialog_t(addresses_t& addresses, const string_t& address, callable_t<void(result_t)> ended,
                  callable_t<void()> canceled);

private:
    void show_time();

    const uint64_t begin_ms_;
    label_t time_;
    ui_timer_t clock_{1000, {this, &wake_dialog_t::show_time}};
    const std::unique_ptr<waking_t> waking_;
};

} // namespace app
