#include "input/key_codes.h"

#include <algorithm>
#include <iterator>

namespace app {

struct key_names_t {
    const char* name;
    uint8_t x_keycode;   // in the set "evdev", which all PCs have
    uint8_t virtual_key; // where the key writes punctuation: that of a German keyboard
};

static constexpr key_names_t keys[] = {
    // by key code
    {"KC_INVALID", 0, 0},
    {"KC_UNICODE", 0, 0},
    {"KC_ESCAPE", 9, 0x1b},
    {"KC_F1", 67, 0x70},
    {"KC_F2", 68, 0x71},
    {"KC_F3", 69, 0x72},
    {"KC_F4", 70, 0x73},
    {"KC_F5", 71, 0x74},
    {"KC_F6", 72, 0x75},
    {"KC_F7", 73, 0x76},
    {"KC_F8", 74, 0x77},
    {"KC_F9", 75, 0x78},
    {"KC_F10", 76, 0x79},
    {"KC_F11", 95, 0x7a},
    {"KC_F12", 96, 0x7b},
    {"KC_PRINT", 107, 0x2c},
    {"KC_SCROLL", 78, 0x91},
    {"KC_PAUSE", 127, 0x13},
    {"KC_BACKTICK", 49, 0xdc},
    {"KC_1", 10, 0x31},
    {"KC_2", 11, 0x32},
    {"KC_3", 12, 0x33},
    {"KC_4", 13, 0x34},
    {"KC_5", 14, 0x35},
    {"KC_6", 15, 0x36},
    {"KC_7", 16, 0x37},
    {"KC_8", 17, 0x38},
    {"KC_9", 18, 0x39},
    {"KC_0", 19, 0x30},
    {"KC_MINUS", 20, 0xdb},
    {"KC_EQUAL", 21, 0xdd},
    {"KC_BACKSPACE", 22, 0x08},
    {"KC_TAB", 23, 0x09},
    {"KC_Q", 24, 0x51},
    {"KC_W", 25, 0x57},
    {"KC_E", 26, 0x45},
    {"KC_R", 27, 0x52},
    {"KC_T", 28, 0x54},
    {"KC_Y", 29, 0x59},
    {"KC_U", 30, 0x55},
    {"KC_I", 31, 0x49},
    {"KC_O", 32, 0x4f},
    {"KC_P", 33, 0x50},
    {"KC_LBRACKET", 34, 0xba},
    {"KC_RBRACKET", 35, 0xbb},
    {"KC_BACKSLASH", 51, 0xbf},
    {"KC_CAPSLOCK", 66, 0x14},
    {"KC_A", 38, 0x41},
    {"KC_S", 39, 0x53},
    {"KC_D", 40, 0x44},
    {"KC_F", 41, 0x46},
    {"KC_G", 42, 0x47},
    {"KC_H", 43, 0x48},
    {"KC_J", 44, 0x4a},
    {"KC_K", 45, 0x4b},
    {"KC_L", 46, 0x4c},
    {"KC_SEMICOLON", 47, 0xc0},
    {"KC_QUOTE", 48, 0xde},
    {"KC_RETURN", 36, 0x0d},
    {"KC_LSHIFT", 50, 0x10},
    {"KC_Z", 52, 0x5a},
    {"KC_X", 53, 0x58},
    {"KC_C", 54, 0x43},
    {"KC_V", 55, 0x56},
    {"KC_B", 56, 0x42},
    {"KC_N", 57, 0x4e},
    {"KC_M", 58, 0x4d},
    {"KC_COMMA", 59, 0xbc},
    {"KC_PERIOD", 60, 0xbe},
    {"KC_SLASH", 61, 0xbd},
    {"KC_RSHIFT", 62, 0xa1},
    {"KC_LCTRL", 37, 0x11},
    {"KC_LWIN", 133, 0x5b},
    {"KC_LALT", 64, 0x12},
    {"KC_SPACE", 65, 0x20},
    {"KC_RALT", 108, 0xa5},
    {"KC_RWIN", 134, 0x5c},
    {"KC_APPS", 135, 0x5d},
    {"KC_RCTRL", 105, 0xa3},
    {"KC_INSERT", 118, 0x2d},
    {"KC_HOME", 110, 0x24},
    {"KC_PAGE_UP", 112, 0x21},
    {"KC_DELETE", 119, 0x2e},
    {"KC_END", 115, 0x23},
    {"KC_PAGE_DOWN", 117, 0x22},
    {"KC_UP", 111, 0x26},
    {"KC_LEFT", 113, 0x25},
    {"KC_DOWN", 116, 0x28},
    {"KC_RIGHT", 114, 0x27},
    {"KC_NUM_LOCK", 77, 0x90},
    {"KC_NUM_DIVIDE", 106, 0x6f},
    {"KC_NUM_MULTIPLY", 63, 0x6a},
    {"KC_NUM_MINUS", 82, 0x6d},
    {"KC_NUM_7", 79, 0x67},
    {"KC_NUM_8", 80, 0x68},
    {"KC_NUM_9", 81, 0x69},
    {"KC_NUM_PLUS", 86, 0x6b},
    {"KC_NUM_4", 83, 0x64},
    {"KC_NUM_5", 84, 0x65},
    {"KC_NUM_6", 85, 0x66},
    {"KC_NUM_1", 87, 0x61},
    {"KC_NUM_2", 88, 0x62},
    {"KC_NUM_3", 89, 0x63},
    {"KC_NUM_ENTER", 104, 0},
    {"KC_NUM_0", 90, 0x60},
    {"KC_NUM_PERIOD", 91, 0x6e},
    {"KC_LTGT", 94, 0xe2},
    {"KC_MUHENKAN", 102, 0},
    {"KC_HENKAN", 100, 0},
    {"KC_HIRAGANA", 101, 0},
    {"KC_YEN", 132, 0},
    {"KC_JA_BACKSLASH", 97, 0},
    {"UNKNOWN", 0, 0},
    {"KC_JP_MAC_KANA", 0, 0},
    {"KC_JP_MAC_EISU", 0, 0},
    {"KC_ANDROID_BACK", 0, 0},
    {"KC_ANDROID_HOME", 0, 0},
    {"KC_ANDROID_MENU", 0, 0},
    {"KC_ANDROID_POWER", 0, 0},
    {"KC_ANDROID_VOLUME_UP", 0, 0},
    {"KC_ANDROID_VOLUME_DOWN", 0, 0},
    {"KC_ANDROID_OK", 0, 0},
    {"KC_BREAK", 127, 0},
    {"KC_ANDROID_APPS", 0, 0},
};

struct other_virtual_key_t {
    uint8_t virtual_key;
    key_code_t key;
};
static constexpr other_virtual_key_t other_virtual_keys[] = {
    // Shift, Control and Alt have one each that doesn't tell the side
    {0xa0, KC_LSHIFT},
    {0xa2, KC_LCTRL},
    {0xa4, KC_LALT},
};

static const key_names_t& find(uint16_t key) {
    return keys[key < std::size(keys) ? key : 0];
}

static uint16_t find(uint8_t number, uint8_t key_names_t::*member) {
    const auto found = std::ranges::find(keys, number, member);
    return static_cast<uint16_t>(number && found != std::end(keys) ? found - keys : 0);
}

const char* key_code_name(uint16_t key) {
    return key < std::size(keys) ? keys[key].name : "UNKNOWN";
}

uint8_t key_code_to_x_keycode(uint16_t key) {
    return find(key).x_keycode;
}

uint16_t x_keycode_to_key_code(uint8_t keycode) {
    return find(keycode, &key_names_t::x_keycode);
}

uint16_t virtual_key_to_key_code(uint8_t virtual_key) {
    for (const other_virtual_key_t& other : other_virtual_keys) {
        if (other.virtual_key == virtual_key)
            return other.key;
    }
    return find(virtual_key, &key_names_t::virtual_key);
}

uint8_t key_code_to_virtual_key(uint16_t key) {
    return find(key).virtual_key;
}

} // namespace app
