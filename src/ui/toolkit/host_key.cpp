#include "ui/toolkit/host_key.h"

#include <gdk/gdkkeysyms.h>
#include <gdk/gdkx.h>

#include "ui/toolkit/gtk_signals.h"

namespace app {

namespace {

// Who presses one key after the other, by the desktop's sticky keys, may mean Control + Alt + another one.
constexpr uint32_t third_key_ms = 3000;

constexpr uint32_t both = GDK_CONTROL_MASK | GDK_MOD1_MASK;

uint32_t mask_of(uint32_t key) {
    switch (key) {
    case GDK_KEY_Control_L:
    case GDK_KEY_Control_R:
        return GDK_CONTROL_MASK;
    case GDK_KEY_Alt_L:
    case GDK_KEY_Alt_R:
        return GDK_MOD1_MASK;
    default:
        return 0;
    }
}

} // namespace

void host_key_t::handle(const GdkEventKey* event) {
    const uint32_t own = mask_of(event->keyval);
    if (event->type == GDK_KEY_PRESS) {
        sticky_.stop();
        held_ |= own;
        const uint32_t others = event->state & gtk_accelerator_get_default_mod_mask();
        pressed_at_ = own && others == (both & ~own) ? event->time : 0;
        return;
    }
    const bool is_one_by_one = std::exchange(held_, held_ & ~own) != both;
    if (!pressed_at_)
        return;
    if (is_one_by_one)
        sticky_.start(third_key_ms);
    else
        use();
}

void host_key_t::forget() {
    sticky_.stop();
    held_ = pressed_at_ = 0;
}

void host_key_t::use() {
    sticky_.stop();
    // GDK notes when a key or a button last went down: a click beside them is no way out, either.
    if (std::exchange(pressed_at_, 0) == gdk_x11_display_get_user_time(gdk_display_get_default()))
        call_handler(used_);
}

} // namespace app
