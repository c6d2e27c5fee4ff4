#pragma once

#include "base/text/string.h"

namespace base {

// For finding what people type, whatever its case, also on a Turkish system. There "OFFICE" becomes "offıce",
// so both kinds of "i" count as one.
inline string_t caseless(string_t text) {
    text.to_lower();
    constexpr char_view_t dotless = "ı";
    std::string same(text.view());
    for (size_t at = 0; (at = same.find(dotless, at)) != same.npos; ++at)
        same.replace(at, dotless.size(), "i");
    return same;
}

} // namespace base
