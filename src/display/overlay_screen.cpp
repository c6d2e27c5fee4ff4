#include "display/overlay_screen.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/Xfixes.h>
#include <X11/extensions/shape.h>

#include <algorithm>
#include <memory>
#include <span>

#include "base/errors/call_logged.h"
#include "base/text/format.h"
#include "display/overlay_window.h"

namespace app {

namespace {

constexpr int events[] = {ConfigureNotify, MapNotify, UnmapNotify, DestroyNotify};
constexpr int64_t look_pause_us = 1'000'000 / 60;

// Another program may want to be above all as well, such as a locked screen. So they are only raised so often
// at once, and then at this pace.
constexpr uint32_t most_raises = 5;
constexpr int64_t raise_pause_us = 2'000'000;

struct family_t {
    Window parent = 0;
    std::vector<Window> children; // from below
};
family_t family_of(Display* display, Window window) {
    Window root = 0, parent = 0, *children = nullptr;
    unsigned count = 0;
    if (!XQueryTree(display, window, &root, &parent, &children, &count))
        return {};
    const std::unique_ptr<Window, decltype(&XFree)> guard(children, &XFree);
    return {parent, {children, children + count}};
}

// GNOME and others keep icons mapped, with all windows of other workspaces: below what can be seen, and with
// nothing above them but the wallpaper, which is no window there.
bool is_icon(Display* display, Window window, unsigned long state_atom) {
    Atom type = 0;
    int bits = 0;
    unsigned long count = 0, left = 0;
    unsigned char* data = nullptr;
    XGetWindowProperty(
        display, window, state_atom, 0, 1, False, state_atom, &type, &bits, &count, &left, &data);
    const std::unique_ptr<unsigned char, decltype(&XFree)> guard(data, &XFree);
    return data && count == 1 && bits == 32 && *reinterpret_cast<const long*>(data) == IconicState;
}

// What the window hides of those below it. Nothing where it may be transparent, or lets clicks through.
rect_t hidden_by(Display* display, Window window, unsigned long opacity_atom) {
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(display, window, &attributes) || attributes.map_state != IsViewable ||
        attributes.c_class != InputOutput ||
        attributes.depth != DefaultDepth(display, DefaultScreen(display)))
        return {};
    const int edges = 2 * attributes.border_width;
    const rect_t place({attributes.x, attributes.y},
                       extent_t{attributes.width + edges, attributes.height + edges});
    for (const int kind : {ShapeBounding, ShapeInput}) {
        int count = 0, order = 0;
        const std::unique_ptr<XRectangle, decltype(&XFree)> parts(
            XShapeGetRectangles(display, window, kind, &count, &order), &XFree);
        if (count != 1 || extent_t{parts->width, parts->height} != place.extent())
            return {};
    }
    int count = 0;
    const std::unique_ptr<Atom, decltype(&XFree)> properties(XListProperties(display, window, &count),
                                                             &XFree);
    return std::ranges::count(std::span(properties.get(), static_cast<size_t>(count)), opacity_atom)
               ? rect_t()
               : place;
}

void cut_out(std::vector<rect_t>& places, const rect_t& hole) {
    std::vector<rect_t> left;
    for (const rect_t& place : places) {
        rect_t common;
        if (!rect_intersect(place, hole, &common)) {
            left.push_back(place);
            continue;
        }
        for (const rect_t& part : {rect_t(place.left, place.top, place.right, common.top),
                                   rect_t(place.left, common.top, common.left, common.bottom),
                                   rect_t(common.right, common.top, place.right, common.bottom),
                                   rect_t(place.left, common.bottom, place.right, place.bottom)}) {
            if (!part.is_empty())
                left.push_back(part);
        }
    }
    places = std::move(left);
}

} // namespace

overlay_screen_t::overlay_screen_t(x_dispatcher_t& x11) : x11_(x11), port_(x11) {
    x11_.send([this] {
        Display* const display = x11_.display();
        compositor_atom_ =
            XInternAtom(display, string_format("_NET_WM_CM_S%i", DefaultScreen(display)).c_str(), False);
        opacity_atom_ = XInternAtom(display, "_NET_WM_WINDOW_OPACITY", False);
        state_atom_ = XInternAtom(display, "WM_STATE", False);
        int event_base = 0, error_base = 0;
        if (XFixesQueryExtension(display, &event_base, &error_base)) {
            selection_event_ = event_base + XFixesSelectionNotify;
            x11_.add_handler(selection_event_, {this, &overlay_screen_t::on_selection});
            XFixesSelectSelectionInput(display,
                                       x11_.root_window(),
                                       compositor_atom_,
                                       XFixesSetSelectionOwnerNotifyMask |
                                           XFixesSelectionWindowDestroyNotifyMask |
                                           XFixesSelectionClientCloseNotifyMask);
        }
        is_composited_ = XGetSelectionOwner(display, compositor_atom_) != 0;
        for (const int event : events)
            x11_.add_handler(event, {this, &overlay_screen_t::on_windows});
        x11_.watch_add(timer_, {this, &overlay_screen_t::look});
        x11_.watch_add(next_raise_, {this, &overlay_screen_t::look});
    });
    port_.open();
}

