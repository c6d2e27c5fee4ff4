#include "security/permission_profile.h"

#include <gtest/gtest.h>

#include "base/text/format.h"

namespace app {
namespace {

constexpr uint32_t rights = all_permissions.size();

string_t number(uint32_t value) {
    return string_format("%08x", value);
}

// Other versions and stored settings rely on it.
TEST(permission_profile, has_a_fixed_text_form) {
    permission_profile_t profile;
    const string_t zero_words = number(4 * rights) + string_t(8 * rights, '0'), tail(48, '0');
    EXPECT_EQ(profile_to_text(profile),
              "00000000" + zero_words + number(rights) + string_t(2 * rights, '0') + zero_words + tail);

    profile.name = "ab";
    profile.values[permission_id_t::input] = permission_value_t::on;
    profile.enabled = permission_value_t::unset;
    const string_t text = profile_to_text(profile);
    EXPECT_TRUE(text.starts_with("000000026162" + number(4 * rights) + "0100000000000000"));
    EXPECT_EQ(text.substr(text.length() - 48), "00000002" + string_t(40, '0'));
}

TEST(permission_profile, comes_back_from_its_text_without_the_password) {
    permission_profile_t profile = unset_permission_profile();
    profile.name = "Späte Hilfe";
    profile.values[permission_id_t::sas] = permission_value_t::on;
    profile.values[permission_id_t::vpn] = permission_value_t::off;
    profile.value_fixed[permission_id_t::user_pointer] = true;
    profile.changeable[permission_id_t::audio] = permission_value_t::on;
    profile.show_in_accept_window = permission_value_t::on;
    profile.show_fixed = profile.can_switch_fixed = true;

    permission_profile_t with_secrets = profile;
    with_secrets.password = "aa";
    with_secrets.salt = "bb";
    with_secrets.password_fixed = with_secrets.name_fixed = true;
    EXPECT_EQ(profile_from_text(profile_to_text(with_secrets)), profile);
}

// Of a program that knows one permission more.
TEST(permission_profile, is_read_from_a_newer_program) {
    permission_profile_t profile;
    profile.name = "Support";
    profile.values = permission_values_t(permission_value_t::on);
    profile.enabled = permission_value_t::on;
    std::string text(profile_to_text(profile).view());
    const size_t values = text.find(number(4 * rights)), fixed = values + 8 + 8 * rights;
    const size_t changeable = fixed + 8 + 2 * rights;
    text.insert(changeable + 8, "01000000").replace(changeable, 8, number(4 * rights + 4));
    text.insert(fixed + 8, "01").replace(fixed, 8, number(rights + 1));
    text.insert(fixed, "01000000").replace(values, 8, number(4 * rights + 4));
    const auto read = profile_from_text(text);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->values, profile.values);
    EXPECT_TRUE(read->is_enabled());
}

TEST(permission_profile, is_not_read_from_any_other_text) {
    permission_profile_t profile;
    profile.name = "Support";
    profile.values = permission_values_t(permission_value_t::on);
    const string_t text = profile_to_text(profile);
    for (uint32_t length = 0; length < text.length(); ++length)
        ASSERT_EQ(profile_from_text(text.substr(0, static_cast<int32_t>(length))), std::nullopt) << length;

    const string_t name = "00000007537570706f7274";
    ASSERT_TRUE(text.starts_with(name));
    const string_t rest = text.substr(name.length() + 8);
    EXPECT_TRUE(profile_from_text(name + number(4 * rights) + rest));
    EXPECT_FALSE(profile_from_text(name + number(4 * rights - 4) + rest)); // one is missing
    EXPECT_FALSE(profile_from_text("ffffffff" + text.substr(8)));
    EXPECT_FALSE(profile_from_text("Support"));
}

TEST(permission_profile, shows_built_in_names_translated) {
    const translations_t english("en");
    EXPECT_EQ(profile_display_name(profile_session_invitation, english), "Session Invitation");
    EXPECT_EQ(profile_display_name("Support", english), "Support");
    EXPECT_EQ(profile_from_display_name("Support", english), "Support");
    for (const char_view_t name : {profile_default,
                                   profile_full_access,
                                   profile_screen_sharing,
                                   profile_unattended_access,
                                   profile_previous_session,
                                   profile_custom_permissions,
                                   profile_scam_protection,
                                   profile_session_invitation,
                                   profile_file_transfer}) {
        const string_t shown = profile_display_name(name, english);
        EXPECT_NE(shown, name);
        EXPECT_EQ(profile_from_display_name(shown, english), name);
    }
}

} // namespace
} // namespace app
