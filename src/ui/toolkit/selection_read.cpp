/*
 * Reads the clipboard by X11's own protocol, without waiting. ask() sends the request, and the
 * filter on a hidden window passes the replies to on_event(). A small answer is taken from the
 * window's property in one piece; a large one is announced as INCR and comes in parts, each
 * fetched by take() and then deleted to call for the next. finish() hands over the block, or an
 * empty one after a refusal or above the limit.
 */
#include "ui/toolkit/selection_read.h"

#include <X11/Xatom.h>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include <algorithm>

#include "base/errors/call_logged.h"
#include "base/system/clocks.h"

namespace app {

namespace {

// Windows draw nothing, and take no calls, while one part's event follows another.
constexpr int64_t longest_run_us = 10'000;
constexpr uint32_t pause_ms = 5;

Display* display() {
    return GDK_DISPLAY_XDISPLAY(gdk_display_get_default());
}
Atom atom(const char* name) {
    return gdk_x11_get_xatom_by_name(name);
}

GdkWindow* hidden_window() {
    GdkWindowAttr attributes = {};
    // Without this mask, the server wouldn't report the parts as they are written.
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
    is_asking_ = true;
    is_in_parts_ = is_too_large_ = false;
    size_ = 0;
    XConvertSelection(
        display(), atom("CLIPBOARD"), atom(target), property_, GDK_WINDOW_XID(window_), CurrentTime);
    // Xlib might otherwise keep the request in its buffer until something else is sent.
    XFlush(display());
}

void selection_read_t::on_event(const XEvent& event) {
    // After the end, what comes late is ignored.
    if (!is_asking_)
        return;
    if (event.type == SelectionNotify) {
        if (event.xselection.property == None)
            return finish(false);
        return take(true);
    }
    // Our own deletions are reported here as well, but with another state. A write before
    // SelectionNotify is passed over, as no parts are expected yet.
    if (is_in_parts_ && event.xproperty.atom == property_ && event.xproperty.state == PropertyNewValue)
        take(false);
}

// The other program sends the next part once this one has been deleted.
void selection_read_t::take(bool is_first) {
    const stopwatch_t watch;
    Atom type = None;
    int format = 0;
    unsigned long count = 0, size = 0;
    unsigned char* data = nullptr;
    const auto get = [&](long longest) {
        XGetWindowProperty(display(),
                           GDK_WINDOW_XID(window_),
                           property_,
                           0,
                           longest,
                           False,
                           AnyPropertyType,
                           &type,
                           &format,
                           &count,
                           &size,
                           &data);
    };
    get(0);
    if (data)
        XFree(std::exchange(data, nullptr));
    is_in_parts_ |= is_first && type == atom("INCR");
    const bool is_mark = is_first && is_in_parts_;
    // A part of no bytes ends a transfer in parts.
    const bool is_last = !is_in_parts_ || (!is_first && size == 0);
    if (is_mark && then_) // memory costs nothing until it is written to, and a growing block would be copied
        answer_ = blob_alloc(limit_);
    // With a limit of 1000 and 900 here, a part of 200 exceeds the 100 left. size_ never passes
    // the limit, so the subtraction can't wrap.
    is_too_large_ |= !is_mark && size > limit_ - size_;
    if (is_too_large_ || !then_) {
        // What is unwanted isn't fetched, but still deleted below, so that the sender gets to its
        // end.
        answer_.reset();
    } else if (!is_mark) {
        get(static_cast<long>(size / 4 + 1));
        // Xlib returns 32-bit items as longs: where these have 8 bytes, 3 items take 24 here,
        // though the server counted 12. That is why append() checks the limit again.
        const size_t width = format == 32 ? sizeof(long) : static_cast<size_t>(format) / 8;
        append({data, data ? count * width : 0});
        if (data)
            XFree(data);
    }
    busy_us_ += watch.elapsed();
    // Parts that take 4 ms each go on at once twice; the third makes 12 ms, and a pause follows
    // before its deletion.
    if (is_last || busy_us_ < longest_run_us) {
        ask_for_more();
    } else {
        busy_us_ = 0;
        pause_.start(pause_ms);
    }
    if (is_last)
        finish(type != None && !is_too_large_);
}

void selection_read_t::append(std::span<const uint8_t> part) {
    if (!is_in_parts_)
        answer_ = blob_t(part);
    else if (part.size() > limit_ - size_)
        is_too_large_ = true;
    else
        std::ranges::copy(part, answer_.writable() + size_);
    size_ += is_too_large_ ? 0 : static_cast<uint32_t>(part.size());
}

void selection_read_t::ask_for_more() {
    pause_.stop();
    XDeleteProperty(display(), GDK_WINDOW_XID(window_), property_);
    XFlush(display());
}

void selection_read_t::finish(bool has_answer) {
    is_asking_ = false;
    // The state is cleared before the call, as that may ask for the next form at once.
    const then_t then = std::exchange(then_, {});
    // In parts, the block is as large as the limit, so it is cut to what came.
    const blob_t answer = std::exchange(answer_, {}).slice(0, size_);
    if (then)
        then(has_answer ? answer : blob_t());
}

} // namespace app
