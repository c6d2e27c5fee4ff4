/*
 * Plays records to a receiver on a desktop of its own and asks the X server what came of them:
 * which keys and buttons are down, where the pointer is and which events a window got. The fixture
 * delivers records and waits for the server, so a test can look right after play(). What the
 * viewer would be told is collected on "x11" and taken from there. The last two tests put a
 * desktop_state_watch_t on the same connection and look at what its listener hears.
 */
#include "input/input_receiver.h"

#include <gtest/gtest.h>

#include "base/threads/test_rest.h"
#include "input/desktop_state_watch.h"
#include "input/key_codes.h"
#include "input/test_typing.h"

#include <X11/Xlib.h>

namespace app {
namespace {

using peer::input_trouble_t;
using peer::key_t;
using peer::pointer_t;

// With a character the record becomes a char_key, without one a plain key; "locks" adds the lock
// flags that the viewer claims.
ref_ptr<packet_t> key(uint16_t code, bool is_down, char32_t character = 0, uint16_t locks = 0) {
    const auto record = make_ref<key_t>();
    record->op = character ? key_t::op_t::char_key : key_t::op_t::key;
    record->key = code;
    record->flags = static_cast<uint16_t>(locks | (is_down ? 0 : key_t::release));
    record->code_point = character;
    return record;
}

ref_ptr<packet_t> pointer(point_t place, uint32_t buttons = 0, int16_t wheel = 0) {
    const auto record = make_ref<pointer_t>();
    // The cast wraps: 70000 would become 4464.
    record->x = static_cast<uint16_t>(place.x);
    record->y = static_cast<uint16_t>(place.y);
    record->buttons = buttons;
    record->wheel = wheel;
    return record;
}

class remote_input_t : public testing::Test {
protected:
    remote_input_t() {
        log_set_file_path(desktop_.path("log"));
        host_.receiver.set_monitor(rect_t({0, 0}, {640, 480}));
    }

    // Sends all records before it waits once, so they can pile up in the queue as they would from
    // a fast viewer.
    void play(std::initializer_list<ref_ptr<packet_t>> records) {
        for (const auto& record : records)
            host_.deliver(record);
        settle();
    }
    void settle() {
        // The round trip on the receiver's own connection makes the server handle its requests
        // before another connection asks for the result.
        host_.x11.send([this] { XSync(host_.x11.display(), 0); });
    }
    std::vector<uint32_t> troubles() {
        std::vector<uint32_t> told;
        // Swapped on "x11", where the receiver reports. This empties the list, so each check sees
        // only what came since the last.
        host_.x11.send([&] { told.swap(host_.troubles); });
        return told;
    }

