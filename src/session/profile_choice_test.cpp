#include "session/profile_choice.h"

#include <gtest/gtest.h>

#include "base/system/dates.h"
#include "security/test_installation.h"
#include "session/service/restart_tokens.h"

namespace app {
namespace {

using choice_kind_t = profile_choice_t::kind_t;

profile_choice_t whole_profile() {
    profile_choice_t choice{.kind = choice_kind_t::whole};
    choice.profile.name = "Support";
    choice.profile.enabled = permission_value_t::on;
    choice.profile.values[permission_id_t::input] = permission_value_t::on;
    choice.profile.changeable[permission_id_t::vpn] = permission_value_t::on;
    return choice;
}

TEST(profile_choice, survives_as_text) {
    const profile_choice_t choices[] = {
        {},
        {.kind = choice_kind_t::plain},
        {.kind = choice_kind_t::named, .name = "Family"},
        whole_profile(),
    };
    for (const profile_choice_t& choice : choices)
        EXPECT_EQ(profile_choice_from_text(profile_choice_to_text(choice)), choice);
    EXPECT_EQ(profile_choice_to_text({}), "ffffffff");
    for (const char* const text : {"", "0000", "00000001ffffffff", "no choice"})
        EXPECT_EQ(profile_choice_from_text(text), profile_choice_t()) << text;
}

TEST(profile_choice, is_the_first_enabled_profile_where_nothing_names_one) {
    const struct {
        const char* settings;
        const char* name;
    } cases[] = {
        {"@define.1=Support\n@1.enabled=1\n@define._default=_default\n@_default.enabled=1", "_default"},
        {"@define.1=Support\n@1.enabled=1\n@define._default=_default\n@_default.enabled=0", "Support"},
        {"@define.1=Support\n@1.enabled=0", ""},
    };
    for (const auto& c : cases) {
        config_store_t store;
        store.add_text_layer(layer_id_t::defaults, test_installation_t::with_prefixes(c.settings));
        if (*c.name)
            EXPECT_EQ(profile_choice_default(store).name, c.name) << c.settings;
        else
            EXPECT_THROW(profile_choice_default(store), invalid_state_exception_t);
    }
}

TEST(restart_token, is_one_viewers_for_half_an_hour) {
    const test_installation_t installation;
    config_store_t store;
    installation.start_service(store);
    const blob_t alice = blob_t(bytes_of("alice")), bob = blob_t(bytes_of("bob"));
    const restart_token_t token = {blob_t(bytes_of("token")), whole_profile()};
    constexpr uint64_t minute = seconds_to_us(60), now = 1000 * minute;
    restart_token_store(store, alice, token, now);

    const auto found = restart_token_find(store, alice, now + 29 * minute);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->token, token.token);
    EXPECT_EQ(found->profile, token.profile);
    EXPECT_FALSE(restart_token_find(store, bob, now));
    EXPECT_FALSE(restart_token_find(store, alice, now + 30 * minute));
    EXPECT_FALSE(restart_token_find(store, alice, now - minute)) << "the clock was set back";

    restart_token_store(store, bob, token, now + 40 * minute); // drops those that are over
    EXPECT_FALSE(restart_token_remove(store, alice));
    EXPECT_TRUE(restart_token_remove(store, bob));
    EXPECT_FALSE(restart_token_remove(store, bob));
}

} // namespace
} // namespace app
