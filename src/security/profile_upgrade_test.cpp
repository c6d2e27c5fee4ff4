#include "security/profile_upgrade.h"

#include <gtest/gtest.h>

#include "security/permission_profiles.h"
#include "security/test_installation.h"

namespace app {
namespace {

class profile_upgrade : public testing::Test {
protected:
    const test_installation_t installation;
};

TEST_F(profile_upgrade, takes_permissions_from_older_settings_once) {
    const struct {
        const char *why, *system, *service;
        bool is_granted;
    } cases[] = {
        {"the default", "", "", true},
        {"the administrator's", "kl.security.hear_audio=false\n", "", false},
        {"the service's comes first",
         "kl.security.hear_audio=false\n",
         "kl.security.hear_audio=true\n",
         true},
        {"one that makes no sense", "kl.security.hear_audio=no\n", "", false},
        {"a profile's own", "@_default.permissions.audio=0\n", "", false},
        {"from before the upgrade", "kl.security.hear_audio=false\n@version=1\n", "", true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.why);
        installation.write("system.conf", c.system);
        installation.write("service.conf", c.service);
        std::string after_first_start;
        for (int i = 0; i < 2; ++i) {
            config_store_t store;
            installation.start_service(store);
            const permission_profiles_t profiles(store);
            EXPECT_EQ(profiles.get(profile_default).has(permission_id_t::audio), c.is_granted);
            EXPECT_TRUE(profiles.get(profile_unattended_access).has(permission_id_t::audio));
            EXPECT_EQ(store.read("kl.security.permission_profiles.version")->text, "1");
            if (i == 0)
                after_first_start = installation.read("system.conf");
        }
        EXPECT_EQ(installation.read("system.conf"), after_first_start);
    }
}

// A custom build can fix permissions in the older settings.
TEST_F(profile_upgrade, takes_what_a_custom_build_fixes) {
    config_store_t store;
    store.add_text_layer(layer_id_t::custom_overrides, "kl.security.uaccess.vpn=false\n");
    config_setup_t setup = with_profiles({});
    setup.derive_profiles(store, layer_id_t::custom_overrides);
    config_init_layers(store, setup);
    const permission_profile_t profile = permission_profiles_t(store).get(profile_unattended_access);
    EXPECT_FALSE(profile.has(permission_id_t::vpn));
    EXPECT_TRUE(profile.value_fixed[permission_id_t::vpn]);
}

TEST_F(profile_upgrade, keeps_the_clipboards_policy_of_the_default_profile) {
    installation.write("system.conf", "kl.security.clipboard.files=false\n");
    config_store_t store;
    installation.start_service(store);
    EXPECT_EQ(store.read_bool("kl.security.frontend_clipboard"), true);
    EXPECT_EQ(store.read_bool("kl.security.frontend_clipboard_files"), false);
}

// An administrator has copied the one file to another computer.
TEST_F(profile_upgrade, forgets_a_password_that_has_stayed_elsewhere) {
    installation.write("system.conf", "kl.vorlix.pwd_hash=in service.conf\n@_default.pwd=in service.conf\n");
    config_store_t store;
    installation.start_service(store);
    EXPECT_FALSE(permission_profiles_t(store).has_passwords(profile_filter_t::existing));
}

// Nobody would reach this computer again.
TEST_F(profile_upgrade, lets_the_service_start_whatever_the_files_hold) {
    installation.write("system.conf",
                       "@version=one\n"
                       "@_default.permissions.audio=yes\n");
    config_store_t store;
    installation.start_service(store);
    permission_profiles_t profiles(store);
    EXPECT_THROW(profiles.get(profile_default), strconv_exception_t);
    profiles.detach();
    EXPECT_FALSE(profiles.exists(profile_default));
    EXPECT_TRUE(profiles.exists(profile_full_access));
}

} // namespace
} // namespace app
