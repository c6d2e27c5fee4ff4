#pragma once

#include "services/system_information.h"
#include "ui/session/session_view.h"
#include "ui/toolkit/popup.h"
#include "ui/toolkit/tile.h"
#include "ui/toolkit/timer.h"

namespace app {

// The pictures at the end of the address field. A click on them shows who is there, what he allows, and what
// that computer's own tools say of it:
//
//   anna@office     Alias        Input is allowed          Locking Account is not allowed
//   123456789       Kelvane ID   Clipboard is allowed      Recording is allowed
//   ...
//   ------------------------------------------------------------------------------------
//   Operating System             Debian GNU/Linux 12 (64-bit)
//   ...
class session_information_t final : public link_area_t {
public:
    session_information_t(session_t& session, child_t pictures);
    void refresh();

private:
    void open();
    void show_person();
    void show_permissions();
    void show_system();
    void show_time();

    session_t& session_;
    system_information_t* const system_; // null where this program can't ask
    column_t person_{{.spacing = 5}};
    column_t first_permissions_{{.spacing = 5}}, last_permissions_{{.spacing = 5}};
    column_t facts_{{.spacing = 5}};
    info_row_t time_;
    scroll_area_t all_{column({.spacing = 10, .border = 10, .panel = {.background = white}},
                              row({.spacing = 20}, person_, first_permissions_, last_permissions_), facts_)};
    popup_t popup_{all_};
    ui_timer_t clock_{{this, &session_information_t::show_time}};
};

} // namespace app
