#pragma once

#include "ui/main/own_address.h"
#include "ui/main/page.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/timer.h"

namespace app {

// "Your Address": how this computer is reached, and all by which its user gets others to do so.
//
//   | Your Address                       ?
//   | [ (picture) 123 456 789              ]
//   | Your device can be reached at this address.
//   | Invite via email...
class own_address_group_t final : public column_t {
public:
    enum class place_t { page, left_column };
    own_address_group_t(page_frame_t& frame, place_t place);
    ~own_address_group_t() override;

    void refresh(); // looks up again how this computer is reached

private:
    std::vector<menu_item_t> menu_items(page_frame_t& frame);
    void refresh_if_seen(); // for who has no relay: nobody tells that a network has come
    void load_picture();
    void copy_address();
    void copy_invitation();
    void invite();

    application_t& application_;
    config_store_t& settings_;
    setting_t<bool> shows_id_{settings_, layer_id_t::user, "kl.ui.alias_or_id"};
    own_address_t own_;
    picture_t picture_;

    menu_t menu_;
    entry_t address_{{.is_read_only = true, .font = "DejaVu Sans 12"}};
    label_t help_;
    row_t invitation_{{.spacing = 5}};
    label_t copied_; // says so, where no mail program starts
    ui_timer_t clock_{{this, &own_address_group_t::refresh_if_seen}};
    msg_port_t port_;
    msg_port_t workers_;         // read the picture
    config_observer_t observer_; // the last members: their calls use the others
    config_observer_t picture_observer_;
};

} // namespace app