overlay_screen_t::~overlay_screen_t() {
    port_.close();
    x11_.remove_handler(selection_event_, this);
    for (const int event : events)
        x11_.remove_handler(event, this);
    x11_.watch_remove(timer_);
    x11_.watch_remove(next_raise_);
}

void overlay_screen_t::add_listener(callable_t<void()> listener) {
    x11_.send([&] { listeners_.push_back(listener); });
}

void overlay_screen_t::remove_listener(const void* bound_object) {
    x11_.send([&] {
        std::erase_if(listeners_,
                      [&](const auto& listener) { return listener.bound_object() == bound_object; });
    });
}

void overlay_screen_t::on_selection(XEvent& event) {
    const auto& change = reinterpret_cast<const XFixesSelectionNotifyEvent&>(event);
    if (change.selection != compositor_atom_)
        return;
    const bool is_there = XGetSelectionOwner(x11_.display(), compositor_atom_) != 0;
    if (is_composited_.exchange(is_there) == is_there)
        return;
    for (const auto& listener : std::vector(listeners_))
        call_logged(log_, [&] { listener(); });
}

void overlay_screen_t::keep_clear(unsigned long window, bool on) {
    port_.post([this, window, on] {
        if (on) {
            clear_windows_.push_back(window);
            x11_.select_input(window, StructureNotifyMask);
        } else {
            std::erase(clear_windows_, window);
        }
        look();
    });
}

void overlay_screen_t::add(overlay_window_t& window) {
    x11_.select_input(x11_.root_window(), SubstructureNotifyMask);
    shown_.insert(std::ranges::upper_bound(shown_, window.level_, {}, &overlay_window_t::level_), &window);
    clear_places_ = find_clear_places();
}

void overlay_screen_t::remove(overlay_window_t& window) {
    std::erase(shown_, &window);
}

void overlay_screen_t::on_windows(XEvent& event) {
    const bool is_own = std::ranges::any_of(
        shown_, [&](const overlay_window_t* window) { return window->window_ == event.xconfigure.window; });
    if (shown_.empty() || is_own || std::exchange(is_looking_soon_, true))
        return;
    timer_.schedule(static_cast<uint64_t>(std::max<int64_t>(look_pause_us - since_look_.elapsed(), 0)));
}

void overlay_screen_t::look() {
    is_looking_soon_ = false;
    since_look_.restart();
    if (shown_.empty())
        return;
    std::vector<rect_t> places = find_clear_places();
    if (places != clear_places_) {
        clear_places_ = std::move(places);
        for (overlay_window_t* const window : shown_)
            window->apply_shape();
    }
    raise();
    XFlush(x11_.display());
}

// Only what can be seen of them: else a window that lies below all others would cut a hole into each drawing.
std::vector<rect_t> overlay_screen_t::find_clear_places() const {
    Display* const display = x11_.display();
    const Window root = x11_.root_window();
    std::vector<rect_t> places;
    for (const Window window : clear_windows_) {
        XWindowAttributes attributes;
        int x = 0, y = 0;
        Window child = 0;
        if (!XGetWindowAttributes(display, window, &attributes) || attributes.map_state != IsViewable ||
            is_icon(display, window, state_atom_) ||
            !XTranslateCoordinates(display, window, root, 0, 0, &x, &y, &child))
            continue;
        std::vector<rect_t> seen = {rect_t({x, y}, extent_t{attributes.width, attributes.height})};
        Window frame = window; // of its manager
        for (Window parent = window; parent && parent != root; parent = family_of(display, parent).parent)
            frame = parent;
        const std::vector<Window> all = family_of(display, root).children;
        for (auto above = all.rbegin(); above != all.rend() && *above != frame && !seen.empty(); ++above)
            cut_out(seen, hidden_by(display, *above, opacity_atom_));
        places.insert(places.end(), seen.begin(), seen.end());
    }
    return places;
}

// A new window lies above all others, and so does one that its manager raises.
void overlay_screen_t::raise() {
    if (windows_above() == above_)
        return;
    if (const auto pauses = static_cast<uint32_t>(since_raises_.elapsed() / raise_pause_us); pauses > 0) {
        since_raises_.restart();
        raises_ -= std::min(raises_, pauses);
    }
    if (raises_ >= most_raises)
        return next_raise_.schedule(raise_pause_us);
    ++raises_;
    for (const overlay_window_t* const window : shown_)
        XRaiseWindow(x11_.display(), window->window_);
    above_ = windows_above(); // such as that on which a compositing manager paints
}

// Those of others that can be seen above the lowest overlay.
std::vector<unsigned long> overlay_screen_t::windows_above() const {
    Display* const display = x11_.display();
    const std::vector<Window> all = family_of(display, x11_.root_window()).children;
    std::vector<unsigned long> above;
    size_t left = shown_.size();
    for (auto next = all.rbegin(); next != all.rend() && left > 0; ++next) {
        const Window window = *next;
        if (std::ranges::any_of(shown_, [&](const auto* own) { return own->window_ == window; })) {
            --left;
            continue;
        }
        XWindowAttributes attributes;
        if (XGetWindowAttributes(display, window, &attributes) && attributes.map_state == IsViewable &&
            attributes.c_class == InputOutput)
            above.push_back(window);
    }
    return above;
}

} // namespace app
