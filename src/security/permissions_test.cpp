#include "security/permissions.h"

#include <gtest/gtest.h>

namespace app {
namespace {

constexpr auto no_permission = permission_id_t::count;

TEST(permissions, have_the_names_of_the_time_before_profiles) {
    const struct {
        const char* name;
        std::optional<permission_id_t> id;
    } cases[] = {
        {"control_input", permission_id_t::input},
        {"clipboard_files", permission_id_t::clipboard_files},
        {"clipboard.files", {}}, // that is the setting's name
        {"audio", {}},
        {"", permission_id_t::user_pointer},
    };
    for (const auto& c : cases)
        EXPECT_EQ(permission_from_legacy_name(c.name), c.id) << c.name;
    for (const permission_id_t id : all_permissions)
        EXPECT_EQ(permission_from_legacy_name(permission_legacy_name(id)), id);
    EXPECT_EQ(permission_legacy_name(no_permission), "");
    EXPECT_EQ(permission_key_name(no_permission), "");
    EXPECT_EQ(permission_trace_name(no_permission), "ERROR");
}

TEST(permissions, are_granted_only_where_they_are_on) {
    permission_values_t values(permission_value_t::unset);
    EXPECT_TRUE(permission_granted_list(values).is_empty());
    EXPECT_EQ(permission_profile_trace_text(values).find("Y"), string_t::not_found);

    values[permission_id_t::vpn] = values[permission_id_t::sas] = permission_value_t::on;
    values[permission_id_t::input] = permission_value_t::off;
    EXPECT_EQ(permission_granted_list(values),
              (array_t<permission_id_t>{permission_id_t::sas, permission_id_t::vpn}));
    EXPECT_TRUE(permission_profile_trace_text(values).starts_with("\n\tinput: N;\n\taudio: N;\n\t"));
    EXPECT_NE(permission_profile_trace_text(values).find("\tSAS: Y;\n"), string_t::not_found);
    EXPECT_THROW(values[no_permission], invalid_argument_exception_t);
}

} // namespace
} // namespace app
