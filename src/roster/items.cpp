#include "roster/items.h"

#include <algorithm>

#include "base/system/program.h"
#include "base/text/ascii.h"

namespace app {

using vorlix::endpoint_kind_t;
using vorlix::endpoint_t;

bool is_same(const roster_item_t& a, const roster_item_t& b) {
    if (a.cid != 0 && b.cid != 0)
        return a.cid == b.cid;
    if (!a.alias.is_empty() && !b.alias.is_empty())
        return a.alias == b.alias;
    return !a.address.is_empty() && a.address == b.address;
}

roster_item_t item_for(const endpoint_t& address, uint32_t id) {
    roster_item_t item;
    item.alias = address.alias();
    item.cid = address.kind() == endpoint_kind_t::alias ? id : address.id();
    if (address.is_network()) {
        const bool is_usual = address.ports().size() == 1 && address.first_port() == vorlix::usual_port;
        item.address = is_usual ? address.host_text() : address.to_string();
    }
    return item;
}

string_t alias_suffix() {
    return string_t("@") + product_config_prefix();
}

const char* alias_trouble(char_view_t alias) {
    constexpr size_t max_length = 25;
    if (const string_t suffix = alias_suffix(); alias.ends_with(suffix.view()))
        alias.remove_suffix(suffix.length());
    if (alias.size() > max_length)
        return "kl.alias.too_long";
    const bool is_valid = std::ranges::all_of(
        alias, [](char c) { return is_ascii_alnum(c) || c == '-' || c == '.' || c == '_'; });
    return is_valid ? "" : "kl.alias.invalid";
}

} // namespace app
