#include "display/x_dispatcher.h"

#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>
#include <unistd.h>

#include <algorithm>

#include "base/errors/call_logged.h"
#include "base/errors/exception.h"

namespace app {

static int log_error(Display* display, XErrorEvent* error) {
    char text[256];
    XGetErrorText(display, error->error_code, text, sizeof(text));
    log_write_l5(log_source_t("x11"), "%s (request %u.%u)", text, error->request_code, error->minor_code);
    return 0;
}

static int end_after_io_error(Display*) {
    end_without_x_server();
}

void log_x_errors() {
    XSetErrorHandler(log_error);
    XSetIOErrorHandler(end_after_io_error);
}

void end_without_x_server() {
    log_write_l4(log_source_t("x11"), "the X server has gone");
    _exit(1);
}

x_dispatcher_t::x_dispatcher_t(const string_t& display_name) {
    log_x_errors();
    display_ = XOpenDisplay(display_name.is_empty() ? nullptr : display_name.c_str());
    if (!display_)
        throw x11_exception_t("Could not open the X display.");
    root_window_ = DefaultRootWindow(display_);
    int opcode = 0, event_base = 0, error_base = 0, major = 2, minor = 2;
    if (XQueryExtension(display_, "XInputExtension", &opcode, &event_base, &error_base) &&
        XIQueryVersion(display_, &major, &minor) == Success)
        xinput_opcode_ = opcode;
    else
        log_write_l5(log_, "the X server has no XInput 2.2");

    connection_.set_fd(ConnectionNumber(display_));
    watch_add(connection_, {this, &x_dispatcher_t::pump}); // from the start of the thread on
    start("x11");
}

x_dispatcher_t::~x_dispatcher_t() {
    stop();
    if (!display_)
        return;
    XSelectInput(display_, root_window_, NoEventMask);
    XSync(display_, True); // Xlib doesn't free events that nobody has taken
    XCloseDisplay(display_);
}

// Every call that waits for a reply takes events off the connection, too. They are in the library's queue
// then, and the connection has nothing to read.
void x_dispatcher_t::on_wait(bool begins) {
    if (begins && XPending(display_))
        post({this, &x_dispatcher_t::pump});
}

void x_dispatcher_t::pump() {
    // No more: posted calls have their turn, too. A handler may have taken some.
    for (int left = XPending(display_); left > 0 && XEventsQueued(display_, QueuedAlready) > 0; --left) {
        XEvent event;
        XNextEvent(display_, &event);
        if (event.type != GenericEvent) {
            dispatch(event);
        } else if (XGetEventData(display_, &event.xcookie)) { // only the first to ask gets it
            dispatch(event);
            XFreeEventData(display_, &event.xcookie);
        }
    }
}

void x_dispatcher_t::catch_up(int event_type) {
    XSync(display_, False);
    for (XEvent event; XCheckTypedEvent(display_, event_type, &event);)
        dispatch(event);
}

void x_dispatcher_t::dispatch(XEvent& event) {
    const auto handlers = handlers_; // a handler may add and remove some
    for (const auto& handler : handlers) {
        if (handler->event_type == event.type && !handler->is_removed)
            call_logged(log_, [&] { handler->call(event); });
    }
}

void x_dispatcher_t::add_handler(int event_type, event_handler_t handler) {
    send([&] { handlers_.push_back(std::make_shared<handler_t>(handler_t{event_type, handler})); });
}

void x_dispatcher_t::remove_handler(int event_type, const void* bound_object) {
    send([&] {
        std::erase_if(handlers_, [&](const auto& handler) {
            if (handler->event_type != event_type || handler->call.bound_object() != bound_object)
                return false;
            handler->is_removed = true;
            return true;
        });
    });
}

std::vector<unsigned long> x_dispatcher_t::root_property(unsigned long name, unsigned long type,
                                                         bool deletes) {
    constexpr long most = 1 << 16;
    std::vector<unsigned long> numbers;
    send([&] {
        Atom found = None;
        int bits = 0;
        unsigned long count = 0, left = 0;
        unsigned char* data = nullptr;
        XGetWindowProperty(
            display_, root_window_, name, 0, most, deletes, type, &found, &bits, &count, &left, &data);
        if (!data)
            return;
        const auto assign = [&](const auto* first) { numbers.assign(first, first + count); };
        if (bits == 32) // which Xlib gives as longs
            assign(reinterpret_cast<const unsigned long*>(data));
        else if (bits == 16)
            assign(reinterpret_cast<const uint16_t*>(data));
        XFree(data);
    });
    return numbers;
}

void x_dispatcher_t::select_input(unsigned long window, long event_mask) {
    send([&] {
        XWindowAttributes attributes;
        if (XGetWindowAttributes(display_, window, &attributes))
            XSelectInput(display_, window, attributes.your_event_mask | event_mask);
    });
}

void x_dispatcher_t::select_xi_event(int event_type, bool masters_only) {
    send([&] {
        if (xinput_opcode_ < 0)
            return;
        const bool masters = masters_only && event_type != XI_HierarchyChanged;
        uint32_t& bits = xi_masks_[masters ? 1 : 0];
        bits |= 1u << event_type;
        unsigned char bytes[4] = {};
        for (int event = 0; event < 32; ++event) {
            if (bits >> event & 1)
                XISetMask(bytes, event);
        }
        XIEventMask mask = {masters ? XIAllMasterDevices : XIAllDevices, sizeof(bytes), bytes};
        XISelectEvents(display_, root_window_, &mask, 1);
    });
}

} // namespace app
