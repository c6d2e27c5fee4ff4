#include "input/keyboard_map.h"

#include <X11/XKBlib.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <bit>
#include <memory>

#include "input/input_devices.h"
#include "input/keysyms.h"

namespace app {

using keymap_t = std::unique_ptr<XkbDescRec, decltype([](XkbDescPtr map) { XkbFreeKeyboard(map, 0, True); })>;

static keymap_t read_keymap(x_dispatcher_t& x11, uint32_t keyboard, unsigned parts) {
    return keymap_t(XkbGetMap(x11.display(), parts, keyboard));
}

static uint8_t group_of_key(const keymap_t& map, int keycode, uint8_t group) {
    const int count = XkbKeyNumGroups(map, keycode);
    const unsigned info = XkbKeyGroupInfo(map, keycode);
    if (group < count)
        return group;
    if (XkbOutOfRangeGroupAction(info) == XkbClampIntoRange)
        return static_cast<uint8_t>(count - 1);
    if (XkbOutOfRangeGroupAction(info) == XkbRedirectIntoRange)
        return static_cast<uint8_t>(XkbOutOfRangeGroupNumber(info) < static_cast<unsigned>(count)
                                        ? XkbOutOfRangeGroupNumber(info)
                                        : 0);
    return static_cast<uint8_t>(group % count);
}

static bool has_symbols(const keymap_t& map, int keycode) {
    const KeySym* const symbols = XkbKeySymsPtr(map, keycode);
    return std::any_of(symbols, symbols + XkbKeyNumSyms(map, keycode), [](KeySym one) { return one; });
}

keyboard_map_t::keyboard_map_t(x_dispatcher_t& x11)
    : x11_(x11), xkb_event_(select_xkb_events(x11)), keyboard_(injected_keyboard(x11)) {
    x11_.add_handler(xkb_event_, {this, &keyboard_map_t::on_event});
}

keyboard_map_t::~keyboard_map_t() {
    x11_.remove_handler(xkb_event_, this);
}

void keyboard_map_t::on_event(XEvent& event) {
    const XkbEvent& xkb = reinterpret_cast<XkbEvent&>(event);
    if (keyboard_ != XkbUseCoreKbd && xkb.any.device != keyboard_)
        return;
    if (xkb.any.xkb_type == XkbMapNotify) { // characters come and go on the free keycodes
        const XkbMapNotifyEvent& map = xkb.map;
        bool is_known = !(map.changed & ~(XkbKeySymsMask | XkbKeyActionsMask | XkbKeyBehaviorsMask));
        for (int i = 0; is_known && i < map.num_key_syms; ++i)
            is_known = free_keycodes_.contains(static_cast<uint8_t>(map.first_key_sym + i));
        is_stale_ = is_stale_ || !is_known;
    } else if (xkb.any.xkb_type == XkbNewKeyboardNotify) {
        is_stale_ = true;
    }
}

void keyboard_map_t::read(const callable_t<uint32_t(uint8_t keycode)>& lent) {
    is_stale_ = false;
    ways_.clear();
    key_modifiers_.fill(0);
    modifier_keys_.fill(0);
    free_keycodes_.clear();
    group_count_ = num_lock_ = shortcuts_ = 0;
    const keymap_t map = read_keymap(x11_, keyboard_, XkbAllClientInfoMask);
    if (!map)
        return;

    for (int keycode = map->min_key_code; keycode <= map->max_key_code; ++keycode) {
        const auto key = static_cast<uint8_t>(keycode);
        if (!has_symbols(map, keycode)) {
            free_keycodes_[key] = 0;
            continue;
        }
        const KeySym first = XkbKeySymEntry(map, keycode, 0, 0);
        if (const uint32_t keysym = lent(key); keysym && keysym == first) {
            free_keycodes_[key] = keysym;
            continue;
        }
        group_count_ = std::max(group_count_, static_cast<uint8_t>(XkbKeyNumGroups(map, keycode)));
        const uint8_t modifiers = key_modifiers_[key] = map->map->modmap[keycode];
        if (first == XKB_KEY_Num_Lock)
            num_lock_ |= modifiers;
        else if (first >= XKB_KEY_Control_L && first <= XKB_KEY_Hyper_R && first != XKB_KEY_Caps_Lock &&
                 first != XKB_KEY_Shift_Lock)
            shortcuts_ |= modifiers;
        else if (first == XKB_KEY_Shift_L || first == XKB_KEY_Shift_R || first == XKB_KEY_ISO_Level3_Shift ||
                 first == XKB_KEY_ISO_Level5_Shift) {
            for (size_t bit = 0; bit < modifier_keys_.size(); ++bit) {
                if (modifiers == 1 << bit && !modifier_keys_[bit])
                    modifier_keys_[bit] = key;
            }
        }

        for (uint8_t group = 0; group < XkbNumKbdGroups; ++group) {
            const uint8_t own_group = group_of_key(map, keycode, group);
            const XkbKeyTypeRec& type = *XkbKeyKeyType(map, keycode, own_group);
            const auto add = [&](int level, unsigned wanted, bool keeps_lock) {
                const auto keysym = static_cast<uint32_t>(XkbKeySymEntry(map, keycode, level, own_group));
                const char32_t character = xkb_keysym_to_utf32(keysym);
                const bool is_keypad = keysym >= XKB_KEY_KP_Space && keysym <= XKB_KEY_KP_Equal;
                if (!character || is_keypad)
                    return;
                unsigned looks_at = type.mods.mask;
                // Programs themselves make a capital of it where the key's type hasn't used Caps Lock up.
                if (xkb_keysym_to_upper(keysym) != keysym && (keeps_lock || !(looks_at & LockMask))) {
                    looks_at |= LockMask;
                    if (wanted & LockMask)
                        return;
                }
                ways_.insert({{group, character},
                              {group, key, static_cast<uint8_t>(looks_at), static_cast<uint8_t>(wanted)}});
            };
            add(0, 0, false);
            for (int i = 0; i < type.map_count; ++i) {
                const XkbKTMapEntryRec& entry = type.map[i];
                if (entry.active)
                    add(entry.level, entry.mods.mask, type.preserve && type.preserve[i].mask & LockMask);
            }
        }
    }

    for (const input_device_t& device : input_devices(x11_)) { // a change would reach them, too
        if (!device.is_keyboard || device.id == keyboard_)
            continue;
        if (const keymap_t other = read_keymap(x11_, device.id, XkbKeySymsMask)) {
            std::erase_if(free_keycodes_, [&](const auto& key) {
                const auto [keycode, keysym] = key;
                return keycode >= other->min_key_code && keycode <= other->max_key_code &&
                       has_symbols(other, keycode) &&
                       (!keysym || XkbKeySymEntry(other, keycode, 0, 0) != keysym);
            });
        }
    }
}

std::optional<keyboard_map_t::way_t> keyboard_map_t::find(char32_t character, uint8_t group,
                                                          uint8_t modifiers, uint8_t staying) const {
    const way_t* best = nullptr;
    int fewest = 9;
    const auto [first, last] = ways_.equal_range({group, character});
    for (auto it = first; it != last; ++it) {
        const way_t& way = it->second;
        const auto changes = static_cast<uint8_t>((modifiers ^ way.wanted) & way.looks_at);
        if (!(changes & staying) && std::popcount(changes) < fewest) {
            best = &way;
            fewest = std::popcount(changes);
        }
    }
    return best ? std::optional(*best) : std::nullopt;
}

uint8_t keyboard_map_t::key_of_modifier(uint8_t modifier) const {
    return modifier_keys_[static_cast<size_t>(std::countr_zero(modifier))];
}

} // namespace app
