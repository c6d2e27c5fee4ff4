#include "security/account_info.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "security/stored_text.h"
#include "security/test_installation.h"

namespace app {
namespace {

using state_t = account_info_t::state_t;

class account_info : public testing::Test {
protected:
    account_info() { installation_.start_administrator(store_); }

    const test_installation_t installation_;
    config_store_t store_;
};

TEST_F(account_info, is_what_was_stored) {
    EXPECT_EQ(account_info_load(store_), account_info_t());
    account_info_t info{.state = state_t::signed_in,
                        .account_id = 7,
                        .name = "anna@example",
                        .text_2 = "Anna; of Example, Inc.",
                        .token = blob_from_hex("0a0b0c"),
                        .number_2 = 3600,
                        .label = "free"};
    ASSERT_TRUE(account_info_save(store_, info));
    info.text_2 = "Anna  of Example  Inc."; // a separator would have cut it
    info.label = "Free";
    EXPECT_EQ(account_info_load(store_), info);
    EXPECT_EQ(account_token(store_), blob_t()) << "accounts are switched off";
    EXPECT_EQ(token_hint(info.token), "0a0b...");

    const sign_in_options_t options{{1, 3}, {"one", "two"}};
    ASSERT_TRUE(sign_in_options_save(store_, options));
    EXPECT_EQ(sign_in_options_load(store_), options);
}

TEST_F(account_info, takes_what_it_can_from_a_damaged_line) {
    const struct {
        const char* line;
        bool is_whole;
        state_t state;
        uint64_t id;
        const char* name;
    } cases[] = {
        {"1,7,anna", true, state_t::signed_in, 7, "anna"},
        {"#1,7,anna,,,0a,0,", true, state_t::signed_in, 7, "anna"},
        {"2", true, state_t::signed_out, 0, ""},
        {"", false, state_t::signed_out, 0, ""},
        {"300,7,anna", false, state_t::signed_out, 0, ""},
        {"1,7x,anna", false, state_t::signed_in, 0, ""},
        {"1,7,anna,,,0a,x,free", false, state_t::signed_in, 7, "anna"},
    };
    for (const auto& c : cases) {
        account_info_t info;
        EXPECT_EQ(account_info_parse(c.line, info), c.is_whole) << c.line;
        EXPECT_EQ(info.state, c.state) << c.line;
        EXPECT_EQ(info.account_id, c.id) << c.line;
        EXPECT_EQ(info.name, c.name) << c.line;
    }
    stored_text_write(store_, "kl.account.auth_methods", "1,,#1f,256,2,");
    EXPECT_EQ(sign_in_options_load(store_).methods, (array_t<uint8_t>{1, 31}));
}

} // namespace
} // namespace app
