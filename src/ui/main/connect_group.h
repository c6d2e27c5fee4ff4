#pragma once

#include "ui/main/call_buttons.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/texts.h"

namespace app {

// "Remote Device": whom to call. Its cross leaves the title, which opens it again.
//
//   | Remote Device ?                    x
//   | Please enter the address of the remote device.
//   | [                                    ]
//   |                        [VPN] [Connect]
class connect_group_t final : public column_t {
public:
    connect_group_t(application_t& application, callable_t<void()> call,
                    callable_t<void(uint32_t channels)> call_for);
    entry_t& address() { return address_; }
    void refresh();

private:
    void set_open(bool on);

    setting_t<bool> may_connect_, is_open_;
    entry_t address_{{.hint = tr("kl.main_bar.enter_address"), .font = "DejaVu Sans 12"}};
    call_buttons_t more_;
    icon_button_t close_;
    std::unique_ptr<row_t> open_group_, closed_group_;
};

} // namespace app
