#include "session/viewer/input_stream.h"

#include <X11/X.h>
#include <gtest/gtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <string>

#include "base/threads/test_support.h"
#include "input/key_codes.h"

namespace app {
namespace {

using peer::pointer_t;

class input_stream : public testing::Test {
protected:
    input_stream() {
        input_.set_peer(peer::capability_flags_t(~uint64_t{0}), characters_t::accents);
        input_.set_allowed(true, true);
    }
    void press(uint8_t keycode, uint32_t keysym) { input_.handle_key({keycode, keysym, 0, true}); }

    // What has left since the last call: "k30 -k30 10,20:1".
    std::string sent() { return std::exchange(sent_, {}); }

    void note(const peer::record_t& record) {
        EXPECT_EQ(record.sub_id(), number_++ % 256);
        if (record.is<peer::key_t>()) {
            const auto& key = static_cast<const peer::key_t&>(record);
            sent_ += (key.flags & peer::key_t::release ? "-k" : "k") + std::to_string(key.key) + " ";
            flags_ = key.flags;
        } else if (record.is<pointer_t>()) {
            const auto& pointer = static_cast<const pointer_t&>(record);
            sent_ += std::to_string(pointer.x) + "," + std::to_string(pointer.y) + ":" +
                     std::to_string(pointer.buttons & ~pointer_t::no_wheel) + " ";
        }
    }

    uint32_t number_ = 0;
    std::string sent_;
    uint16_t flags_ = 0; // of the last key
    std::atomic<int> flushes_ = 0;
    input_stream_t input_{[this](const peer::record_t& record) { note(record); }, [this] { ++flushes_; }};
};

// The other computer takes them from each key that goes down.
TEST_F(input_stream, brings_the_locks_of_this_keyboard_with_a_click) {
    input_.handle_pointer(
        {.place = {1, 1}, .buttons = pointer_t::left_down, .modifiers = ControlMask | Mod2Mask});
    EXPECT_EQ(flags_, peer::key_t::num_lock);
}

// The keypad of a Mac needs no Num Lock. Without it, a point over there would delete a letter.
TEST_F(input_stream, writes_numbers_by_any_keypad) {
    constexpr uint32_t writing[] = {XKB_KEY_KP_7, XKB_KEY_KP_Decimal, XKB_KEY_KP_Separator};
    for (const uint32_t keysym : writing) {
        press(91, keysym);
        EXPECT_EQ(flags_, peer::key_t::num_lock) << keysym;
        input_.release();
    }
    press(91, XKB_KEY_KP_Delete);
    EXPECT_EQ(flags_, 0);
}

TEST_F(input_stream, lets_go_of_all_that_is_down) {
    const auto hold = [&] {
        press(38, XKB_KEY_a);
        press(50, XKB_KEY_Shift_L);
        input_.handle_pointer({{10, 20}, pointer_t::left_down});
        input_.handle_pointer({{11, 20}, pointer_t::right_down});
        input_.handle_pointer({{12, 20}, pointer_t::right_up});
        sent();
    };
    hold();
    input_.release(); // the view has lost the focus
    const std::string released = sent();
    EXPECT_EQ(std::ranges::count(released, 'k'), 2);
    EXPECT_EQ(std::ranges::count(released, '-'), 2);
    EXPECT_NE(released.find("12,20:2"), std::string::npos) << released;
    input_.release();
    EXPECT_EQ(sent(), "");

    hold();
    input_.set_allowed(false, false); // the other user has taken the control away
    EXPECT_EQ(sent(), released);
    press(38, XKB_KEY_a);
    input_.handle_pointer({{1, 1}, pointer_t::left_down});
    input_.type("text");
    EXPECT_EQ(sent(), "");
}

// Super + Space changes his layout, and Alt + Tab his window. Of both, only the first key goes there.
TEST_F(input_stream, opens_no_menu_there_by_what_is_meant_for_this_computer) {
    const auto key = [](uint16_t code) { return "k" + std::to_string(code) + " "; };
    const std::string control = key(KC_LCTRL) + "-" + key(KC_LCTRL);
    press(133, XKB_KEY_Super_L);
    input_.handle_key({65, XKB_KEY_ISO_Next_Group, Mod4Mask, true});
    input_.handle_key({65, XKB_KEY_ISO_Next_Group, Mod4Mask, false});
    input_.handle_key({133, XKB_KEY_Super_L, Mod4Mask, false});
    EXPECT_EQ(sent(), key(KC_LWIN) + control + "-" + key(KC_LWIN));
    press(64, XKB_KEY_Alt_L);
    input_.release();
    EXPECT_EQ(sent(), key(KC_LALT) + control + "-" + key(KC_LALT));
}

TEST_F(input_stream, sends_few_moves_but_always_the_last) {
    for (int x = 1; x <= 100; ++x)
        input_.handle_pointer({{x, 5}});
    const std::string first = sent();
    EXPECT_TRUE(first.starts_with("1,5:0 "));
    EXPECT_LT(std::ranges::count(first, ' '), 50);
    if (!first.ends_with("100,5:0 ")) {
        EXPECT_TRUE(eventually([&] { return flushes_ > 0; }));
        input_.flush();
        EXPECT_EQ(sent(), "100,5:0 ");
    }
    input_.flush();
    input_.handle_pointer({{100, 5}}); // it hasn't moved
    EXPECT_EQ(sent(), "");

    // A click never waits, nor does a key: it is meant for where the pointer is.
    input_.handle_pointer({{7, 7}, pointer_t::left_down});
    input_.handle_pointer({{7, 7}, pointer_t::left_up});
    EXPECT_EQ(sent(), "7,7:1 7,7:2 ");
}

} // namespace
} // namespace app
