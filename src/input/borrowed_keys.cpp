#include "input/borrowed_keys.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>

#include <algorithm>
#include <ranges>

#include "input/input_devices.h"
#include "input/keysyms.h"

namespace app {

// A window falls behind by seconds at most, and nobody types faster than some hundred characters a second.
static constexpr size_t most_meanings = 500;
static constexpr int most_borrowed = 32; // at once: a change of more is another layout

// The modifiers that choose what a key writes.
static constexpr unsigned states[] = {ShiftMask, LockMask, Mod5Mask};

static bool writes(const XkbDescRec& keymap, int key) {
    const KeySym* const keysyms = XkbKeySymsPtr(&keymap, key);
    return std::any_of(
        keysyms, keysyms + XkbKeyNumSyms(&keymap, key), [](KeySym keysym) { return keysym != 0; });
}

borrowed_keys_t::borrowed_keys_t(x_dispatcher_t& x11)
    : x11_(x11), keymap_(nullptr, [](XkbDescPtr keymap) { XkbFreeKeyboard(keymap, 0, True); }) {
    x11_.send([this] {
        xkb_event_ = select_xkb_events(x11_);
        injected_keyboard_ = injected_keyboard(x11_);
        x11_.add_handler(xkb_event_, {this, &borrowed_keys_t::on_event});
        read_keymap();
    });
}

borrowed_keys_t::~borrowed_keys_t() {
    x11_.remove_handler(xkb_event_, this);
}

// Of another keyboard or layout. A key that is lent just now stays so.
void borrowed_keys_t::read_keymap() {
    const keymap_t old = std::move(keymap_);
    const unsigned long request = NextRequest(x11_.display());
    keymap_.reset(XkbGetMap(x11_.display(), XkbAllClientInfoMask, XkbUseCoreKbd));
    if (!keymap_)
        return;
    for (int key = keymap_->min_key_code; key <= keymap_->max_key_code; ++key) {
        if (!writes(*keymap_, key))
            own_.reset(key);
        else if (!old || !writes(*old, key)) {
            own_.set(key);
            own_since_[key] = old ? request : 0;
        }
    }
}

void borrowed_keys_t::on_event(XEvent& event) {
    XkbEvent& xkb = reinterpret_cast<XkbEvent&>(event);
    if (xkb.any.device == injected_keyboard_) // it tells of the same changes
        return;
    const bool has_map = xkb.any.xkb_type == XkbMapNotify;
    const bool has_keysyms = has_map && xkb.map.changed & XkbKeySymsMask;
    if (xkb.any.xkb_type == XkbNewKeyboardNotify || (has_keysyms && xkb.map.num_key_syms > most_borrowed))
        return read_keymap();
    if (!has_map || !keymap_)
        return;
    XkbMapChangesRec changes{};
    XkbNoteMapChanges(&changes, &xkb.map, XkbAllClientInfoMask);
    if (XkbGetMapChanges(x11_.display(), keymap_.get(), &changes) != Success || !has_keysyms)
        return;
    for (int key = xkb.map.first_key_sym; key < xkb.map.first_key_sym + xkb.map.num_key_syms; ++key) {
        const bool is_used = writes(*keymap_, key);
        // Lent before that keymap was read, it only looked like one of a new layout.
        if (!is_used || xkb.any.serial < own_since_[key])
            own_.reset(key);
        if (own_[key])
            continue;
        meaning_t meaning{.since = static_cast<uint32_t>(xkb.any.time),
                          .keycode = static_cast<uint8_t>(key),
                          .is_known = is_used && !is_lent_anew(key),
                          .keysyms = {}};
        // It is given back. A key of the same moment came before that, unless it was lent anew in that
        // moment.
        if (const meaning_t* const last = find_meaning(meaning.keycode, meaning.since + 1);
            !is_used && last && last->is_known)
            ++meaning.since;
        for (uint32_t i = 0; meaning.is_known && i < meaning.keysyms.size(); ++i) {
            unsigned modifiers = 0, used = 0;
            for (size_t bit = 0; bit < std::size(states); ++bit)
                modifiers |= i >> bit & 1 ? states[bit] : 0;
            KeySym keysym = 0;
            XkbTranslateKeyCode(keymap_.get(),
                                meaning.keycode,
                                XkbBuildCoreState(modifiers, i / state_count),
                                &used,
                                &keysym);
            meaning.keysyms[i] = static_cast<uint32_t>(keysym);
        }
        meanings_.push_back(meaning);
    }
    while (meanings_.size() > most_meanings)
        meanings_.pop_front();
}

// Then the keymap tells of a later loan already, of which an event waits.
bool borrowed_keys_t::is_lent_anew(int key) const {
    struct search_t {
        const borrowed_keys_t& keys;
        int key;
        bool has_found = false;
    } search{*this, key};
    const auto look = [](Display* /*display*/, XEvent* event, char* argument) {
        auto& wanted = *reinterpret_cast<search_t*>(argument);
        wanted.has_found |= wanted.keys.is_about(*event, wanted.key);
        return False; // it stays there
    };
    XEvent none;
    XCheckIfEvent(x11_.display(), &none, look, reinterpret_cast<char*>(&search));
    return search.has_found;
}

bool borrowed_keys_t::is_about(const XEvent& event, int key) const {
    const XkbEvent& xkb = reinterpret_cast<const XkbEvent&>(event);
    return event.type == xkb_event_ && xkb.any.xkb_type == XkbMapNotify &&
           xkb.any.device != injected_keyboard_ && xkb.map.changed & XkbKeySymsMask &&
           key >= xkb.map.first_key_sym && key < xkb.map.first_key_sym + xkb.map.num_key_syms;
}

const borrowed_keys_t::meaning_t* borrowed_keys_t::find_meaning(uint8_t keycode, uint32_t time) const {
    for (const meaning_t& meaning : meanings_ | std::views::reverse) {
        if (meaning.keycode == keycode && static_cast<int32_t>(time - meaning.since) >= 0)
            return &meaning;
    }
    return nullptr;
}

// On a German keyboard, Control + Z keeps its key while that writes Greek.
void borrowed_keys_t::find_command(view_key_event_t& event) const {
    const bool has_alt_gr = event.state & Mod5Mask;
    const bool is_command = event.state & (ControlMask | Mod1Mask | Mod4Mask) && !has_alt_gr;
    if (!is_command || keysym_character(event.keysym) <= U'~' || !keymap_)
        return;
    for (unsigned group = 0; group < group_count; ++group) {
        unsigned used = 0;
        KeySym keysym = 0;
        XkbTranslateKeyCode(
            keymap_.get(), event.keycode, XkbBuildCoreState(event.state, group), &used, &keysym);
        if ((keysym >= 'a' && keysym <= 'z') || (keysym >= 'A' && keysym <= 'Z')) {
            event.keysym = static_cast<uint32_t>(keysym);
            return;
        }
    }
}

void borrowed_keys_t::correct(view_key_event_t& event) {
    if (!event.is_down) // it goes up as it went down
        return;
    x11_.send([&] {
        x11_.catch_up(xkb_event_); // the window may have heard of the key before this of its change
        if (own_[event.keycode])
            return find_command(event);
        const meaning_t* const meaning = find_meaning(event.keycode, event.time);
        if (!meaning)
            return;
        event.has_place = false;
        uint32_t index = XkbGroupForCoreState(event.state) * state_count;
        for (size_t bit = 0; bit < std::size(states); ++bit)
            index |= event.state & states[bit] ? 1u << bit : 0;
        if (meaning->is_known)
            event.keysym = meaning->keysyms[index];
    });
}

} // namespace app
