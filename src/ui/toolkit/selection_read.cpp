#include "ui/toolkit/selection_read.h"

#include <X11/Xatom.h>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include "base/errors/call_logged.h"

namespace app {

namespace {

// Between parts that nobody wants: windows do nothing else while one event follows another.
constexpr uint32_t pause_ms = 5;

Display* display() {
    return GDK_DISPLAY_XDISPLAY(gdk_display_get_default());
}
Atom atom(const char* name) {
    return gdk_x11_get_xatom_by_name(name);
}

GdkWindow* hidden_window() {
    GdkWindowAttr attributes = {};
    attributes.event_mask = GDK_PROPERTY_CHANGE_MASK;
    attributes.x = attributes.y = -10;
    attributes.width = attributes.height = 1;
    attributes.wclass = GDK_INPUT_ONLY;
    attributes.window_type = GDK_WINDOW_TEMP;
    attributes.override_redirect = TRUE;
    return gdk_window_new(nullptr, &attributes, GDK_WA_X | GDK_WA_Y | GDK_WA_NOREDIR);
}

} // namespace

selection_read_t::selection_read_t(uint32_t limit)
    : limit_(limit), window_(hidden_window()), property_(atom("KELVANE_SELECTION")) {
    const GdkFilterFunc filter = [](GdkXEvent* event, GdkEvent* /*translated*/, gpointer read) {
        static const log_source_t log("clipboard");
        const XEvent& x_event = *static_cast<const XEvent*>(event);
        if (x_event.type != SelectionNotify && x_event.type != PropertyNotify)
            return GDK_FILTER_CONTINUE;
        call_logged(log, [&] { static_cast<selection_read_t*>(read)->on_event(x_event); });
        return GDK_FILTER_REMOVE;
    };
    gdk_window_add_filter(window_, filter, this);
}

selection_read_t::~selection_read_t() {
    gdk_window_destroy(window_); // with its filters
}

void selection_read_t::ask(const char* target, then_t then) {
    then_ = std::move(then);
    answer_ = byte_fifo_t(0);
    is_asking_ = true;
    is_in_parts_ = is_too_large_ = false;
    XConvertSelection(
        display(), atom("CLIPBOARD"), atom(target), property_, GDK_WINDOW_XID(window_), CurrentTime);
    XFlush(display());
}

void selection_read_t::on_event(const XEvent& event) {
    if (!is_asking_)
        return;
    if (event.type == SelectionNotify) {
        if (event.xselection.property == None)
            return finish(false);
        return take(true);
    }
    if (is_in_parts_ && event.xproperty.atom == property_ && event.xproperty.state == PropertyNewValue)
        take(false);
}

// The other program sends the next part once this one has been deleted.
void selection_read_t::take(bool is_first) {
    Atom type = None;
    int format = 0;
    unsigned long count = 0, size = 0;
    unsigned char* data = nullptr;
    const auto get = [&](long longest, Bool deletes) {
        XGetWindowProperty(display(),
                           GDK_WINDOW_XID(window_),
                           property_,
                           0,
                           longest,
                           deletes,
                           AnyPropertyType,
                           &type,
                           &format,
                           &count,
                           &size,
                           &data);
    };
    get(0, False);
    if (data)
        XFree(std::exchange(data, nullptr));
    is_in_parts_ |= is_first && type == atom("INCR");
    const bool is_mark = is_first && is_in_parts_;
    const bool is_last = !is_in_parts_ || (!is_first && size == 0);
    is_too_large_ |= answer_.size() + size > limit_;
    if (is_mark || is_too_large_ || !then_) {
        answer_ = byte_fifo_t(0);
        if (is_mark || is_last)
            ask_for_more();
        else
            pause_.start(pause_ms);
    } else {
        get(static_cast<long>(size / 4 + 1), True);
        const unsigned long width = format == 32 ? sizeof(long) : static_cast<unsigned long>(format) / 8;
        if (data) {
            answer_.append({data, count * width});
            XFree(data);
        }
    }
    if (is_last)
        finish(type != None && !is_too_large_);
}

void selection_read_t::ask_for_more() {
    pause_.stop();
    XDeleteProperty(display(), GDK_WINDOW_XID(window_), property_);
    XFlush(display());
}

void selection_read_t::finish(bool has_answer) {
    is_asking_ = false;
    const then_t then = std::exchange(then_, {});
    const byte_fifo_t answer = std::exchange(answer_, byte_fifo_t(0));
    if (then)
        then(has_answer ? &answer : nullptr);
}

} // namespace app
