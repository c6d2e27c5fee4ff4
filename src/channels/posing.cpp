#include "channels/posing.h"

#include <glib.h>

#include <memory>

#include "base/text/utf8.h"

namespace app {

namespace {

// What the eye makes of a text, whatever its case. Both texts go through this, so it may take letters for the
// same that are similar only as capitals.
std::string look_of(char_view_t text) {
    constexpr std::u32string_view others = U"авекмнорстухіјѕαβεηικμνορτυχζıu0";
    constexpr char_view_t latin = "abekmhopctyxijsabehikmnoptyxziyo";
    using text_ptr_t = std::unique_ptr<char, decltype(&g_free)>;
    // Wide, raised and mathematical letters become plain ones, and accents marks behind them.
    const text_ptr_t plain(g_utf8_normalize(text.data(), static_cast<gssize>(text.size()), G_NORMALIZE_ALL),
                           &g_free);
    if (!plain)
        return {};
    for (char* c = plain.get(); *c; ++c) // a small "L" and a large "i"
        *c = *c == 'l' || *c == '1' || *c == '|' ? 'I' : *c;
    const text_ptr_t folded(g_utf8_casefold(plain.get(), -1), &g_free);
    const char_view_t letters = view_trim(folded.get());
    std::string look;
    for (size_t at = 0; at < letters.size();) {
        const char32_t c = utf8_decode(letters, at);
        if (g_unichar_ismark(c) || (look.empty() && !g_unichar_isalnum(c))) // it still reads the same
            continue;
        const size_t other = others.find(c);
        utf8_append(look, other == others.npos ? c : latin[other]);
    }
    return look;
}

} // namespace

bool poses_as(char_view_t name, char_view_t word) {
    const std::string look = look_of(name), own = look_of(word);
    return look.starts_with(own) &&
           (look.size() == own.size() || !g_unichar_isalnum(g_utf8_get_char(&look[own.size()])));
}

} // namespace app
