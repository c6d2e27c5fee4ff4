#include "config/access_password.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "base/crypto/digest.h"
#include "base/files/test_support.h"

namespace base {
namespace {

TEST(access_password, is_stored_as_a_salted_digest) {
    const scratch_dir_t scratch;
    const auto stored = [&](const char* key) {
        config_store_t store;
        store.add_file_layer(layer_id_t::service, scratch / "service.conf", 0600);
        return store.read(key)->text;
    };
    config_store_t store;
    store.add_file_layer(layer_id_t::service, scratch / "service.conf", 0600);

    string_t last_salt;
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(access_password_set(store, "pässword"));
        const string_t salt = stored("kl.vorlix.pwd_salt");
        EXPECT_EQ(salt.length(), 32u);
        EXPECT_NE(salt, last_salt);
        last_salt = salt;
        const blob_t digested =
            blob_concat({blob_t(bytes_of({"pässword", 10})), blob_from_hex(salt)}); // with the NUL
        EXPECT_EQ(stored("kl.vorlix.pwd_hash"), blob_to_hex(sha256_blob(digested)));
    }

    EXPECT_FALSE(access_password_set(store, ""));
    EXPECT_EQ(stored("kl.vorlix.pwd_salt"), last_salt);

    ASSERT_TRUE(token_salt_renew(store));
    EXPECT_EQ(stored("kl.vorlix.token_salt").length(), 32u);

    ASSERT_TRUE(access_password_clear(store));
    EXPECT_EQ(stored("kl.vorlix.pwd_hash"), "");
    EXPECT_EQ(stored("kl.vorlix.pwd_salt"), "");
}

// Every user of the computer can read system.conf.
TEST(access_password, only_its_existence_is_known_to_other_users) {
    const scratch_dir_t scratch;
    write_file(scratch / "system.conf", "kl.vorlix.pwd_salt=00112233445566778899aabbccddeeff\n");
    config_store_t store;
    store.add_file_layer(layer_id_t::system, scratch / "system.conf", 0644);
    store.add_file_layer(layer_id_t::service, scratch / "service.conf", 0600);

    ASSERT_TRUE(access_password_set(store, "password"));
    EXPECT_EQ(read_file(scratch / "system.conf"),
              "kl.vorlix.pwd_hash=in service.conf\nkl.vorlix.pwd_salt=\n");
    ASSERT_TRUE(access_password_clear(store));
    EXPECT_EQ(read_file(scratch / "system.conf"), "kl.vorlix.pwd_hash=\nkl.vorlix.pwd_salt=\n");
}

TEST(access_password, reports_that_it_was_not_stored) {
    config_store_t store; // such as a frontend's
    store.add_text_layer(layer_id_t::defaults, "kl.vorlix.pwd_hash=\n");
    EXPECT_FALSE(access_password_set(store, "password"));
    EXPECT_FALSE(access_password_clear(store));
    EXPECT_FALSE(token_salt_renew(store));

    const scratch_dir_t scratch;
    const string_t before = "kl.vorlix.pwd_hash=ab\n"; // of an older version
    write_file(scratch / "system.conf", before.c_str());
    config_store_t unsaved;
    unsaved.add_file_layer(layer_id_t::system, scratch / "system.conf", 0644);
    unsaved.add_file_layer(layer_id_t::service, scratch / "missing/service.conf", 0600);
    EXPECT_FALSE(access_password_set(unsaved, "password"));
    EXPECT_FALSE(access_password_clear(unsaved));
    EXPECT_FALSE(token_salt_renew(unsaved));
    EXPECT_EQ(read_file(scratch / "system.conf"), before);
}

} // namespace
} // namespace base
