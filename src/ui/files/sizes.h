#pragma once

#include "channels/files/file_texts.h"
#include "ui/toolkit/texts.h"

namespace app {

inline string_t size_text(uint64_t bytes) {
    return format_file_size(bytes, translations().french_units());
}

} // namespace app
