#include "input/keyboard_layout.h"

#include <gtest/gtest.h>

#include "input/dead_key_table.h"
#include "input/key_codes.h"

#include <xkbcommon/xkbcommon-keysyms.h>

namespace app {
namespace {

TEST(keyboard_layout, has_the_number_that_peers_know) {
    const struct {
        const char *layout, *variant;
        uint32_t number;
        const char* name;
    } cases[] = {
        {"us", "", 45, "en_us"},
        {"us", "colemak", 0, "unknown"},
        {"us", "dvorak-classic", 40, "en_dvorak"},
        {"gb", "dvorak", 40, "en_dvorak"},
        {"de", "nodeadkeys", 28, "de"},
        {"ch", "fr_nodeadkeys", 57, "fr_swiss"},
        {"in", "", 0, "unknown"},
        {"is", "sundeadkeys", 0, "unknown"},
        {"is", "Sundeadkeys", 70, "is"},
        {"al", "any", 126, "sq"},
        {"tr", "f", 144, "tr_f"},
        {"tr", "", 145, "tr_q"},
        {"unknown", "", 0, "unknown"},
    };
    for (const auto& [layout, variant, number, name] : cases) {
        EXPECT_EQ(xkb_to_keyboard_layout({layout, variant}), number) << layout << variant;
        EXPECT_EQ(keyboard_layout_name(number), name);
    }
    EXPECT_EQ(keyboard_layout_name(1), "ar");
    EXPECT_EQ(keyboard_layout_name(164), "zh_sg");
    EXPECT_EQ(keyboard_layout_name(165), "unknown");
}

TEST(keyboard_layout, is_named_by_the_keymaps_symbols) {
    const auto layouts =
        parse_symbols_name("pc+us+de(nodeadkeys):2+ru:3+inet(evdev)+group(alt_shift_toggle)");
    ASSERT_EQ(layouts.size(), 3u);
    EXPECT_EQ(layouts[0].layout, "us");
    EXPECT_EQ(layouts[1].layout + "/" + layouts[1].variant, "de/nodeadkeys");
    EXPECT_EQ(layouts[2].layout + "/" + layouts[2].variant, "ru/");
    EXPECT_TRUE(parse_symbols_name("evdev+us").empty());
    EXPECT_TRUE(parse_symbols_name("").empty());
    EXPECT_EQ(parse_symbols_name("pc+()").size(), 1u);
}

TEST(key_codes, translate_both_ways) {
    for (uint16_t key = 0; key < 130; ++key) {
        const uint8_t keycode = key_code_to_x_keycode(key);
        const uint8_t virtual_key = key_code_to_virtual_key(key);
        if (keycode && key != KC_BREAK) { // the same as KC_PAUSE
            EXPECT_EQ(x_keycode_to_key_code(keycode), key);
        }
        if (virtual_key) {
            EXPECT_EQ(virtual_key_to_key_code(virtual_key), key);
        }
    }
    EXPECT_EQ(x_keycode_to_key_code(24), KC_Q);
    EXPECT_EQ(virtual_key_to_key_code(0xa4), KC_LALT);
    EXPECT_EQ(virtual_key_to_key_code(0xff), KC_INVALID);
    EXPECT_STREQ(key_code_name(KC_Q), "KC_Q");
    EXPECT_STREQ(key_code_name(KC_ANDROID_APPS), "KC_ANDROID_APPS");
    EXPECT_STREQ(key_code_name(112), "UNKNOWN");
}

TEST(dead_keys, make_one_character_of_several_keys) {
    constexpr uint32_t acute = XKB_KEY_dead_acute, diaeresis = XKB_KEY_dead_diaeresis;
    constexpr uint32_t iota = XKB_KEY_Greek_iota, both = XKB_KEY_Greek_accentdieresis;
    using table_t = dead_key_table_t;
    const struct {
        std::vector<uint32_t> keys;
        table_t::result_t result;
        uint32_t character;
    } cases[] = {
        {{acute, 'e'}, table_t::dead_key_composed, 0xe9},
        {{acute, diaeresis, iota}, table_t::dead_key_composed, 0x390},
        {{diaeresis, acute, iota}, table_t::dead_key_composed, 0x390},
        {{acute, diaeresis, 'a'}, table_t::dead_key_broken, 0x385},
        {{acute, diaeresis, acute}, table_t::dead_key_broken, 0x385},
        {{diaeresis, ' '}, table_t::dead_key_composed, 0x22},
        {{diaeresis, 'q'}, table_t::dead_key_broken, 0xa8},
        {{XKB_KEY_dead_macron, ' '}, table_t::dead_key_broken, 0xaf},
        {{both, 'q'}, table_t::dead_key_broken, 0x390},
        {{both, XKB_KEY_Greek_upsilon}, table_t::dead_key_composed, 0x3b0},
        {{XKB_KEY_dead_abovedot, 'i'}, table_t::dead_key_composed, 0x131},
        {{XKB_KEY_dead_grave, XKB_KEY_dead_grave}, table_t::dead_key_composed, 0x60},
        {{XKB_KEY_dead_grave, 'E'}, table_t::dead_key_composed, 0xc8},
        {{XKB_KEY_dead_circumflex, '3'}, table_t::dead_key_composed, 0xb3},
        {{XKB_KEY_dead_circumflex, XKB_KEY_KP_3}, table_t::dead_key_broken, 0x5e},
        {{XKB_KEY_dead_cedilla, '-'}, table_t::dead_key_composed, 0xac},
    };
    for (const auto& [keys, result, character] : cases) {
        table_t table;
        uint32_t made = 0;
        for (size_t i = 0; i + 1 < keys.size(); ++i)
            EXPECT_EQ(table.lookup(keys[i], made), table_t::dead_key_more);
        EXPECT_EQ(table.lookup(keys.back(), made), result) << std::hex << character;
        EXPECT_EQ(made, character);
        EXPECT_FALSE(table.pending());
        EXPECT_EQ(table.lookup('x', made), table_t::dead_key_none);
    }
}

} // namespace
} // namespace app
