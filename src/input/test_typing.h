/*
 * Plays both ends of remote typing within one process. A typist_t works out which keys write a
 * character, and a viewer_t presses them on its own X server, reads them back from its window in a
 * thread, has a composer turn them into records and hands these to a line. The line leads to
 * host_t::deliver(), directly or through a bad_line_t, and the host's receiver acts on them.
 * Records arrive in the thread of the viewer or of the line, so both host and line have to outlive
 * the viewer, whose destructor waits for its thread.
 */
#pragma once

#include <gtest/gtest.h> // before Xlib, whose macros spoil it

#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XInput.h>
#include <X11/extensions/XTest.h>
#include <xkbcommon/xkbcommon.h>

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <random>
#include <span>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "base/bytes/fifo.h"
#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "input/borrowed_keys.h"
#include "input/input_receiver.h"
#include "input/key_composer.h"

// For tests only: two computers with a keyboard each, and what lies between the keys of one and the programs
// of the other.

#undef None // Xlib's macros spoil names that tests use
#undef Bool

namespace app {

// A keyboard's layout, and the locks that are on.
struct test_layout_t {
    std::string layouts;  // "us,ru"
    std::string variants; // ",phonetic"
    // Counts from 0 within "layouts": with "us,ru", 1 is Russian.
    int group = 0;
    bool caps_lock = false;
    bool num_lock = false;

    // Tells the cases of a test apart in its messages: "us,de" with variants ",", group 1 and Num
    // Lock gives "us,de(,) 1 num".
    std::string name() const {
        return layouts + "(" + variants + ") " + std::to_string(group) + (caps_lock ? " caps" : "") +
               (num_lock ? " num" : "");
    }
};

// Gives the desktop this keymap first and then its group and locks, which refer to the new keymap.
// The empty option drops those that an earlier call of setxkbmap has left.
inline void set_layout(const test_desktop_t& desktop, const test_layout_t& layout) {
    desktop.run({"setxkbmap", "-layout", layout.layouts, "-variant", layout.variants, "-option", ""});
    Display* const display = XOpenDisplay(desktop.display().c_str());
    XkbLockGroup(display, XkbUseCoreKbd, static_cast<unsigned>(layout.group));
    // The mask names both locks, so one that isn't wanted is switched off, not left as it was.
    XkbLockModifiers(display,
                     XkbUseCoreKbd,
                     LockMask | Mod2Mask,
                     (layout.caps_lock ? LockMask : 0) | (layout.num_lock ? Mod2Mask : 0));
    // Closing syncs with the server, so the group and locks are in force when this returns.
    XCloseDisplay(display);
}

inline std::string real_keyboard(const test_desktop_t& desktop) { // its number
    const std::string id = desktop.run({"xinput", "list", "--id-only", "Xvfb keyboard"});
    // xinput ends the number with a line break, which mustn't get into the arguments of the next
    // command.
    return id.substr(0, id.find('\n'));
}

// As somebody who sits there: not through XTEST's devices, but through the server's own keyboard.
inline void press_real_key(const test_desktop_t& desktop, uint8_t keycode, int is_down) {
    Display* const display = XOpenDisplay(desktop.display().c_str());
    int count = 0;
    XDeviceInfo* const devices = XListInputDevices(display, &count);
    for (const XDeviceInfo& info : std::span(devices, static_cast<size_t>(count))) {
        // Other devices are passed over; if none has this name, nothing is pressed.
        if (std::string(info.name) != "Xvfb keyboard")
            continue;
        XDevice* const device = XOpenDevice(display, info.id);
        XTestFakeDeviceKeyEvent(display, device, keycode, is_down, nullptr, 0, 0);
        XCloseDevice(display, device);
    }
    XFreeDeviceList(devices);
    XCloseDisplay(display);
}

// The keys that somebody presses to write a text on a keyboard, as xkbcommon understands it.
struct stroke_t {
    uint8_t keycode;
    // Keycodes, pressed in this order before the key and let go in the same order after it.
    std::vector<uint8_t> modifiers; // that he holds for it

