#include "ui/toolkit/keyboard_grab.h"

#include <X11/XKBlib.h>
#include <X11/extensions/XInput2.h>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <span>
#include <utility>

#include "input/key_codes.h"

namespace app {

namespace {

// Those that begin a command, or are one.
constexpr key_code_t first_keys[] = {KC_LWIN, KC_RWIN,   KC_APPS,   KC_LCTRL, KC_RCTRL, KC_LALT,
                                     KC_RALT, KC_LSHIFT, KC_RSHIFT, KC_PRINT, KC_PAUSE, KC_F1,
                                     KC_F2,   KC_F3,     KC_F4,     KC_F5,    KC_F6,    KC_F7,
                                     KC_F8,   KC_F9,     KC_F10,    KC_F11,   KC_F12};

int is_key(Display* /*display*/, XEvent* event, char* found) {
    *reinterpret_cast<bool*>(found) |= event->type == GenericEvent;
    return False; // it stays in the queue
}

// Such a key comes as an event of XInput 2, which GDK doesn't know. It gets an ordinary one. Just before, the
// X server tells that the window has lost the keyboard, to itself.
GdkFilterReturn on_x_event(GdkXEvent* x_event, GdkEvent* /*event*/, void* view) {
    XEvent& event = *static_cast<XEvent*>(x_event);
    if (event.type == FocusOut && event.xfocus.mode == NotifyGrab) {
        bool is_own = false;
        XEvent none;
        XSync(event.xfocus.display, False); // then the key is in the queue, too
        XCheckIfEvent(event.xfocus.display, &none, is_key, reinterpret_cast<char*>(&is_own));
        return is_own ? GDK_FILTER_REMOVE : GDK_FILTER_CONTINUE;
    }
    // He has turned to another window while such a key is down. GDK leaves that for the end of the grab, of
    // which only the root window hears.
    if ((event.type == FocusOut || event.type == FocusIn) && event.xfocus.mode == NotifyWhileGrabbed)
        event.xfocus.mode = NotifyNormal;
    if (event.type != GenericEvent || !XGetEventData(event.xcookie.display, &event.xcookie))
        return GDK_FILTER_CONTINUE;
    XGenericEventCookie cookie = event.xcookie;
    if (cookie.evtype == XI_KeyPress || cookie.evtype == XI_KeyRelease) {
        const XIDeviceEvent& key = *static_cast<const XIDeviceEvent*>(cookie.data);
        GdkWindow* const window =
            gtk_widget_get_window(gtk_widget_get_toplevel(static_cast<GtkWidget*>(view)));
        event.xkey = {.type = cookie.evtype == XI_KeyPress ? KeyPress : KeyRelease,
                      .serial = key.serial,
                      .send_event = False,
                      .display = key.display,
                      .window = GDK_WINDOW_XID(window),
                      .root = key.root,
                      .subwindow = 0,
                      .time = key.time,
                      .x = 0,
                      .y = 0,
                      .x_root = static_cast<int>(key.root_x),
                      .y_root = static_cast<int>(key.root_y),
                      .state = static_cast<unsigned>(key.mods.effective | key.group.effective << 13),
                      .keycode = static_cast<unsigned>(key.detail),
                      .same_screen = True};
    }
    XFreeEventData(cookie.display, &cookie);
    return GDK_FILTER_CONTINUE;
}

// What is pressed beside a key that is still down belongs to others now.
void end_grab(Display* display) {
    int count = 0;
    XIDeviceInfo* const devices = XIQueryDevice(display, XIAllMasterDevices, &count);
    for (const XIDeviceInfo& device : std::span(devices, static_cast<size_t>(devices ? count : 0))) {
        if (device.use == XIMasterKeyboard)
            XIUngrabDevice(display, device.deviceid, CurrentTime);
    }
    if (devices)
        XIFreeDeviceInfo(devices);
}

// After a change of the keymap a desktop takes its own keys anew, and would be asked first again. It needs a
// moment; programs that type change the keymap all the time.
constexpr uint32_t desktop_pause_ms = 500;

bool has_xinput2(Display* display) {
    static const bool has_it = [display] {
        int opcode = 0, event = 0, error = 0, major = 2, minor = 0;
        return XQueryExtension(display, "XInputExtension", &opcode, &event, &error) &&
               XIQueryVersion(display, &major, &minor) == Success;
    }();
    return has_it;
}

} // namespace

keyboard_grab_t::~keyboard_grab_t() {
    take_first_keys(false);
    release();
}

void keyboard_grab_t::on_key(uint16_t keycode, bool is_down, bool is_wanted) {
    if (!is_down) {
        down_.erase(keycode);
        if (down_.empty())
            release();
        return;
    }
    down_.insert(keycode);
    const bool has_first_key = std::ranges::any_of(first_keys_, [this](uint8_t first) {
        return down_.contains(first);
    }); // which holds the keyboard itself
    if (is_held_ || has_first_key || !is_wanted)
        return;
    GdkWindow* const window = gtk_widget_get_window(gtk_widget_get_toplevel(view_.gtk()));
    is_held_ = gdk_keyboard_grab(window, TRUE, gtk_get_current_event_time()) == GDK_GRAB_SUCCESS;
}

void keyboard_grab_t::release() {
    down_.clear();
    if (std::exchange(is_held_, false))
        gdk_keyboard_ungrab(GDK_CURRENT_TIME);
}

// The X server asks first who has come last. Window managers use the older kind of grab, which doesn't
// exclude this one; where somebody has this kind, he keeps the key.
void keyboard_grab_t::take_first_keys(bool on) {
    if (!on)
        again_.stop(); // also where none was free
    if (on != first_keys_.empty())
        return;
    Display* const display = gdk_x11_get_default_xdisplay();
    const Window root = DefaultRootWindow(display);
    XIGrabModifiers modifiers = {.modifiers = static_cast<int>(XIAnyModifier), .status = 0};
    if (!on) {
        takes_again_ = false;
        g_signal_handlers_disconnect_by_data(gdk_keymap_get_default(), this);
        gdk_window_remove_filter(nullptr, on_x_event, view_.gtk());
        for (const uint8_t keycode : std::exchange(first_keys_, {}))
            XIUngrabKeycode(display, XIAllMasterDevices, keycode, root, 1, &modifiers);
        end_grab(display);
        XFlush(display);
        return;
    }
    if (!has_xinput2(display))
        return;
    // While one of them is down, other keys would come as if the first layout were active.
    unsigned controls = XkbPCF_GrabsUseXKBStateMask | XkbPCF_LookupStateWhenGrabbed;
    XkbSetPerClientControls(display, controls, &controls);
    // Another session's window, which the user has just left, lets go of them when it hears of that.
    if (!grab_first_keys())
        again_.start(desktop_pause_ms);
    if (first_keys_.empty())
        return;
    gdk_window_add_filter(nullptr, on_x_event, view_.gtk());
    const auto on_keymap_changed = +[](GdkKeymap* /*keymap*/, keyboard_grab_t* self) {
        if (!std::exchange(self->takes_again_, true))
            self->again_.start(desktop_pause_ms);
    };
    g_signal_connect(gdk_keymap_get_default(), "keys-changed", G_CALLBACK(on_keymap_changed), this);
}

bool keyboard_grab_t::grab_first_keys() {
    bool has_all = true;
    Display* const display = gdk_x11_get_default_xdisplay();
    const Window root = DefaultRootWindow(display);
    XIGrabModifiers modifiers = {.modifiers = static_cast<int>(XIAnyModifier), .status = 0};
    unsigned char bits[XIMaskLen(XI_KeyRelease)] = {};
    XISetMask(bits, XI_KeyPress);
    XISetMask(bits, XI_KeyRelease);
    XIEventMask mask = {.deviceid = XIAllMasterDevices, .mask_len = sizeof(bits), .mask = bits};
    // By what they do and, for a view that sends places, by where they are.
    const auto is_first = [](uint16_t key) { return std::ranges::count(first_keys, key) > 0; };
    for (unsigned keycode = 8; keycode < 256; ++keycode) {
        const auto keysym =
            static_cast<uint32_t>(XkbKeycodeToKeysym(display, static_cast<KeyCode>(keycode), 0, 0));
        if (!is_first(keysym_to_key_code(keysym)) &&
            !is_first(x_keycode_to_key_code(static_cast<uint8_t>(keycode))))
            continue;
        if (XIGrabKeycode(display,
                          XIAllMasterDevices,
                          static_cast<int>(keycode),
                          root,
                          XIGrabModeAsync,
                          XIGrabModeAsync,
                          True,
                          &mask,
                          1,
                          &modifiers) == 0)
            first_keys_.push_back(static_cast<uint8_t>(keycode));
        else
            has_all = false;
    }
    return has_all;
}

// Whoever takes a key once more comes last again, and no press gets lost in between.
void keyboard_grab_t::take_again() {
    again_.stop();
    takes_again_ = false;
    if (first_keys_.empty())
        return take_first_keys(true);
    const std::vector<uint8_t> old = std::exchange(first_keys_, {});
    grab_first_keys();
    if (first_keys_.empty()) { // this keyboard has none of them
        first_keys_ = old;
        return take_first_keys(false);
    }
    Display* const display = gdk_x11_get_default_xdisplay();
    XIGrabModifiers modifiers = {.modifiers = static_cast<int>(XIAnyModifier), .status = 0};
    for (const uint8_t keycode : old) {
        if (std::ranges::count(first_keys_, keycode) == 0)
            XIUngrabKeycode(display, XIAllMasterDevices, keycode, DefaultRootWindow(display), 1, &modifiers);
    }
    XFlush(display);
}

} // namespace app
