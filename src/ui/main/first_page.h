#pragma once

#include "ui/main/connect_group.h"
#include "ui/main/contact_section.h"
#include "ui/main/install_status.h"
#include "ui/main/own_address_group.h"
#include "ui/messages/message_tile.h"
#include "ui/toolkit/tile_box.h"

namespace app {

// How this computer is reached, and whom its user calls:
//
//   | Your Address     |  | Remote Device    |  | Status |
//   | Set password |  | What's new |  | messages |
//   Discovered ...
//   Favorites ...
//   Recent Sessions ...
//
// The user may have his address and the status in a column at the left, too.
class first_page_t final : public column_t {
public:
    // `call` is for the address in the field, which gets that of the computer that is `selected`.
    first_page_t(page_frame_t& frame, contacts_t& contacts, callable_t<void()> call,
                 callable_t<void(uint32_t channels)> call_for,
                 callable_t<void(const string_t& address)> selected);
    ~first_page_t() override;

    connect_group_t& connect_group() { return connect_group_; }
    dialog_area_t& dialogs() { return dialogs_; }
    bool has_dialog() const { return dialogs_.has_dialog() || actions_.is_writing(); }
    void refresh();       // looks up again how this computer is reached
    void show_contacts(); // they have changed

private:
    void place_own();
    void show_neighbours();

    page_frame_t& frame_;
    config_store_t& settings_;
    contacts_t& contacts_;

    std::optional<own_address_group_t> own_;
    std::optional<install_status_t> status_;
    std::optional<bool> has_column_;
    connect_group_t connect_group_;
    std::unique_ptr<widget_t> password_, news_;
    std::vector<std::unique_ptr<message_tile_t>> messages_; // of the relay network
    tile_box_t tiles_;
    column_t left_column_, content_{{.spacing = 10, .border = 10, .panel = {.background = page_grey}}};

    dialog_area_t dialogs_;
    entry_actions_t actions_;
    contact_section_t nearby_, favorites_, recent_;
    std::unique_ptr<neighbours_t::watch_t> watch_;
    msg_port_t port_;
    config_observer_t observer_; // the last member: its calls use the others
};

} // namespace app
