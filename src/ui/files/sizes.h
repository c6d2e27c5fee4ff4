#pragma once

#include "base/text/utf8.h"
#include "channels/files/file_texts.h"
#include "ui/toolkit/texts.h"

namespace app {

inline string_t size_text(uint64_t bytes) {
    return format_file_size(bytes, translations().french_units());
}

// For a dialog, which has to fit into a low window.
inline string_t short_file_name(char_view_t name, size_t most_bytes = 70) {
    const string_t shown = shown_file_name(name);
    const char_view_t cut = utf8_cut(shown, most_bytes);
    return cut.size() == shown.length() ? shown : string_t(cut) + "\u2026";
}

} // namespace app
