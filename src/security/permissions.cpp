#include "security/permissions.h"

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

} // namespace app
