#include "ui/toolkit/name_search.h"

#include <gtk/gtk.h>

#include "ui/toolkit/valid_text.h"

namespace app {

namespace {

constexpr uint32_t typing_pause_ms = 1000;

string_t folded(const string_t& text) {
    gchar* const made = g_utf8_casefold(valid_text(text).c_str(), -1);
    const string_t result = made;
    g_free(made);
    return result;
}

} // namespace

bool name_search_t::goes_on(const GdkEventKey* event) const {
    return !typed_.is_empty() && event->time - typed_at_ < typing_pause_ms;
}

bool name_search_t::is_letter(const GdkEventKey* event) const {
    const uint32_t letter = gdk_keyval_to_unicode(event->keyval);
    const bool is_command = event->state & gtk_accelerator_get_default_mod_mask() & ~GDK_SHIFT_MASK;
    return !is_command && g_unichar_isprint(letter) && (letter != ' ' || goes_on(event));
}

std::optional<uint32_t> name_search_t::find(const GdkEventKey* event, uint32_t cursor, uint32_t count,
                                            const callable_t<string_t(uint32_t)>& name) {
    char utf8[7] = {};
    g_unichar_to_utf8(gdk_keyval_to_unicode(event->keyval), utf8);
    const bool is_longer = goes_on(event);
    typed_at_ = event->time;
    const auto search = [&](const string_t& wanted, uint32_t first) -> std::optional<uint32_t> {
        typed_ = wanted;
        const string_t start = folded(wanted);
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t row = (first + i) % count;
            if (folded(name(row)).starts_with(start))
                return row;
        }
        return std::nullopt;
    };
    // What still fits stays where it is.
    const std::optional<uint32_t> found = is_longer ? search(typed_ + utf8, cursor) : std::nullopt;
    return found ? found : search(utf8, cursor + 1);
}

} // namespace app
