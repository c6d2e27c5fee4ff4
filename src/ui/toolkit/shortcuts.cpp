/*
 * Wraps content in a column whose key-press handler goes through the shortcuts in order, runs the
 * first that fits and ends the event there.
 */
#include "ui/toolkit/shortcuts.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/keys.h"

namespace app {

shortcut_area_t::shortcut_area_t(child_t content, std::vector<shortcut_t> shortcuts)
    : column_t(layout_t{}, grow(std::move(content))), shortcuts_(std::move(shortcuts)) {
    signals_t(this, gtk()).connect<&shortcut_area_t::on_key_press>("key-press-event");
}

bool shortcut_area_t::on_key_press(GdkEventKey* event) {
    for (const shortcut_t& shortcut : shortcuts_) {
        guint key = 0;
        GdkModifierType modifiers{};
        gtk_accelerator_parse(shortcut.key, &key, &modifiers);
        if (event->keyval != key || (event->state & gtk_accelerator_get_default_mod_mask()) != modifiers)
            continue;
        // Copied, so the callable lasts through its own call even if that destroys this area.
        const callable_t<void()> pressed = shortcut.pressed;
        if (!is_repeated(event))
            pressed();
        // A held key's repeats end here too, without a call.
        return true;
    }
    return false;
}

} // namespace app
