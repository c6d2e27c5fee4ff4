#include "input/desktop_state_watch.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/Xfixes.h>

namespace app {

namespace {

constexpr int64_t interval_us = 1'000'000 / 120;

} // namespace

desktop_state_watch_t::desktop_state_watch_t(screen_t& screen, local_input_monitor_t& local_input)
    : screen_(screen), x11_(screen.x11()), local_input_(local_input) {
    x11_.send([this] {
        Display* const display = x11_.display();
        int event_base = 0, error_base = 0;
        if (XFixesQueryExtension(display, &event_base, &error_base)) {
            cursor_event_ = event_base + XFixesCursorNotify;
            XFixesSelectCursorInput(display, x11_.root_window(), XFixesDisplayCursorNotifyMask);
            x11_.add_handler(cursor_event_, {this, [this](XEvent&) { look_soon(cursor); }});
        }
        x11_.add_handler(GenericEvent, {this, &desktop_state_watch_t::on_xinput});
        x11_.select_xi_event(XI_RawMotion, false);

        active_window_atom_ = XInternAtom(display, "_NET_ACTIVE_WINDOW", False);
        x11_.add_handler(PropertyNotify, {this, &desktop_state_watch_t::on_property});
        x11_.add_handler(ConfigureNotify, {this, &desktop_state_watch_t::on_configure});
        x11_.select_input(x11_.root_window(), PropertyChangeMask);

        x11_.watch_add(timer_, {this, &desktop_state_watch_t::look});
        last_look_.set_elapsed(interval_us);
    });
    layout_watch_ = std::make_unique<keyboard_layout_watch_t>(
        x11_, keyboard_layout_watch_t::keyboard_t::injected, [this](uint32_t number) {
            layout_ = number;
            look_soon(layout);
        });
    local_input_.add_listener({this, [this](bool) { look_soon(pointer); }});
    screen_.add_listener({this, [this](const screen_layout_t&) { look_soon(window); }});
}

desktop_state_watch_t::~desktop_state_watch_t() {
    screen_.remove_listener(this);
    local_input_.remove_listener(this);
    layout_watch_.reset();
    for (const int event : {cursor_event_, GenericEvent, PropertyNotify, ConfigureNotify})
        x11_.remove_handler(event, this);
    x11_.watch_remove(timer_);
    x11_.send([this] { moves_ = nullptr; });
}

void desktop_state_watch_t::add_listener(desktop_state_listener_t& listener) {
    x11_.send([&] {
        changes_ = everything;
        look();
        listeners_.push_back(&listener);
        tell(listener, everything);
    });
}

void desktop_state_watch_t::remove_listener(desktop_state_listener_t& listener) {
    x11_.send([&] { std::erase(listeners_, &listener); });
}

void desktop_state_watch_t::request_notify() {
    x11_.send([this] {
        changes_ = everything;
        look();
        for (desktop_state_listener_t* const listener : std::vector(listeners_))
            tell(*listener, everything);
    });
}

void desktop_state_watch_t::set_pointer_mode(pointer_mode_t mode) {
    x11_.send([&] {
        pointer_mode_ = mode;
        if (mode == pointer_mode_t::never)
            moves_ = nullptr;
        else if (!moves_)
            moves_ = std::make_unique<pointer_recorder_t>(x11_, [this] { look_soon(pointer); });
        look_soon(pointer);
    });
}

// The events

void desktop_state_watch_t::on_xinput(XEvent& event) {
    if (event.xcookie.extension == x11_.xinput_opcode() && event.xcookie.evtype == XI_RawMotion &&
        pointer_mode_ != pointer_mode_t::never)
        look_soon(pointer);
}

void desktop_state_watch_t::on_property(XEvent& event) {
    if (event.xproperty.window == x11_.root_window() && event.xproperty.atom == active_window_atom_)
        look_soon(window);
}

void desktop_state_watch_t::on_configure(XEvent& event) {
    if (event.xconfigure.window == active_window_)
        look_soon(window);
}

void desktop_state_watch_t::look_soon(uint32_t changes) {
    changes_ |= changes;
    if (is_waiting_ || listeners_.empty())
        return;
    const int64_t wait = interval_us - last_look_.elapsed();
    if (wait > 0) {
        is_waiting_ = true;
        timer_.schedule(static_cast<uint64_t>(wait));
    } else {
        look();
    }
}

void desktop_state_watch_t::look() {
    is_waiting_ = false;
    last_look_.restart();
    const uint32_t looks_at = std::exchange(changes_, 0);
    const auto before = std::tuple(cursor_, pointer_, is_idle_, active_monitor_);
    if (looks_at & cursor) {
        const ref_ptr<cursor_shape_t> shape = capture_pointer(x11_);
        if (!cursor_ || shape->id != cursor_->id || shape->hotspot != cursor_->hotspot)
            cursor_ = shape;
    }
    if (looks_at & pointer)
        find_pointer();
    if (looks_at & window)
        find_active_monitor();

    const auto& [old_cursor, old_pointer, old_idle, old_monitor] = before;
    const uint32_t changed = (cursor_ == old_cursor ? 0u : cursor) |
                             (pointer_ == old_pointer && is_idle_ == old_idle ? 0u : pointer) |
                             (active_monitor_ == old_monitor ? 0u : window) | (looks_at & layout);
    for (desktop_state_listener_t* const listener : std::vector(listeners_))
        tell(*listener, changed);
}

void desktop_state_watch_t::tell(desktop_state_listener_t& listener, uint32_t changes) const {
    if (changes & cursor)
        listener.cursor_changed(cursor_);
    if (changes & pointer)
        listener.pointer_changed(pointer_, is_idle_);
    if (changes & layout)
        listener.layout_changed(layout_);
    if (changes & window)
        listener.active_monitor_changed(active_monitor_);
}

void desktop_state_watch_t::find_pointer() {
    is_idle_ = local_input_.is_idle();
    if (pointer_mode_ == pointer_mode_t::never || (pointer_mode_ == pointer_mode_t::while_active && is_idle_))
        return;
    Window root = 0, child = 0;
    int x = 0, y = 0;
    unsigned mask = 0;
    if (XQueryPointer(
            x11_.display(), x11_.root_window(), &root, &child, &pointer_.x, &pointer_.y, &x, &y, &mask))
        return;
    pointer_ = {};
}

void desktop_state_watch_t::find_active_monitor() {
    Display* const display = x11_.display();
    const std::vector<unsigned long> windows = x11_.root_property(active_window_atom_, XA_WINDOW);
    const Window active = windows.empty() ? 0 : windows.front();
    XWindowAttributes attributes;
    int x = 0, y = 0;
    Window child = 0;
    if (!active || !XGetWindowAttributes(display, active, &attributes) ||
        !XTranslateCoordinates(display, active, x11_.root_window(), 0, 0, &x, &y, &child))
        return;
    if (active != active_window_)
        x11_.select_input(active, StructureNotifyMask); // it may move to another monitor
    active_window_ = active;

    const rect_t place({x, y}, {attributes.width, attributes.height});
    const screen_layout_t monitors = screen_.layout();
    int64_t largest = 0;
    for (const monitor_t& monitor : monitors.monitors()) {
        rect_t common;
        if (!rect_intersect(place, monitor.rect, &common))
            continue;
        const int64_t area = int64_t{common.width()} * common.height();
        if (area > largest) {
            largest = area;
            active_monitor_ = monitor.name;
        }
    }
}

} // namespace app