    void press(Display* keyboard) const {
        const auto key = [&](uint8_t number, int is_down) {
            XTestFakeKeyEvent(keyboard, number, is_down, 0);
            // The server has taken each event before the next is sent, also where another
            // connection sends that one.
            XSync(keyboard, 0);
        };
        for (const uint8_t modifier : modifiers)
            key(modifier, true);
        key(keycode, true);
        key(keycode, false);
        for (const uint8_t modifier : modifiers)
            key(modifier, false);
    }
};

// Looks for keys in a keymap of its own, compiled from the layout's names, and never asks a
// server. What it finds holds only on a desktop that set_layout() has given the same layout. The
// const strokes() still changes state_, so two threads can't share one typist.
class typist_t {
public:
    explicit typist_t(const test_layout_t& layout)
        : context_(xkb_context_new(XKB_CONTEXT_NO_FLAGS)), layout_(layout) {
        const xkb_rule_names names = {"evdev", "pc105", layout.layouts.c_str(), layout.variants.c_str(), ""};
        keymap_ = xkb_keymap_new_from_names(context_, &names, XKB_KEYMAP_COMPILE_NO_FLAGS);
        state_ = xkb_state_new(keymap_);
    }
    ~typist_t() {
        xkb_state_unref(state_);
        xkb_keymap_unref(keymap_);
        xkb_context_unref(context_);
    }

    // None where the keyboard can't write it.
    std::vector<stroke_t> strokes(char32_t character) const {
        // A single key comes first. One whose keysym is from 0xff80 to 0xffbd doesn't count, even
        // if it writes the character.
        if (const auto stroke = find([&](uint8_t key) {
                const uint32_t keysym = xkb_state_key_get_one_sym(state_, key);
                return xkb_state_key_get_utf32(state_, key) == character &&
                       (keysym < 0xff80 || keysym > 0xffbd);
            }))
            return {*stroke};
        static constexpr struct {
            uint32_t dead;
            // Read in pairs, so each string needs an even length. For "ê" the first row matches at
            // i = 0, which gives the dead circumflex and then "e". A space as the letter stands
            // for the accent alone, as in " ^".
            std::u32string_view letters; // each with its accent behind it
        } accents[] = {
            {XKB_KEY_dead_circumflex, U"eêEÊaâoôuûiî ^"},
            {XKB_KEY_dead_diaeresis, U"eëEËuüiïaäoö"},
            {XKB_KEY_dead_acute, U"eéEÉaáoó"},
            {XKB_KEY_dead_grave, U"eèaàEÈ `"},
            {XKB_KEY_dead_tilde, U"nñNÑ ~"},
        };
        for (const auto& [dead, letters] : accents) {
            for (size_t i = 0; i < letters.size(); i += 2) {
                if (letters[i + 1] != character)
                    continue;
                const auto accent =
                    find([&](uint8_t key) { return xkb_state_key_get_one_sym(state_, key) == dead; });
                const auto letter =
                    find([&](uint8_t key) { return xkb_state_key_get_utf32(state_, key) == letters[i]; });
                // Both keys are needed. Where one is missing the search goes on, and ends with no
                // strokes, on which callers leave the character out.
                if (accent && letter)
                    return {*accent, *letter};
            }
        }
        return {};
    }

private:
    // Tries all keys with nothing held, then with Shift, AltGr and both, and returns the first
    // match, so it has as few modifiers as possible. The locks count as well: on an American
    // keyboard with Caps Lock, "a" isn't found with nothing held, and comes out as key 38 with
    // Shift.
    template <class Writes>
    std::optional<stroke_t> find(Writes writes) const {
        static constexpr uint8_t shift = 50, alt_gr = 108;
        const xkb_mod_mask_t locks = (layout_.caps_lock ? LockMask : 0) | (layout_.num_lock ? Mod2Mask : 0);
        for (const unsigned held : {0, ShiftMask, Mod5Mask, ShiftMask | Mod5Mask}) {
            // This has to come before any question to state_, whose answers depend on modifiers,
            // locks and group.
            xkb_state_update_mask(
                state_, held, 0, locks, 0, 0, static_cast<xkb_layout_index_t>(layout_.group));
            // Without an AltGr key in this layout, holding key 108 wouldn't set Mod5, so what the
            // keymap has there is out of reach.
            if (held & Mod5Mask && xkb_state_key_get_one_sym(state_, alt_gr) != XKB_KEY_ISO_Level3_Shift)
                continue;
            for (uint8_t key = 9; key < 128; ++key) {
                if (!writes(key))
                    continue;
                stroke_t stroke = {key, {}};
                if (held & ShiftMask)
                    stroke.modifiers.push_back(shift);
                if (held & Mod5Mask)
                    stroke.modifiers.push_back(alt_gr);
                return stroke;
            }
        }
        return {};
    }

