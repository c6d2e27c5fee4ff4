#include "input/borrowed_keys.h"

#include <X11/XKBlib.h>
#include <X11/Xlib.h>

#include <algorithm>
#include <ranges>
#include <vector>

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
    if (noted_)
        --noted_;
    else
        note(event, 0);
}

// So many of the waiting events are noted already, with this one.
void borrowed_keys_t::note(XEvent& event, size_t noted) {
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
                          .is_known = is_used && !is_lent_anew(key, noted),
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

// What has come and isn't dispatched yet. It stays in the queue, since others wait for it, too.
std::vector<XEvent> borrowed_keys_t::waiting_events() const {
    struct search_t {
        int type;
        std::vector<XEvent> found;
    } search{xkb_event_, {}};
    const auto collect = [](Display* /*display*/, XEvent* event, char* argument) {
        auto* const wanted = reinterpret_cast<search_t*>(argument);
        if (event->type == wanted->type)
            wanted->found.push_back(*event);
        return False;
    };
    XEvent none;
    XCheckIfEvent(x11_.display(), &none, collect, reinterpret_cast<char*>(&search));
    return search.found;
}

// Then the keymap tells of a later loan already.
bool borrowed_keys_t::is_lent_anew(int key, size_t noted) const {
    const std::vector<XEvent> events = waiting_events();
    return std::any_of(events.begin() + static_cast<ptrdiff_t>(std::min(noted, events.size())),
                       events.end(),
                       [&](const XEvent& event) {
                           const XkbEvent& xkb = reinterpret_cast<const XkbEvent&>(event);
                           return xkb.any.xkb_type == XkbMapNotify && xkb.any.device != injected_keyboard_ &&
                                  xkb.map.changed & XkbKeySymsMask && key >= xkb.map.first_key_sym &&
                                  key < xkb.map.first_key_sym + xkb.map.num_key_syms;
                       });
}

// The window may have heard of the key before this has heard of the change.
void borrowed_keys_t::catch_up() {
    XSync(x11_.display(), False);
    std::vector<XEvent> events = waiting_events();
    for (size_t i = noted_; i < events.size(); ++i)
        note(events[i], i + 1);
    noted_ = events.size();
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
        catch_up();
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
