#include "security/permissions.h"

#include <algorithm>

#include "base/text/format.h"
#include "security/rights.h"

namespace app {

namespace {

const right_t* find_right(permission_id_t id) {
    return static_cast<size_t>(id) < all_permissions.size() ? &right_of(id) : nullptr;
}

} // namespace

array_t<permission_id_t> permission_granted_list(const permission_values_t& values) {
    array_t<permission_id_t> granted;
    for (const permission_id_t id : all_permissions) {
        if (values[id] == permission_value_t::on)
            granted.push(id);
    }
    return granted;
}

string_t permission_profile_trace_text(const permission_values_t& values) {
    string_t text = "\n\t";
    for (const permission_id_t id : all_permissions)
        text += string_format(
            "%S: %s;\n\t", permission_trace_name(id), values[id] == permission_value_t::on ? "Y" : "N");
    return text;
}

char_view_t permission_key_name(permission_id_t id) {
    const right_t* const right = find_right(id);
    return right ? right->key : char_view_t();
}

char_view_t permission_trace_name(permission_id_t id) {
    const right_t* const right = find_right(id);
    return right ? right->trace : char_view_t("ERROR");
}

char_view_t permission_legacy_key(permission_id_t id) {
    const right_t* const right = find_right(id);
    return right ? right->legacy_key : char_view_t();
}

char_view_t permission_legacy_name(permission_id_t id) {
    const right_t* const right = find_right(id);
    return right ? right->legacy_name : char_view_t();
}

std::optional<permission_id_t> permission_from_legacy_name(char_view_t name) {
    const auto found = std::ranges::find(all_rights(), name, &right_t::legacy_name);
    return found == all_rights().end() ? std::nullopt : std::optional(found->permission);
}

} // namespace app