    xkb_context* context_;
    xkb_keymap* keymap_;
    xkb_state* state_;
    const test_layout_t layout_;
};

using viewer_line_t = callable_t<void(const ref_ptr<packet_t>& record)>; // carries records to the host

// Carries records in order, but as a bad line does: later, unevenly, and for a second not at all.
class bad_line_t {
public:
    // The thread starts at once and uses the other members, so thread_ has to stay the last of
    // them.
    explicit bad_line_t(viewer_line_t deliver) : deliver_(std::move(deliver)), thread_([this] { run(); }) {}
    // Loses nothing: run() goes on after ends_ is set until it finds the queue empty, and the join
    // waits for that.
    ~bad_line_t() {
        {
            const std::lock_guard lock(mutex_);
            ends_ = true;
        }
        thread_.join();
    }
    // Only queues the record, so the sender never waits for the line.
    void send(const ref_ptr<packet_t>& record) {
        const std::lock_guard lock(mutex_);
        records_.push_back(record);
    }

private:
    void run() {
        // A fixed seed gives the same delays in each run.
        std::minstd_rand random(1);
        for (int turn = 0;; ++turn) {
            // 0 to 79 ms before each delivery, and a full second in the eleventh turn. What is
            // sent meanwhile arrives in one go.
            sleep_ms(turn == 10 ? 1000 : random() % 80);
            std::deque<ref_ptr<packet_t>> arrived;
            {
                const std::lock_guard lock(mutex_);
                // Takes all records out under the lock and delivers them without it, or send()
                // would have to wait for the host.
                arrived.swap(records_);
                if (ends_ && arrived.empty())
                    return;
            }
            for (const auto& record : arrived)
                deliver_(record);
        }
    }

    const viewer_line_t deliver_;
    std::mutex mutex_;
    std::deque<ref_ptr<packet_t>> records_;
    bool ends_ = false;
    std::thread thread_;
};

// The viewer's desktop, with a window whose keys go to a composer, as in a session.
class viewer_t {
public:
    // Opens two connections: display_ for the window, which thread_ reads, and keyboard_ for the
    // keys that the test presses. That way the two threads don't share one of Xlib's.
    viewer_t(const std::string& display, viewer_line_t line)
        : display_(XOpenDisplay(display.c_str())), keyboard_(XOpenDisplay(display.c_str())),
          line_(std::move(line)), x11_(display.c_str()), borrowed_keys_(x11_),
          composer_([this](peer::record_t& record) { send(record); }) {
        window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 300, 200, 0, 0, 0);
        XSelectInput(display_, window_, KeyPressMask | KeyReleaseMask | StructureNotifyMask);
        XMapWindow(display_, window_);
        // A key that is held repeats as presses alone, without releases between them that nobody
        // has made.
        XkbSetDetectableAutoRepeat(display_, 1, nullptr);
        // The server refuses the focus to a window that isn't viewable yet.
        for (XEvent event; XNextEvent(display_, &event), event.type != MapNotify;) {
        }
        XSetInputFocus(display_, window_, RevertToParent, CurrentTime);
        XSync(display_, 0);
        // Comes last, since from here on display_ belongs to the thread.
        thread_ = std::thread([this] { run(); });
    }
    // The thread blocks in XNextEvent, so a message to its window wakes it. With an empty event
    // mask it goes to the client that created the window. Keys pressed before it are ahead in the
    // queue and are still sent.
    ~viewer_t() {
        XClientMessageEvent stop{};
        stop.type = ClientMessage;
        stop.window = window_;
        stop.format = 32;
        XSendEvent(keyboard_, window_, 0, 0, reinterpret_cast<XEvent*>(&stop));
        XFlush(keyboard_);
        thread_.join();
        XCloseDisplay(keyboard_);
        XCloseDisplay(display_);
    }

    // Applies to keys that the window has yet to read, too, so a test waits for the text of one
    // setting before it chooses the next.
    void set_peer(peer::capability_flags_t capabilities, characters_t wanted) {
        const std::lock_guard lock(mutex_);
        composer_.set_peer(capabilities, wanted);
    }

    void set_pause(uint32_t ms) { pause_ms_ = ms; } // the window is busy for so long before each key

