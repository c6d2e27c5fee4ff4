/*
 * Checks the second login factor against settings files in a scratch directory, with a new
 * installation for each test. The fixture's store is an administrator's, which writes the user,
 * system and service layers. Tests open further stores on the same files to play a restart, the
 * service or a user's window. One test compares the codes with those of the program oathtool,
 * which has to be installed.
 */
#include "security/two_factor.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "security/test_installation.h"

namespace app {
namespace {

constexpr char key_setting[] = "kl.vorlix.two_factor_key";

class two_factor : public testing::Test {
protected:
    two_factor() { installation_.start_administrator(store_); }

    // Declared before store_, so the directories are set up before the store is made, and outlast
    // it.
    const test_installation_t installation_;
    config_store_t store_;
};

// What users have in their hands makes the same codes.
TEST_F(two_factor, agrees_with_an_authenticator) {
    const blob_t key = two_factor_key_generate();
    ASSERT_EQ(key.size(), 15u);
    // The list holds int values. The variable has 64 bits, so that the product with a million
    // doesn't overflow.
    for (const uint64_t seconds : {59, 1111111109, 1234567890, 2000000000}) {
        const auto codes = totp_codes(key, seconds * 1'000'000);
        ASSERT_EQ(codes.count(), 3u);
        for (int32_t step = -1; step <= 1; ++step) {
            // For 59 seconds the three commands ask about 29, 59 and 89, which lie in steps 0, 1
            // and 2.
            const string_t command =
                string_format("oathtool --totp --now @%u %S", seconds + step * 30, blob_to_hex(key));
            FILE* const output = popen(command.c_str(), "r");
            char code[16] = {};
            // Without any output, as when oathtool isn't installed, the test stops here.
            ASSERT_TRUE(fgets(code, sizeof code, output));
            pclose(output);
            // fgets keeps the end of the line, hence the one added to the expected code.
            EXPECT_EQ(codes.at(static_cast<uint32_t>(step + 1)) + "\n", code) << seconds;
        }
    }
}

TEST_F(two_factor, needs_the_feature_and_a_whole_key) {
    EXPECT_FALSE(two_factor_is_enabled(store_));
    const blob_t key = two_factor_key_generate();
    ASSERT_TRUE(two_factor_key_store(store_, key));
    EXPECT_TRUE(two_factor_is_enabled(store_));
    EXPECT_EQ(two_factor_key_load(store_), key);
    EXPECT_EQ(installation_.read("system.conf").find(blob_to_hex(key).c_str()), std::string::npos);
    config_store_t of_others;
    installation_.start_frontend(of_others);
    EXPECT_TRUE(two_factor_is_enabled(of_others)) << "they see that there is one, and no more";
    EXPECT_FALSE(two_factor_key_load(of_others).is_set());
    EXPECT_EQ(two_factor_key_text(store_), blob_to_hex(key));
    EXPECT_EQ(two_factor_codes(store_, 1'000'000'000'000).count(), 3u);

    for (const char* off : {"false", "0"}) {
        store_.write(layer_id_t::system, "kl.features.two_factor_auth", off);
        EXPECT_FALSE(two_factor_is_enabled(store_)) << off;
        EXPECT_FALSE(two_factor_key_load(store_).is_set()) << off;
        // Even a removal is refused while the feature is off, so the key is still there for the
        // next loop.
        EXPECT_FALSE(two_factor_key_store(store_, {})) << off;
    }
    for (const char* on :
         {"1", "2", "yes", ""}) { // nobody gets in without a code by a word that means nothing
        store_.write(layer_id_t::system, "kl.features.two_factor_auth", on);
        EXPECT_EQ(two_factor_key_load(store_), key) << on;
    }

    EXPECT_FALSE(two_factor_key_store(store_, random_blob(16)));
    // Digits for two bytes: the text isn't empty, yet it yields no key and so no codes.
    store_.write(layer_id_t::service, key_setting, "0123");
    EXPECT_TRUE(two_factor_codes(store_, 1'000'000'000'000).is_empty());
    EXPECT_TRUE(two_factor_key_store(store_, {}));
    EXPECT_FALSE(two_factor_is_enabled(store_));
}

// Whatever the clock says: a relay tells the time, and could repeat a moment.
TEST_F(two_factor, takes_each_code_once_and_none_before_it) {
    // The moment is the exact start of step 56'666'667, and a minute is two steps, so the login at
    // now + minute uses 56'666'669.
    constexpr uint64_t now = 1'700'000'010'000'000, minute = 60'000'000;
    ASSERT_TRUE(two_factor_key_store(store_, two_factor_key_generate()));
    // Both halves of a login. A wrong code stops at the first half and uses up no step, so the
    // right one still works after "12345".
    const auto log_in = [&](config_store_t& store, const string_t& code, uint64_t time_us) {
        const auto step = two_factor_step(store, code, time_us);
        return step && two_factor_use_step(store, *step);
    };
    const auto codes = two_factor_codes(store_, now);
    EXPECT_FALSE(log_in(store_, "12345", now));
    EXPECT_TRUE(log_in(store_, codes.at(1), now));
    EXPECT_FALSE(log_in(store_, codes.at(1), now));
    EXPECT_FALSE(log_in(store_, codes.at(0), now)) << "somebody has seen it over his shoulder";
    ASSERT_TRUE(store_.save(layer_id_t::service));

    config_store_t after_restart;
    // This store gets the used step from the saved file, so only codes of later steps get in.
    installation_.start_administrator(after_restart);
    EXPECT_FALSE(log_in(after_restart, codes.at(1), now));
    EXPECT_TRUE(log_in(after_restart, codes.at(2), now));
    EXPECT_TRUE(log_in(after_restart, two_factor_codes(after_restart, now + minute).at(1), now + minute));
    EXPECT_FALSE(log_in(after_restart, codes.at(2), now));

    ASSERT_TRUE(two_factor_key_store(after_restart, two_factor_key_generate())); // on a phone that goes right
    // Storing a key has erased the used step, so the clock can go back from step 56'666'669 to
    // 56'666'667 here.
    EXPECT_TRUE(log_in(after_restart, two_factor_codes(after_restart, now).at(1), now));
}

// Else the right password would lead to a question that nobody can answer.
TEST_F(two_factor, is_off_where_only_the_open_settings_have_come) {
    ASSERT_TRUE(two_factor_key_store(store_, two_factor_key_generate()));
    // Its constructor makes its own directory the current one. So the store started below reads
    // the copied system.conf, which has the mark, and finds no key beside it.
    const test_installation_t other;
    other.write("system.conf", installation_.read("system.conf").c_str());
    config_store_t store;
    other.start_service(store);
    two_factor_key_migrate(store);
    EXPECT_FALSE(two_factor_is_enabled(store));
    two_factor_key_migrate(store_);
    EXPECT_TRUE(two_factor_is_enabled(store_));
}

TEST_F(two_factor, is_shown_to_users_where_only_the_open_settings_are_older) {
    ASSERT_TRUE(two_factor_key_store(store_, two_factor_key_generate()));
    installation_.write("system.conf", "");
    config_store_t service, of_user;
    // Started after system.conf was emptied, so it knows the key but finds no mark.
    installation_.start_service(service);
    two_factor_key_migrate(service);
    // This has to come after the migration, which puts the mark back.
    installation_.start_frontend(of_user);
    EXPECT_TRUE(two_factor_is_enabled(of_user));
    EXPECT_FALSE(two_factor_key_load(of_user).is_set());
}

TEST_F(two_factor, takes_and_hides_the_key_that_a_script_has_written) {
    ASSERT_TRUE(two_factor_key_store(store_, two_factor_key_generate()));
    const blob_t key = two_factor_key_generate();
    // Both layers have a key now, and the one in system.conf has to win.
    store_.write(layer_id_t::system, key_setting, blob_to_hex(key));
    two_factor_key_migrate(store_);
    EXPECT_EQ(two_factor_key_load(store_), key);
    EXPECT_EQ(installation_.read("system.conf").find(blob_to_hex(key).c_str()), std::string::npos);
}

TEST_F(two_factor, leaves_the_key_of_a_script_alone_while_the_feature_is_off) {
    ASSERT_TRUE(two_factor_key_store(store_, two_factor_key_generate()));
    const blob_t key = two_factor_key_generate();
    store_.write(layer_id_t::system, key_setting, blob_to_hex(key));
    // The first round has to leave the script's key where it is. Else the second would have
    // nothing to take over, and the older key would stay.
    for (const char* const is_on : {"false", "true"}) {
        store_.write(layer_id_t::system, "kl.features.two_factor_auth", is_on);
        two_factor_key_migrate(store_);
    }
    EXPECT_EQ(two_factor_key_load(store_), key);
}

TEST_F(two_factor, takes_over_the_key_of_older_versions) {
    constexpr char old_setting[] = "kl.vorlix.two_factor_auth_key";
    const blob_t key = two_factor_key_generate();
    const uint8_t extra = 0;
    // These are 16 bytes, of which the migration keeps the first 15.
    const blob_t old = blob_concat({key, blob_t({&extra, 1})});
    store_.write(layer_id_t::service, old_setting, text_of(base32_encode(old)));
    two_factor_key_migrate(store_);
    EXPECT_EQ(two_factor_key_load(store_), key);
    EXPECT_FALSE(store_.has_writable_value(old_setting));

    store_.write(layer_id_t::service, old_setting, "no key!");
    two_factor_key_migrate(store_);
    EXPECT_EQ(two_factor_key_load(store_), key);
    EXPECT_TRUE(store_.has_writable_value(old_setting)) << "nobody knows what it was";
}

} // namespace
} // namespace app
