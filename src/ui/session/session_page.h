#pragma once

#include <map>
#include <vector>

#include "base/system/clocks.h"
#include "display/view_port.h"
#include "ui/main/connection_page.h"
#include "ui/session/information.h"
#include "ui/session/monitor_tab.h"
#include "ui/session/parts.h"
#include "ui/toolkit/gl_area.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/keyboard_grab.h"

namespace app {

// A session, as its viewer sees and uses it: the other computer's screen under his pointer and keys, and in
// the window's header what there is to know and to choose.
//
//   [address    privacy  line ]  1 2  actions  keyboard  display  permissions  whiteboard
//   +-----------------------------------------------------------------------+
//   |        the screen, a panel of a subject, or a dialog in its place     |
//
// All but the screen comes from parts.cpp.
class session_page_t final : public connection_page_t, private session_view_t {
public:
    session_page_t(application_t& application, session_frame_t& frame, session_t::call_t call);
    session_page_t(application_t& application, session_frame_t& frame, link_end_t link);
    ~session_page_t() override;

    // Also while something else in the window has the keyboard, and when this page comes back in front.
    void on_window_focus(bool has_it);
    void on_shown(); // the user has turned to it
    void on_host_key();
    using connection_page_t::dialogs;

private:
    // What the session tells
    void show_connection_state(connection_state_t state, result_t reason) override;
    void show_notice(const session_notice_t& notice) override;
    void on_dialog_closed() override;
    std::vector<const char*> unfinished() const override;
    void add_farewell(column_t& dialog) override;
    void show_monitors(const array_t<peer::monitor_info_t>& monitors) override;
    void show_picture(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) override;
    void clear_pictures() override;
    void set_pointer_shape(const ref_ptr<cursor_shape_t>& shape) override;
    void set_pointer_place(std::optional<point_t> in_picture, bool is_idle) override;
    void update_status() override;
    void follow_monitor(uint8_t monitor) override;
    void set_fullscreen(bool on) override;

    // For the parts
    application_t& application() override { return connection_page_t::application(); }
    session_t& session() override { return connection_page_t::session(); }
    session_frame_t& frame() override { return connection_page_t::frame(); }
    void show_dialog(std::unique_ptr<dialog_t> dialog) override { dialogs().show_dialog(std::move(dialog)); }
    bool has_dialog() override { return dialogs().has_dialog(); }
    void select_panel(session_panel_t& panel) override;
    void call_user(const session_panel_t& panel) override;
    void on_menu(bool is_open) override;
    void hold_header(bool on) override;
    void toggle_full_screen() override { set_fullscreen(!frame().is_full_screen()); }
    void adapt_resolution(bool on) override;
    bool is_adapted() override;
    void take_screenshot() override;
    bool has_picture() override { return pictures_.contains(seen_); }
    uint64_t idle_ms() override;
    result_t end_reason() override { return end_reason_; }

    // What the user does over the screen
    void on_motion(point_t to);
    bool on_button(const area_button_t& button);
    bool on_wheel(const area_wheel_t& wheel);
    bool on_key(const area_key_t& key);
    void show_way_out(bool on);
    void go_back(); // to what stands below the header
    void on_focus(bool has_it);
    void on_away();
    bool sends_hotkeys();
    void update_grab();
    void show_pointer();
    void take_keyboard();
    bool can_point() const;
    void send_pointer(point_t in_view, uint32_t buttons = 0, int16_t wheel = 0, uint32_t modifiers = 0);
    void pan(point_t to);
    void catch_up();
    extent_t whole_view();
    void move_header(point_t pointer);
    void hide_header(); // unless something keeps it

    // And in the header
    void build();
    void add_panel(std::unique_ptr<session_panel_t> panel);
    void select_monitor(uint8_t index);
    void turn_to(session_panel_t* panel); // none: to the screen
    void end_call();                      // to a panel, once the user sees it
    void show_name();
    void update_tabs();
    void mark_monitor(uint8_t index);
    void mark_tabs();
    void see_monitor(uint8_t index);
    void show_lost_screenshot(const string_t& path);
    void show_header(bool on);
    void bring_header();
    void lay_header();

    ui_timer_t catch_up_{{this, &session_page_t::catch_up}};
    ui_timer_t away_{{this, &session_page_t::on_away}}; // since the focus has gone
    row_t screen_{{.spacing = 5}};                      // with strips beside it
    gl_area_t area_;
    view_port_t view_{area_};
    keyboard_grab_t grab_{area_};
    std::map<uint8_t, ref_ptr<remote_picture_t>> pictures_;
    uint8_t seen_ = 0;            // the monitor in the view
    uint8_t wanted_ = 0;          // that the user has chosen: it has no picture yet while another one is seen
    bool is_choice_open_ = false; // the other computer may still send the one from before
    uint8_t adapted_monitor_ = 0; // the last one whose resolution was adapted
    bool is_header_shown_ = true;
    bool is_header_held_ = false;
    bool has_unseen_ = false;       // it was held behind another page
    bool is_pointer_below_ = false; // the header, for certain
    bool is_pointer_above_ = false; // that, over the picture
    bool is_header_due_ = false;    // once the pointer is below it
    bool is_pressed_ = false;       // a button, over the view
    bool is_menu_open_ = false;
    bool waits_for_full_screen_ = false; // until the user turns to this page
    bool has_focus_ = false;
    const setting_t<bool> has_hostkey_{
        application().surroundings().settings, layer_id_t::none, "kl.image.enable_hostkey"};
    bool is_header_asked_ = false; // by it
    bool has_window_focus_ = false;
    bool gets_keyboard_back_ = false; // a dialog has taken it
    uint64_t last_use_ms_ = 0;
    uint64_t last_motion_ms_ = 0; // of his own pointer, over the view
    point_t last_place_;          // where that has led
    result_t end_reason_;

    // What subjects have added
    using pieces_t = std::vector<std::unique_ptr<session_piece_t>>;
    pieces_t status_pieces_;
    pieces_t tool_pieces_;
    pieces_t below_pieces_;
    pieces_t strip_pieces_;
    struct panel_tab_t {
        std::unique_ptr<session_panel_t> panel;
        std::unique_ptr<icon_button_t> tab;
    };
    std::vector<panel_tab_t> panels_;
    session_panel_t* shown_panel_ = nullptr;         // in place of the screen
    const session_panel_t* calling_panel_ = nullptr; // the user hasn't seen yet what it asks

    row_t status_{{.spacing = 5}};
    std::unique_ptr<session_information_t> information_;
    row_t views_{{.spacing = 10}}; // the tabs of monitors and panels
    row_t monitors_{{.spacing = 2}};
    std::vector<std::unique_ptr<monitor_tab_t>> tabs_;
    row_t panel_tabs_{{.spacing = 2}};
    row_t tools_{{.spacing = 10}};
    column_t below_;
    const std::shared_ptr<msg_port_t> port_; // whoever saves a picture may outlive the page
};

} // namespace app