    void key(uint8_t keycode, bool is_down) {
        XTestFakeKeyEvent(keyboard_, keycode, is_down, 0);
        // The server has the key now, but the window's thread may not have read it yet.
        XSync(keyboard_, 0);
    }
    void press(const stroke_t& stroke) { stroke.press(keyboard_); }

private:
    void run() {
        while (true) {
            XEvent event;
            XNextEvent(display_, &event);
            if (event.type == ClientMessage)
                return;
            // Without this, XLookupString would go on with the old keymap.
            if (event.type == MappingNotify)
                XRefreshKeyboardMapping(&event.xmapping);
            if (event.type != KeyPress && event.type != KeyRelease)
                continue;
            // Before the lookup, so that the keymap can change between the key and the question
            // what it means.
            sleep_ms(pause_ms_);
            KeySym keysym = 0;
            char text[16];
            XLookupString(&event.xkey, text, sizeof(text), &keysym, nullptr);
            view_key_event_t key = {.keycode = static_cast<uint8_t>(event.xkey.keycode),
                                    .keysym = static_cast<uint32_t>(keysym),
                                    .state = event.xkey.state,
                                    .is_down = event.type == KeyPress,
                                    .time = static_cast<uint32_t>(event.xkey.time)};
            // The keysym may stem from a later keymap than the key. It is put right in place,
            // before the composer sees it.
            borrowed_keys_.correct(key);
            const std::lock_guard lock(mutex_);
            composer_.handle_key(key);
        }
    }

    // As bytes, which the other end reads.
    void send(peer::record_t& record) {
        // Wraps from 255 to 0.
        record.set_sub_id(number_++);
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        record.write_body(writer);
        ref_ptr<packet_t> read;
        // Anything but a peer::key_t is read as a peer::virtual_key_t; a third kind of record
        // would need its own branch.
        if (record.is<peer::key_t>())
            read = make_ref<peer::key_t>();
        else
            read = make_ref<peer::virtual_key_t>();
        byte_reader_be_t reader(bytes.unread());
        read->read_body(reader);
        line_(read);
    }

    Display* const display_;
    Display* const keyboard_;
    Window window_ = 0;
    const viewer_line_t line_;
    std::atomic<uint32_t> pause_ms_ = 0;
    x_dispatcher_t x11_;
    borrowed_keys_t borrowed_keys_;
    std::mutex mutex_; // guards the composer
    key_composer_t composer_;
    uint8_t number_ = 0;
    std::thread thread_;
};

inline std::vector<int> keys_down(const test_desktop_t& desktop) {
    Display* const display = XOpenDisplay(desktop.display().c_str());
    char bits[32];
    XQueryKeymap(display, bits);
    XCloseDisplay(display);
    std::vector<int> down;
    for (int key = 0; key < 256; ++key) {
        // One bit for each keycode, the lowest first: key 38 is bit 6 of byte 4.
        if (bits[key / 8] >> key % 8 & 1)
            down.push_back(key);
    }
    return down;
}

struct pointer_state_t {
    point_t place;
    unsigned mask; // modifiers, and the buttons from Button1Mask on
};
inline pointer_state_t pointer_state(const test_desktop_t& desktop) {
    Display* const display = XOpenDisplay(desktop.display().c_str());
    Window root = 0, child = 0;
    int x = 0, y = 0;
    pointer_state_t state{};
    // The place is relative to the root window; x and y repeat it for the window asked about and
    // are dropped.
    XQueryPointer(display,
                  DefaultRootWindow(display),
                  &root,
                  &child,
                  &state.place.x,
                  &state.place.y,
                  &x,
                  &y,
                  &state.mask);
    XCloseDisplay(display);
    return state;
}

// The computer that is seen, with a program that writes down what it reads.
class host_t {
public:
    explicit host_t(const test_desktop_t& desktop)
        : x11(desktop.display().c_str()), injector(x11), local_input(x11),
          receiver(x11, injector, local_input,
                   [this](const peer::record_t& record) {
                       if (record.is<peer::input_trouble_t>())
                           troubles.push_back(static_cast<const peer::input_trouble_t&>(record).code);
                   }),
          handlers(receiver.record_handlers()) {
        // Set before a test can deliver its first record.
        receiver.allow_input(true);
    }

    // Runs in the caller's thread and gives the record to each handler of its type; a record
    // without one is ignored.
    void deliver(const ref_ptr<packet_t>& record) {
        for (const record_handler_t& handler : handlers) {
            if (handler.type == record->type())
                handler.call(record);
        }
    }

    // The order of these members matters: each is built from those above it and goes before them.
    // The receiver's callback writes to "troubles", which therefore stands above it.
    x_dispatcher_t x11;
    input_injector_t injector;
    local_input_monitor_t local_input;
    std::vector<uint32_t> troubles; // on "x11"
    input_receiver_t receiver;
    const std::vector<record_handler_t> handlers;
};

} // namespace app
