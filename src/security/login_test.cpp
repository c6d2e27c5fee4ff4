#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "protocol/auth.h"
#include "security/permission_profiles.h"
#include "security/test_installation.h"

namespace app {
namespace {

// The stored passwords of this computer, and a viewer who types one.
TEST(login, with_a_profiles_password_finds_that_profile) {
    const test_installation_t installation;
    config_store_t store;
    installation.start_administrator(store);
    permission_profiles_t profiles(store);
    for (const char* name : {"Support", "Family"}) {
        ASSERT_TRUE(profiles.create(name));
        ASSERT_TRUE(profiles.set_password(name, string_t("secret of ") + name));
    }

    const blob_t context = peer::login_context(random_blob(32), random_blob(32), random_blob(32));
    const auto profile_for = [&](const char* typed, const blob_t& salts) -> string_t {
        const auto answer = peer::password_digests_t(typed, salts).prove(context);
        const auto hashes = profiles.password_hashes();
        const int32_t index = peer::find_proven(answer, peer::login_kind_t::password, hashes, context);
        if (index < 0)
            return "";
        return profiles.find_by_password_hash(blob_to_hex(hashes.at(static_cast<uint32_t>(index))))->name;
    };
    const blob_t salts = peer::join_salts(profiles.password_salts());
    EXPECT_EQ(profile_for("secret of Support", salts), "Support");
    EXPECT_EQ(profile_for("secret of Family", salts), "Family");
    EXPECT_EQ(profile_for("secret", salts), "");

    ASSERT_TRUE(profiles.set_password("Support", "another one"));
    const blob_t new_salts = peer::join_salts(profiles.password_salts());
    EXPECT_EQ(profile_for("secret of Support", new_salts), "");
    EXPECT_EQ(profile_for("another one", new_salts), "Support");
    EXPECT_EQ(profile_for("another one", salts), "") << "made for the old password";
}

} // namespace
} // namespace app
