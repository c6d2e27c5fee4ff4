#include "net/proxy_address.h"

#include <tuple>

#include "base/text/format.h"

namespace vorlix {

string_t proxy_address_t::to_string() const {
    if (!is_valid())
        return "[none]";
    const string_t suffix = source.is_empty() ? string_t() : " [" + source + "]";
    return string_format("%S:%u (%S)%S", host, port, kind, suffix);
}

bool operator==(const proxy_address_t& a, const proxy_address_t& b) {
    if (!a.is_valid() || !b.is_valid())
        return a.is_valid() == b.is_valid();
    return std::tie(a.kind, a.host, a.port, a.source) == std::tie(b.kind, b.host, b.port, b.source);
}

} // namespace vorlix
