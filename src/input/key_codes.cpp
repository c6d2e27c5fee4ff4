#include "input/key_codes.h"

#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>
#include <iterator>

namespace app {

struct key_names_t {
    const char* name;
    uint8_t x_keycode;   // in the set "evdev", which all PCs have
    uint8_t virtual_key; // where the key writes punctuation: that of a German keyboard
    uint16_t keysym = 0; // what it does, where it writes no character
};

static constexpr key_names_t keys[] = {
    // by key code
    {"KC_INVALID", 0, 0},
    {"KC_UNICODE", 0, 0},
    {"KC_ESCAPE", 9, 0x1b, XKB_KEY_Escape},
    {"KC_F1", 67, 0x70, XKB_KEY_F1},
    {"KC_F2", 68, 0x71, XKB_KEY_F2},
    {"KC_F3", 69, 0x72, XKB_KEY_F3},
    {"KC_F4", 70, 0x73, XKB_KEY_F4},
    {"KC_F5", 71, 0x74, XKB_KEY_F5},
    {"KC_F6", 72, 0x75, XKB_KEY_F6},
    {"KC_F7", 73, 0x76, XKB_KEY_F7},
    {"KC_F8", 74, 0x77, XKB_KEY_F8},
    {"KC_F9", 75, 0x78, XKB_KEY_F9},
    {"KC_F10", 76, 0x79, XKB_KEY_F10},
    {"KC_F11", 95, 0x7a, XKB_KEY_F11},
    {"KC_F12", 96, 0x7b, XKB_KEY_F12},
    {"KC_PRINT", 107, 0x2c, XKB_KEY_Print},
    {"KC_SCROLL", 78, 0x91, XKB_KEY_Scroll_Lock},
    {"KC_PAUSE", 127, 0x13, XKB_KEY_Pause},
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
    {"KC_BACKSPACE", 22, 0x08, XKB_KEY_BackSpace},
    {"KC_TAB", 23, 0x09, XKB_KEY_Tab},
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
    {"KC_CAPSLOCK", 66, 0x14, XKB_KEY_Caps_Lock},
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
    {"KC_RETURN", 36, 0x0d, XKB_KEY_Return},
    {"KC_LSHIFT", 50, 0x10, XKB_KEY_Shift_L},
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
    {"KC_RSHIFT", 62, 0xa1, XKB_KEY_Shift_R},
    {"KC_LCTRL", 37, 0x11, XKB_KEY_Control_L},
    {"KC_LWIN", 133, 0x5b, XKB_KEY_Super_L},
    {"KC_LALT", 64, 0x12, XKB_KEY_Alt_L},
    {"KC_SPACE", 65, 0x20},
    {"KC_RALT", 108, 0xa5, XKB_KEY_Alt_R},
    {"KC_RWIN", 134, 0x5c, XKB_KEY_Super_R},
    {"KC_APPS", 135, 0x5d, XKB_KEY_Menu},
    {"KC_RCTRL", 105, 0xa3, XKB_KEY_Control_R},
    {"KC_INSERT", 118, 0x2d, XKB_KEY_Insert},
    {"KC_HOME", 110, 0x24, XKB_KEY_Home},
    {"KC_PAGE_UP", 112, 0x21, XKB_KEY_Page_Up},
    {"KC_DELETE", 119, 0x2e, XKB_KEY_Delete},
    {"KC_END", 115, 0x23, XKB_KEY_End},
    {"KC_PAGE_DOWN", 117, 0x22, XKB_KEY_Page_Down},
    {"KC_UP", 111, 0x26, XKB_KEY_Up},
    {"KC_LEFT", 113, 0x25, XKB_KEY_Left},
    {"KC_DOWN", 116, 0x28, XKB_KEY_Down},
    {"KC_RIGHT", 114, 0x27, XKB_KEY_Right},
    {"KC_NUM_LOCK", 77, 0x90, XKB_KEY_Num_Lock},
    {"KC_NUM_DIVIDE", 106, 0x6f, XKB_KEY_KP_Divide},
    {"KC_NUM_MULTIPLY", 63, 0x6a, XKB_KEY_KP_Multiply},
    {"KC_NUM_MINUS", 82, 0x6d, XKB_KEY_KP_Subtract},
    {"KC_NUM_7", 79, 0x67, XKB_KEY_KP_7},
    {"KC_NUM_8", 80, 0x68, XKB_KEY_KP_8},
    {"KC_NUM_9", 81, 0x69, XKB_KEY_KP_9},
    {"KC_NUM_PLUS", 86, 0x6b, XKB_KEY_KP_Add},
    {"KC_NUM_4", 83, 0x64, XKB_KEY_KP_4},
    {"KC_NUM_5", 84, 0x65, XKB_KEY_KP_5},
    {"KC_NUM_6", 85, 0x66, XKB_KEY_KP_6},
    {"KC_NUM_1", 87, 0x61, XKB_KEY_KP_1},
    {"KC_NUM_2", 88, 0x62, XKB_KEY_KP_2},
    {"KC_NUM_3", 89, 0x63, XKB_KEY_KP_3},
    {"KC_NUM_ENTER", 104, 0, XKB_KEY_KP_Enter},
    {"KC_NUM_0", 90, 0x60, XKB_KEY_KP_0},
    {"KC_NUM_PERIOD", 91, 0x6e, XKB_KEY_KP_Decimal},
    {"KC_LTGT", 94, 0xe2},
    {"KC_MUHENKAN", 102, 0, XKB_KEY_Muhenkan},
    {"KC_HENKAN", 100, 0, XKB_KEY_Henkan_Mode},
    {"KC_HIRAGANA", 101, 0, XKB_KEY_Hiragana_Katakana},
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
    {"KC_BREAK", 127, 0, XKB_KEY_Break},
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

struct other_keysym_t {
    uint32_t first, last;
    key_code_t key; // of the first; the others follow it
};
static constexpr other_keysym_t other_keysyms[] = {
    // with Control, Alt or Shift
    {XKB_KEY_Sys_Req, XKB_KEY_Sys_Req, KC_PRINT},
    {XKB_KEY_ISO_Left_Tab, XKB_KEY_ISO_Left_Tab, KC_TAB},
    {XKB_KEY_Terminate_Server, XKB_KEY_Terminate_Server, KC_BACKSPACE},
    {XKB_KEY_XF86Switch_VT_1, XKB_KEY_XF86Switch_VT_10, KC_F1},
    {XKB_KEY_XF86Switch_VT_11, XKB_KEY_XF86Switch_VT_12, KC_F11},
    {XKB_KEY_Meta_L, XKB_KEY_Meta_L, KC_LALT},
    {XKB_KEY_Meta_R, XKB_KEY_Meta_R, KC_RALT},
    // without Num Lock
    {XKB_KEY_KP_Home, XKB_KEY_KP_Home, KC_NUM_7},
    {XKB_KEY_KP_Up, XKB_KEY_KP_Up, KC_NUM_8},
    {XKB_KEY_KP_Page_Up, XKB_KEY_KP_Page_Up, KC_NUM_9},
    {XKB_KEY_KP_Left, XKB_KEY_KP_Left, KC_NUM_4},
    {XKB_KEY_KP_Begin, XKB_KEY_KP_Begin, KC_NUM_5},
    {XKB_KEY_KP_Right, XKB_KEY_KP_Right, KC_NUM_6},
    {XKB_KEY_KP_End, XKB_KEY_KP_End, KC_NUM_1},
    {XKB_KEY_KP_Down, XKB_KEY_KP_Down, KC_NUM_2},
    {XKB_KEY_KP_Page_Down, XKB_KEY_KP_Page_Down, KC_NUM_3},
    {XKB_KEY_KP_Insert, XKB_KEY_KP_Insert, KC_NUM_0},
    {XKB_KEY_KP_Delete, XKB_KEY_KP_Delete, KC_NUM_PERIOD},
    {XKB_KEY_KP_Separator, XKB_KEY_KP_Separator, KC_NUM_PERIOD},
    // on rarer keyboards
    {XKB_KEY_Hyper_L, XKB_KEY_Hyper_L, KC_LWIN},
    {XKB_KEY_Hyper_R, XKB_KEY_Hyper_R, KC_RWIN},
    {XKB_KEY_ISO_Level3_Shift, XKB_KEY_ISO_Level3_Shift, KC_RALT},
};

static const key_names_t& find(uint16_t key) {
    return keys[key < std::size(keys) ? key : 0];
}

template <class Number>
static uint16_t find(Number number, Number key_names_t::*member) {
    const auto found = std::ranges::find(keys, number, member);
    return static_cast<uint16_t>(number && found != std::end(keys) ? found - keys : 0);
}

const char* key_code_name(uint16_t key) {
    return key < std::size(keys) ? keys[key].name : "UNKNOWN";
}

uint16_t keysym_to_key_code(uint32_t keysym) {
    for (const other_keysym_t& other : other_keysyms) {
        if (keysym >= other.first && keysym <= other.last)
            return static_cast<uint16_t>(other.key + (keysym - other.first));
    }
    return keysym <= 0xffff ? find(static_cast<uint16_t>(keysym), &key_names_t::keysym) : uint16_t{0};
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
