#pragma once

#include "config/setting.h"
#include "ui/application.h"
#include "ui/main/own_address.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/timer.h"

namespace app {

// Two groups: how this computer is reached, and where to go.
//
//   | Your Address
//   | [ 123 456 789                        ]
//   | Your device can be reached at this address.
//   | Invite via email...
//
//   | Remote Device
//   | [                                    ]
//   |                               [Connect]
class first_page_t : public column_t {
public:
    // `call` is for the address in the second one's field.
    first_page_t(application_t& application, callable_t<void()> call);
    ~first_page_t() override;

    entry_t& address() { return address_; }
    void refresh(); // looks up again how this computer is reached

private:
    void refresh_if_seen(); // for who has no relay: nobody tells that a network has come
    void copy_address();
    void copy_invitation();
    void invite();

    application_t& application_;
    config_store_t& settings_;
    setting_t<bool> may_accept_{settings_, layer_id_t::none, "kl.features.accept"};
    setting_t<bool> shows_own_{settings_, layer_id_t::user, "kl.roster.adv_view"};
    setting_t<bool> may_connect_{settings_, layer_id_t::none, "kl.features.connect"};
    setting_t<bool> shows_connect_{settings_, layer_id_t::user, "kl.ui.show_connect_group"};
    own_address_t own_;

    menu_t share_menu_;
    entry_t own_address_{{.is_read_only = true, .font = "DejaVu Sans 12"}};
    label_t own_help_;
    row_t invitation_;
    label_t copied_; // says so, where no mail program starts
    column_t own_group_;
    entry_t address_;
    column_t connect_group_;
    ui_timer_t clock_{{this, &first_page_t::refresh_if_seen}};
    msg_port_t port_;
    config_observer_t observer_; // the last member: its calls use the others
};

} // namespace app
