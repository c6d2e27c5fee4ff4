#pragma once

#include <chrono>
#include <span>

#include "display/cairo_painter.h"
#include "display/gl_painter.h"
#include "display/render_surface.h"
#include "ui/toolkit/layout.h"
#include "ui/toolkit/timer.h"

namespace app {

// What the user does over a GL area, in pixels from its top left corner.
struct area_button_t {
    point_t at;
    uint32_t button = 0; // 1 left, 2 middle, 3 right
    bool is_down = false;
    uint32_t modifiers = 0; // X's, as they were before it
};
struct area_wheel_t {
    point_t at;
    point_t steps; // 1 is down or right
    uint32_t modifiers = 0;
};
struct area_key_t {
    uint16_t keycode = 0; // as the X server numbers keys
    uint32_t keyval = 0;  // a keysym
    uint32_t modifiers = 0;
    uint8_t group = 0; // of the keyboard layout
    bool is_modifier = false;
    bool is_down = false; // again and again while the key is held
    uint32_t time = 0;    // of the X server
    string_t text;
};

// Where a window shows the other computer's screen; see display/view_port.h. It takes the focus when it is
// clicked.
//
// It is drawn with GL where there is a graphics card that can. GL comes with libraries that the program looks
// for when it runs. In thin clients, nested X servers and virtual machines something of all that is often
// missing, or is software. Then cairo draws, which has much less to do when a line of text has changed.
class gl_area_t : public container_t, public render_surface_t {
public:
    enum class drawn_by_t { what_fits, gl, cairo }; // for tests and benchmarks
    explicit gl_area_t(drawn_by_t by = drawn_by_t::what_fits);

    // A button, step or key that is answered with false goes on to the window around the area.
    void on_motion(callable_t<void(point_t to)> moved) { moved_ = std::move(moved); }
    void on_button(callable_t<bool(const area_button_t&)> pressed) { button_pressed_ = std::move(pressed); }
    void on_wheel(callable_t<bool(const area_wheel_t&)> turned) { wheel_turned_ = std::move(turned); }
    void on_key(callable_t<bool(const area_key_t&)> pressed) { key_pressed_ = std::move(pressed); }
    void on_leave(callable_t<void()> left) { left_ = std::move(left); }
    void on_focus(callable_t<void(bool has_it)> focused) { focused_ = std::move(focused); }
    void on_mapped(callable_t<void()> changed) { mapped_changed_ = std::move(changed); } // or no more

    extent_t size() const override;
    void on_draw(callable_t<void(painter_t&)> draw, callable_t<void()> presented) override;
    void request_draw() override;
    void set_pointer(const ref_ptr<cursor_shape_t>& shape) override;

private:
    using clock_t = std::chrono::steady_clock;

    void on_map_change();
    void on_realize();
    void on_unrealize();
    bool on_expose(GdkEventExpose* event);
    bool on_visibility(GdkEventVisibility* event);
    bool on_motion_event(GdkEventMotion* event);
    bool on_button_event(GdkEventButton* event);
    bool on_scroll(GdkEventScroll* event);
    bool on_key_event(GdkEventKey* event);
    bool on_crossing(GdkEventCrossing* event);
    bool on_focus_event(GdkEventFocus* event);
    void on_time();
    bool draw_with_gl();
    void draw_with_cairo(std::span<const rect_t> lost);
    void give_up_gl(const char* reason);

    callable_t<void(point_t)> moved_;
    callable_t<bool(const area_button_t&)> button_pressed_;
    callable_t<bool(const area_wheel_t&)> wheel_turned_;
    callable_t<bool(const area_key_t&)> key_pressed_;
    callable_t<void()> left_;
    callable_t<void(bool)> focused_;
    callable_t<void()> mapped_changed_;

    callable_t<void(painter_t&)> draw_;
    callable_t<void()> presented_;
    ref_ptr<gl_painter_t> gl_painter_; // as long as there is a context
    ref_ptr<cairo_painter_t> cairo_painter_;
    ref_ptr<cursor_shape_t> pointer_;
    bool has_gl_ = false;
    bool is_covered_ = false; // by other windows
    bool is_requested_ = false;
    clock_t::time_point last_draw_;
    ui_timer_t next_draw_{{this, &gl_area_t::on_time}};
};

} // namespace app
