#include "services/invitation.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "security/stored_text.h"
#include "security/test_installation.h"

namespace app {
namespace {

TEST(invitation, is_stored_in_one_text) {
    const test_installation_t installation;
    config_store_t store;
    installation.start_administrator(store);
    EXPECT_TRUE(invitation_list_load(store, created_invitations).empty());
    ASSERT_TRUE(invitation_list_save(store, created_invitations, {}));
    EXPECT_EQ(store.read(created_invitations)->text, "00");
    EXPECT_TRUE(invitation_list_load(store, created_invitations).empty());

    invitation_t first(vorlix::endpoint_t("123456789"), 5'000'000);
    const invitation_t second(vorlix::endpoint_t("anna@home"), 9'000'000);
    first.name = "Anna; a, b";
    ASSERT_TRUE(invitation_list_save(store, created_invitations, {first, second}));
    const invitation_list_t read = invitation_list_load(store, created_invitations);
    ASSERT_EQ(read.size(), 2u);
    EXPECT_EQ(read[0], first);
    EXPECT_EQ(read[0].name, "Anna  a  b");
    EXPECT_EQ(read[0].endpoint(), vorlix::endpoint_t("123456789"));
    EXPECT_EQ(read[1].endpoint(), vorlix::endpoint_t("anna@home"));
    EXPECT_TRUE(read[0].is_expired(5'000'000));
    EXPECT_EQ(read[0].describe().find(blob_to_hex(first.token)), string_t::not_found);
}

TEST(invitation, is_over_where_it_cannot_be_read) {
    const struct {
        const char* text;
        uint32_t id;
        uint64_t expiry;
    } cases[] = {
        {"0a0b", 0, 0},
        {"0a0b,#1A,,,7", 26, 7},
        {"0a0b,26,a,b,#7", 26, 0},
        {"0a0b,12x,a,b,7x", 0, 0},
        {"0a0b,#1G,a,b,7", 0, 7},
    };
    for (const auto& [text, id, expiry] : cases) {
        const invitation_t read = invitation_from_text(text);
        EXPECT_EQ(blob_to_hex(read.token), "0a0b") << text;
        EXPECT_EQ(read.client_id, id) << text;
        EXPECT_EQ(read.expiry, expiry) << text;
    }
}

} // namespace
} // namespace app
