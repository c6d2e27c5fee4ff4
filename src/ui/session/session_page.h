#pragma once

#include <map>
#include <vector>

#include "display/view_port.h"
#include "ui/main/connection_page.h"
#include "ui/session/keyboard_grab.h"
#include "ui/session/menu_button.h"
#include "ui/session/monitor_tab.h"
#include "ui/session/session_menus.h"
#include "ui/toolkit/gl_area.h"

namespace app {

// A session, as its viewer sees and uses it: the other computer's screen under his pointer and keys, and in
// the window's header what there is to know and to choose.
//
//   [address    privacy  line ]  1 2  actions  keyboard  display  permissions
//   +-----------------------------------------------------------------------+
//   |                 the screen, or a dialog in its place                  |
class session_page_t final : public connection_page_t {
public:
    session_page_t(application_t& application, session_frame_t& frame, session_t::call_t call);
    session_page_t(application_t& application, session_frame_t& frame, link_end_t link);
    ~session_page_t() override;

private:
    // What the session tells
    void show_connection_state(connection_state_t state, result_t reason) override;
    void show_session_event(session_notice_t notice) override;
    void show_monitors(const array_t<peer::monitor_info_t>& monitors) override;
    void show_picture(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) override;
    void clear_pictures() override;
    void set_pointer_shape(const ref_ptr<cursor_shape_t>& shape) override { view_.set_pointer_shape(shape); }
    void set_pointer_place(std::optional<point_t> in_picture) override;
    void update_status() override;
    void follow_monitor(uint8_t monitor) override { select_monitor(monitor); }
    void set_fullscreen(bool on) override;

    // What the user does over the screen
    void on_motion(point_t to);
    bool on_button(const area_button_t& button);
    bool on_wheel(const area_wheel_t& wheel);
    bool on_key(const area_key_t& key);
    void on_focus(bool has_it);
    void on_away();
    void update_grab();
    void send_pointer(point_t in_view, uint32_t buttons, int16_t wheel);
    void pan(point_t to);
    void move_header(point_t pointer);

    // And in the header
    void build();
    void on_menu(bool is_open);
    void select_monitor(uint8_t index);
    void mark_monitor(uint8_t index);
    void see_monitor(uint8_t index);
    void take_screenshot();
    void show_lost_screenshot(const string_t& path);
    void show_header(bool on);

    const page_actions_t actions_{
        .toggle_full_screen = [this] { set_fullscreen(!frame().is_full_screen()); },
        .adapt_resolution = [this] { session().set_dimensions(area_.size()); },
        .take_screenshot = {this, &session_page_t::take_screenshot},
        .has_picture = [this] { return pictures_.contains(seen_); },
        .show_dialog = [this](std::unique_ptr<dialog_t> dialog) { dialogs().show_dialog(std::move(dialog)); },
        .has_dialog = [this] { return dialogs().has_dialog(); },
    };
    setting_t<bool> may_accept_;

    ui_timer_t away_{{this, &session_page_t::on_away}}; // since the focus has gone
    gl_area_t area_;
    view_port_t view_{area_};
    keyboard_grab_t grab_{area_};
    std::map<uint8_t, ref_ptr<remote_picture_t>> pictures_;
    uint8_t seen_ = 0;            // the monitor in the view
    uint8_t wanted_ = 0;          // that the user has chosen: it has no picture yet while another one is seen
    bool is_choice_open_ = false; // the other computer may still send the one from before
    bool is_header_shown_ = true;
    bool is_menu_open_ = false;
    bool has_focus_ = false;

    image_t privacy_, line_;
    row_t status_{{.spacing = 5}};
    row_t monitors_{{.spacing = 2}};
    std::vector<std::unique_ptr<monitor_tab_t>> tabs_;
    row_t tools_{{.spacing = 10}};
    msg_port_t port_;
};

} // namespace app
