#include "security/permissions.h"

#include <gtest/gtest.h>

namespace app {
namespace {

constexpr auto no_permission = permission_id_t::count;

TEST(permissions, have_names_whatever_the_number) {
    EXPECT_EQ(permission_key_name(permission_id_t::lock_desk), "lock_desk");
    EXPECT_EQ(permission_key_name(no_permission), "");
    EXPECT_EQ(permission_trace_name(no_permission), "ERROR");
    EXPECT_EQ(permission_legacy_key(no_permission), "");
}

TEST(permissions, are_granted_only_where_they_are_on) {
    permission_values_t values(permission_value_t::unset);
    EXPECT_TRUE(permission_granted_list(values).is_empty());

    values[permission_id_t::vpn] = values[permission_id_t::sas] = permission_value_t::on;
    values[permission_id_t::input] = permission_value_t::off;
    EXPECT_EQ(permission_granted_list(values),
              (array_t<permission_id_t>{permission_id_t::sas, permission_id_t::vpn}));
    EXPECT_THROW(values[no_permission], invalid_argument_exception_t);
}

} // namespace
} // namespace app