    // Stands before host_, which is built on it and has to go first.
    test_desktop_t desktop_{{640, 480}};
    host_t host_{desktop_};
};

TEST_F(remote_input_t, lets_go_of_what_is_held_whatever_has_changed) {
    play({key(KC_LSHIFT, true), key(KC_A, true, U'A'), pointer({100, 50}, pointer_t::left_down)});
    EXPECT_EQ(keys_down(desktop_), (std::vector{38, 50}));
    EXPECT_EQ(pointer_state(desktop_).mask, unsigned{ShiftMask | Button1Mask});
    EXPECT_EQ(pointer_state(desktop_).place, (point_t{100, 50}));
    EXPECT_EQ(troubles(), std::vector<uint32_t>{input_trouble_t::pointer_works});

    // The local user begins to type: what is held can go, and nothing else happens.
    press_real_key(desktop_, 30, true);
    press_real_key(desktop_, 30, false);
    ASSERT_TRUE(eventually([&] { return !host_.local_input.is_idle(); }));
    // The button goes up though the pointer stays at {100, 50}, as the last check shows. The
    // refused B must not set its caps lock either: the mask below has Shift alone. Only the press
    // is reported, not the releases.
    play({key(KC_A, false, U'a'),
          pointer({200, 90}, pointer_t::left_up),
          key(KC_B, true, U'b', key_t::caps_lock)});
    EXPECT_EQ(keys_down(desktop_), std::vector{50});
    EXPECT_EQ(pointer_state(desktop_).mask, unsigned{ShiftMask});
    EXPECT_EQ(troubles(), std::vector<uint32_t>{input_trouble_t::key_refused});

    // Shift is still held here and must be up as soon as this returns, without a settle().
    host_.receiver.allow_input(false);
    EXPECT_TRUE(keys_down(desktop_).empty());
    play({key(KC_B, true), key(KC_B, false), pointer({10, 10})});
    EXPECT_EQ(pointer_state(desktop_).place, (point_t{100, 50}));
    EXPECT_EQ(troubles(), std::vector<uint32_t>{input_trouble_t::key_refused});
}

// A left hand has exchanged them there, and somebody the directions of the wheel.
TEST_F(remote_input_t, presses_the_buttons_that_the_viewer_means) {
    desktop_.click(point_t{10, 10}); // the server's own mouse has fewer buttons than XTEST
    // Button 3 of the device now counts as 1, and 5 as 4. For the left button and a turn up, the
    // injector has to press 3 and 5 so that programs see 1 and 4.
    desktop_.run({"xmodmap", "-e", "pointer = 3 2 1 5 4"});
    Display* const display = XOpenDisplay(desktop_.display().c_str());
    XSelectInput(display, DefaultRootWindow(display), ButtonPressMask);
    // The server has to know of the selection before the records play, or the presses would go
    // unseen.
    XSync(display, 0);
    play({pointer({20, 20}, pointer_t::left_down),
          pointer({20, 20}, pointer_t::left_up),
          pointer({20, 20}, 0, 300)});
    for (const unsigned button : {1u, 4u}) {
        XEvent event;
        XNextEvent(display, &event);
        EXPECT_EQ(event.xbutton.button, button);
    }
    EXPECT_EQ(pointer_state(desktop_).mask, 0u);
    XCloseDisplay(display);
}

TEST_F(remote_input_t, of_two_viewers_holds_what_either_holds) {
    // Shares the injector with the fixture's receiver, and that is where the two viewers meet. It
    // gets no monitor, as it plays only keys.
    input_receiver_t other(host_.x11, host_.injector, host_.local_input, [](const peer::record_t&) {});
    const auto handlers = other.record_handlers();
    const auto play_other = [&](const ref_ptr<packet_t>& record) {
        for (const record_handler_t& handler : handlers) {
            if (handler.type == record->type())
                handler.call(record);
        }
        settle();
    };
    other.allow_input(true);
    play({key(KC_LSHIFT, true), key(KC_A, true)});
    play_other(key(KC_LSHIFT, true));
    play_other(key(KC_C, true));
    // Shift (50) stays down for the other viewer. When he loses control, 50 and his C (54) go up,
    // while A (38) of the first remains.
    play({key(KC_LSHIFT, false)});
    EXPECT_EQ(keys_down(desktop_), (std::vector{38, 50, 54}));
    other.allow_input(false);
    EXPECT_EQ(keys_down(desktop_), std::vector{38});
}

TEST_F(remote_input_t, never_presses_on_a_protected_window) {
    Display* const display = XOpenDisplay(desktop_.display().c_str());
    const Window window =
        XCreateSimpleWindow(display, DefaultRootWindow(display), 100, 100, 200, 100, 0, 0, 0);
    XSelectInput(display, window, KeyPressMask | ButtonPressMask | ButtonReleaseMask | StructureNotifyMask);
    XMapWindow(display, window);
    // The focus can be set only on a window that is viewable; before that the server answers with
    // an error.
    for (XEvent event; XNextEvent(display, &event), event.type != MapNotify;) {
    }
    XSetInputFocus(display, window, RevertToParent, CurrentTime);
    XSync(display, 0);
    host_.injector.protect_window(window);

    // A click lands where the record says, not where the pointer was.
    play({pointer({10, 10}),
          pointer({150, 150}, pointer_t::left_down),
          pointer({150, 150}, pointer_t::left_up),
          pointer({150, 150}, 0, 300),
          key(KC_RETURN, true),
          key(KC_RETURN, false)});
    XSync(display, 0);
    EXPECT_EQ(XPending(display), 0);
    // The move to {10, 10} works and the click doesn't. The release and the wheel fail too, but
    // the viewer already knows that the pointer is refused, so nothing more is said. The key's
    // release isn't reported.
    EXPECT_EQ(troubles(),
              (std::vector<uint32_t>{input_trouble_t::pointer_works,
                                     input_trouble_t::click_refused,
                                     input_trouble_t::key_refused}));

    // Keys that lead to another window work: a window manager takes the last one.
    play({key(KC_LALT, true), key(KC_A, true), key(KC_TAB, true, U'a'), key(KC_TAB, true)});
    EXPECT_EQ(keys_down(desktop_), (std::vector{23, 64}));
    EXPECT_EQ(troubles(), std::vector<uint32_t>(2, input_trouble_t::key_refused));
    play({key(KC_TAB, false), key(KC_LALT, false), key(KC_TAB, true)});
    EXPECT_EQ(troubles(), std::vector<uint32_t>{input_trouble_t::key_refused});
    // Throws away the events of the keys that were let through, so that the count below starts at
    // nothing.
    XSync(display, 1);

    host_.injector.unprotect_window(window);
    play({pointer({150, 150}, pointer_t::left_down),
          pointer({150, 150}, pointer_t::left_up),
          key(KC_RETURN, true)});
    XSync(display, 0);
    // Button press, button release and key press; the window didn't select key releases.
    EXPECT_EQ(XPending(display), 3);
    XCloseDisplay(display);
}

TEST_F(remote_input_t, survives_any_records) {
    // The seed is fixed, so a failure comes back in the next run of the same build.
    std::minstd_rand random(7);
    for (int i = 0; i < 3000; ++i) {
        switch (random() % 4) {
        case 0:
            // A third of the keys carry no character, and presses and releases needn't match.
            host_.deliver(key(static_cast<uint16_t>(random() % 130),
                              random() % 2,
                              random() % 3 ? random() % 0x500 : 0,
                              static_cast<uint16_t>(random() % 8)));
            break;
        case 1:
            // Places go beyond the monitor of 640 by 480 and have to be clamped; the button bits
            // come in mixtures that no mouse would send.
            host_.deliver(pointer({static_cast<int>(random() % 70000), static_cast<int>(random() % 700)},
                                  static_cast<uint32_t>(random() % 64)));
            break;
        case 2: {
            const auto record = make_ref<peer::virtual_key_t>();
            record->virtual_key = static_cast<uint8_t>(random());
            record->is_down = random() % 2;
            host_.deliver(record);
            break;
        }
        default:
            // About one round in 400 changes the permission, so keys and buttons are held on both
            // sides of such a change.
            if (random() % 100 == 0)
                host_.receiver.allow_input(random() % 2);
        }
    }
    host_.receiver.allow_input(false);
    EXPECT_TRUE(keys_down(desktop_).empty());
    // The two locks may be left on, since they are states and not held keys.
    EXPECT_EQ(pointer_state(desktop_).mask & ~unsigned{LockMask | Mod2Mask}, 0u);
}

// Written on "x11", so a test reads it through a copy made there.
struct state_log_t : desktop_state_listener_t {
    void cursor_changed(const ref_ptr<cursor_shape_t>&) override { ++cursors; }
    void pointer_changed(point_t now, bool) override {
        place = now;
        ++pointers;
    }
    void layout_changed(uint32_t number) override { layout = number; }
    void active_monitor_changed(const string_t& name) override { monitor = name; }

