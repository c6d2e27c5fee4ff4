#pragma once

#include "ipc/service_port.h"
#include "ui/settings/page.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/timer.h"

namespace app {

// Switches the second factor on: shows a new key, and waits until the user's authenticator makes the right
// codes from it. Nobody else learns the key.
class two_factor_dialog_t final : public dialog_t {
public:
    // The call comes when the dialog has gone, with the key; without one, the user has changed his mind.
    two_factor_dialog_t(const settings_place_t& place, callable_t<void(const blob_t& key)> answered);
    void grab_focus() override; // for the code

private:
    void on_typed();
    void ask_time();
    void check_code(uint64_t time_us);
    void accept();
    void answer(const blob_t& key);

    const blob_t key_;
    const callable_t<void(const blob_t&)> answered_;
    uint32_t changes_ = 0; // of the code
    entry_t shown_key_;
    entry_t code_{{}, {this, &two_factor_dialog_t::accept}};
    button_t enable_;
    button_t cancel_;
    ui_timer_t patience_; // with the service
    service_port_t service_;
};

} // namespace app
