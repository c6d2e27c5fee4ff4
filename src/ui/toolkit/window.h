#pragma once

#include <optional>

#include "ui/toolkit/host_key.h"
#include "ui/toolkit/layout.h"
#include "ui/toolkit/monitor.h"

namespace app {

struct window_style_t {
    string_t title = {};
    extent_t size = {-1, -1};      // at first; -1 stands for what the content needs
    drawing_t icon = {"logo", 48}; // unless a customised build brings its own
    bool has_border = true;        // with the title and buttons of the window manager
    bool is_listed = true;         // among the user's windows
};

// A window of its own. It begins hidden.
class window_t : public container_t {
public:
    explicit window_t(const window_style_t& style = {});
    window_t(const window_style_t& style, child_t content) : window_t(style) {
        set_content(std::move(content));
    }
    void set_content(child_t content);

    void show();       // and bring it to the front
    void show_aside(); // to the front, too, but the keyboard stays where it is
    void show_in_corner(const window_t& other, int32_t margin); // the lower right one, always above that
    void hide();
    void minimize();
    void set_title(const string_t& title);
    void move(point_t corner); // in pixels of the screen
    void resize(extent_t size);
    void set_full_screen(bool on);
    void set_above(bool on);  // all other windows
    void set_sticky(bool on); // on each of the user's workspaces
    void ask_for_attention(); // until the user looks
    bool has_focus() const;
    uint32_t idle_ms() const; // since the last key or click in any window of this process
    void drop_focus();        // a name that is written in a list, or a setting, counts from then on

    // The window manager's close button. Without a handler, it hides the window.
    void on_close(callable_t<void()> asked) { close_asked_ = std::move(asked); }
    void on_focus(callable_t<void(bool has_it)> focused) { focused_ = std::move(focused); }
    void on_host_key(callable_t<void()> used) { host_key_.emplace(std::move(used)); }
    void on_seen(callable_t<void(bool is_seen)> seen) { seen_ = std::move(seen); } // else it is an icon
    // It doesn't fill the screen any more, perhaps by the window manager's own menu or key.
    void on_full_screen_end(callable_t<void()> ended) { full_screen_ended_ = std::move(ended); }

protected:
    window_t(GtkWidget* made, const window_style_t& style);
    // For popups: as large as the content, within the monitor of what they belong to. With room for more
    // where the content may grow.
    void place_beside(const rect_t& anchor, popup_side_t side = popup_side_t::below, extent_t room = {});

private:
    bool on_delete(GdkEvent* event);
    bool on_focus_event(GdkEventFocus* event);
    bool on_key(GdkEventKey* event);
    bool on_state(GdkEventWindowState* event);
    void on_size_request(GtkRequisition* needed);
    void on_map();
    bool on_mapped(GdkEvent* event);
    void keep_in_free_area();
    void let_draw();

    std::optional<extent_t> most_; // of a popup: the other monitor's size
    bool waits_for_place_ = false; // from the window manager: it draws nothing until then
    std::optional<host_key_t> host_key_;
    bool is_minimized_ = false; // or will be: the window manager does it when it gets to it
    callable_t<void()> close_asked_;
    callable_t<void(bool)> focused_;
    callable_t<void(bool)> seen_;
    callable_t<void()> full_screen_ended_;
};

extent_t screen_size(); // at 96 dpi

// Whether it may take the keyboard now, from whatever has that in its window. Nobody takes it from somebody
// who writes, unless he has asked for it by a key or a click; and nothing that stands behind another page.
bool may_take_keyboard(const widget_t& taker);
// Whether the user is writing in the widget's window at this moment, and not only able to.
bool is_writing(const widget_t& widget);

} // namespace app