    int cursors = 0, pointers = 0;
    point_t place;
    uint32_t layout = 0;
    string_t monitor;
};

TEST_F(remote_input_t, viewers_hear_of_each_change_of_the_desktop_and_of_nothing_else) {
    screen_t screen(host_.x11);
    desktop_state_watch_t watch(screen, host_.local_input);
    watch.set_pointer_mode(desktop_state_watch_t::pointer_mode_t::always);
    state_log_t log;
    watch.add_listener(log);
    const auto read = [&] {
        state_log_t copy;
        host_.x11.send([&] { copy = log; });
        return copy;
    };
    // A new listener hears of the present state at once, without any change.
    EXPECT_EQ(read().cursors, 1);
    EXPECT_EQ(read().layout, 45u);

    play({pointer({33, 44})});
    EXPECT_TRUE(eventually([&] { return read().place == point_t{33, 44}; }));
    host_.x11.send([&] { // as a program does, without any mouse
        XWarpPointer(host_.x11.display(), 0, host_.x11.root_window(), 0, 0, 0, 0, 99, 88);
    });
    settle();
    EXPECT_TRUE(eventually([&] { return read().place == point_t{99, 88}; }));
    set_layout(desktop_, {"us,de", ",", 1});
    EXPECT_TRUE(eventually([&] { return read().layout == 28; }));
    desktop_.run({"xsetroot", "-cursor_name", "watch"});
    // Not an exact count, as one new cursor may be reported more than once.
    EXPECT_TRUE(eventually([&] { return read().cursors >= 2; }));

    desktop_.start_window_manager();
    const child_process_t program = desktop_.start({HELPERS "/gtk_entry_helper", desktop_.path("typed")});
    EXPECT_TRUE(eventually([&] { return read().monitor == screen.layout().primary().name; }));

    const int before = read().pointers;
    // The pointer is reported again though it hasn't moved, and exactly once.
    watch.request_notify();
    EXPECT_EQ(read().pointers, before + 1);
    // The log was made after the watch and is destroyed before it, so the watch must let go of it
    // here.
    watch.remove_listener(log);
}

TEST_F(remote_input_t, sleeps_while_nothing_happens) {
    screen_t screen(host_.x11);
    desktop_state_watch_t watch(screen, host_.local_input);
    watch.set_pointer_mode(desktop_state_watch_t::pointer_mode_t::always);
    state_log_t log;
    watch.add_listener(log);
    // The watch has a listener and follows the pointer, so it has a reason to work, and still has
    // to come to rest.
    EXPECT_TRUE(comes_to_rest(1000));
    watch.remove_listener(log);
}

} // namespace
} // namespace app
