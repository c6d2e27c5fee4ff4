#include "ui/toolkit/gl_area.h"

#include <gdk/gdkx.h>

#include "ui/toolkit/gl_library.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/pointer.h"

namespace app {

namespace {

const log_source_t log("GL");

constexpr std::chrono::milliseconds shortest_frame(16); // most screens show no more pictures

constexpr int events = GDK_EXPOSURE_MASK | GDK_VISIBILITY_NOTIFY_MASK | GDK_POINTER_MOTION_MASK |
                       GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK | GDK_SCROLL_MASK |
                       GDK_KEY_PRESS_MASK | GDK_KEY_RELEASE_MASK | GDK_LEAVE_NOTIFY_MASK |
                       GDK_FOCUS_CHANGE_MASK;

point_t to_point(double x, double y) {
    return {static_cast<int32_t>(x), static_cast<int32_t>(y)};
}

} // namespace

gl_area_t::gl_area_t(drawn_by_t by) : container_t(gtk_event_box_new()) {
    gtk_widget_set_can_focus(gtk(), TRUE);
    gtk_widget_add_events(gtk(), events);
    gtk_widget_set_app_paintable(gtk(), TRUE);

    gtk_widget_set_double_buffered(gtk(), FALSE); // each painter has a frame of its own

    if (by != drawn_by_t::cairo) {
        const gl_library_t& gl = gl_library();
        constexpr int rgba = 0x8014;
        if (by == drawn_by_t::what_fits && gl.is_software)
            log_write_l6(log, "There is no graphics card: the screen is drawn without GL.");
        else if (!gl.config || !gl.set_capability(gtk(), gl.config, nullptr, TRUE, rgba))
            log_write_l5(log, "Couldn't set GL mode. %S", gl.error);
        else
            has_gl_ = true;
    }
    signals_t(this, gtk())
        .connect<&gl_area_t::on_map_change>("map")
        .connect<&gl_area_t::on_map_change>("unmap", true)
        .connect<&gl_area_t::on_realize>("realize", true)
        .connect<&gl_area_t::on_unrealize>("unrealize")
        .connect<&gl_area_t::on_expose>("expose-event")
        .connect<&gl_area_t::on_visibility>("visibility-notify-event")
        .connect<&gl_area_t::on_motion_event>("motion-notify-event")
        .connect<&gl_area_t::on_button_event>("button-press-event")
        .connect<&gl_area_t::on_button_event>("button-release-event")
        .connect<&gl_area_t::on_scroll>("scroll-event")
        .connect<&gl_area_t::on_key_event>("key-press-event")
        .connect<&gl_area_t::on_key_event>("key-release-event")
        .connect<&gl_area_t::on_crossing>("leave-notify-event")
        .connect<&gl_area_t::on_focus_event>("focus-in-event")
        .connect<&gl_area_t::on_focus_event>("focus-out-event");
}

void gl_area_t::give_up_gl(const char* reason) {
    log_write_l5(log, "The screen is drawn without GL: %s.", reason);
    has_gl_ = false;
    gl_painter_ = {};
}

extent_t gl_area_t::size() const {
    GtkAllocation area;
    gtk_widget_get_allocation(gtk(), &area);
    return {area.width, area.height};
}

void gl_area_t::on_draw(callable_t<void(painter_t&)> draw, callable_t<void()> presented) {
    draw_ = std::move(draw);
    presented_ = std::move(presented);
}

void gl_area_t::set_pointer(const ref_ptr<cursor_shape_t>& shape) {
    pointer_ = shape;
    if (GdkWindow* const window = gtk_widget_get_window(gtk()))
        set_window_pointer(window, shape.get());
}

void gl_area_t::on_map_change() {
    call_handler(mapped_changed_);
}

void gl_area_t::on_realize() {
    GdkWindow* const window = gtk_widget_get_window(gtk());
    gdk_window_set_back_pixmap(window, nullptr, FALSE); // else it flickers while its size changes
    set_window_pointer(window, pointer_.get());
    if (!has_gl_)
        return;
    gdk_error_trap_push(); // the server refuses where GL's driver is missing here
    gl_library_t::context_t* const context = gl_library().context_of(gtk());
    gdk_flush();
    if (gdk_error_trap_pop() || !context || !gl_library().is_direct(context))
        give_up_gl("there is no driver");
}

void gl_area_t::on_unrealize() {
    gl_painter_ = {};
    cairo_painter_ = {};
}

void gl_area_t::request_draw() {
    if (std::exchange(is_requested_, true))
        return;
    const auto wait =
        std::chrono::ceil<std::chrono::milliseconds>(last_draw_ + shortest_frame - clock_t::now());
    next_draw_.start(static_cast<uint32_t>(std::max<int64_t>(0, wait.count())));
}

void gl_area_t::on_time() {
    next_draw_.stop();
    is_requested_ = false;
    // What can't be seen now is drawn when it can.
    if (!gtk_widget_is_drawable(gtk()) || is_covered_)
        return;
    const GdkWindowState state = gdk_window_get_state(gtk_widget_get_window(gtk_widget_get_toplevel(gtk())));
    if (!(state & (GDK_WINDOW_STATE_ICONIFIED | GDK_WINDOW_STATE_WITHDRAWN)))
        has_gl_ ? redraw() : draw_with_cairo({});
}

bool gl_area_t::on_visibility(GdkEventVisibility* event) {
    is_covered_ = event->state == GDK_VISIBILITY_FULLY_OBSCURED;
    if (!is_covered_)
        request_draw();
    return false;
}

bool gl_area_t::on_expose(GdkEventExpose* event) {
    if (has_gl_) {
        if (draw_with_gl())
            return true;
        give_up_gl("it has failed");
    }
    GdkRectangle* parts = nullptr;
    int count = 0;
    gdk_region_get_rectangles(event->region, &parts, &count);
    std::vector<rect_t> lost;
    for (const GdkRectangle& part : std::span(parts, static_cast<size_t>(count)))
        lost.emplace_back(point_t{part.x, part.y}, extent_t{part.width, part.height});
    g_free(parts);
    draw_with_cairo(lost);
    return true;
}

bool gl_area_t::draw_with_gl() {
    const gl_library_t& gl = gl_library();
    gl_library_t::drawable_t* const drawable = gl.drawable_of(gtk());
    if (!draw_)
        return true;
    if (!gl.begin(drawable, gl.context_of(gtk())))
        return false;
    next_draw_.stop();
    is_requested_ = false;
    last_draw_ = clock_t::now();
    if (!gl_painter_)
        gl_painter_ = make_ref<gl_painter_t>();
    const bool is_drawn = call_logged(log, [this] { draw_(*gl_painter_); });
    if (is_drawn)
        gl.swap_buffers(drawable);
    gl.end(drawable);
    if (is_drawn)
        call_handler(presented_);
    return is_drawn;
}

void gl_area_t::draw_with_cairo(std::span<const rect_t> lost) {
    if (!draw_)
        return;
    next_draw_.stop();
    is_requested_ = false;
    last_draw_ = clock_t::now();
    if (!cairo_painter_)
        cairo_painter_ = make_ref<cairo_painter_t>();
    const bool is_drawn = call_logged(log, [&] {
        draw_(*cairo_painter_);
        const std::unique_ptr<cairo_t, decltype(&cairo_destroy)> window(
            gdk_cairo_create(gtk_widget_get_window(gtk())), cairo_destroy);
        cairo_painter_->present(window.get(), lost);
    });
    if (is_drawn)
        call_handler(presented_);
}

bool gl_area_t::on_motion_event(GdkEventMotion* event) {
    call_handler(moved_, to_point(event->x, event->y));
    return false;
}

bool gl_area_t::on_button_event(GdkEventButton* event) {
    if (event->type != GDK_BUTTON_PRESS && event->type != GDK_BUTTON_RELEASE)
        return true; // a double click, after its two clicks
    const auto pressed = button_pressed_;
    if (event->type == GDK_BUTTON_PRESS)
        grab_focus();
    return call_handler(pressed,
                        area_button_t{.at = to_point(event->x, event->y),
                                      .button = event->button,
                                      .is_down = event->type == GDK_BUTTON_PRESS,
                                      .modifiers = event->state});
}

bool gl_area_t::on_scroll(GdkEventScroll* event) {
    // GDK itself notes a key or a button as something that the user has done, and no wheel.
    gdk_x11_window_set_user_time(gdk_window_get_toplevel(event->window), event->time);
    point_t steps;
    switch (event->direction) {
    case GDK_SCROLL_UP:
        steps.y = -1;
        break;
    case GDK_SCROLL_DOWN:
        steps.y = 1;
        break;
    case GDK_SCROLL_LEFT:
        steps.x = -1;
        break;
    case GDK_SCROLL_RIGHT:
        steps.x = 1;
        break;
    }
    return call_handler(wheel_turned_, area_wheel_t{to_point(event->x, event->y), steps, event->state});
}

bool gl_area_t::on_key_event(GdkEventKey* event) {
    return call_handler(key_pressed_,
                        area_key_t{.keycode = event->hardware_keycode,
                                   .keyval = event->keyval,
                                   .modifiers = event->state,
                                   .group = event->group,
                                   .is_modifier = event->is_modifier != 0,
                                   .is_down = event->type == GDK_KEY_PRESS,
                                   .time = event->time,
                                   .text = event->string ? event->string : ""});
}

bool gl_area_t::on_crossing(GdkEventCrossing* /*event*/) {
    call_handler(left_);
    return false;
}

bool gl_area_t::on_focus_event(GdkEventFocus* event) {
    call_handler(focused_, event->in != 0);
    return false;
}

} // namespace app
