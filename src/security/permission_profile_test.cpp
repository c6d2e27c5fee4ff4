#include "security/permission_profile.h"

#include <gtest/gtest.h>

namespace app {
namespace {

// Other versions and stored settings rely on it.
TEST(permission_profile, has_a_fixed_text_form) {
    permission_profile_t profile;
    const string_t zero_words(128, '0'), flags(32, '0'), tail(48, '0');
    EXPECT_EQ(profile_to_text(profile),
              "0000000000000040" + zero_words + "00000010" + flags + "00000040" + zero_words + tail);

    profile.name = "ab";
    profile.values[permission_id_t::input] = permission_value_t::on;
    profile.enabled = permission_value_t::unset;
    const string_t text = profile_to_text(profile);
    EXPECT_TRUE(text.starts_with("0000000261620000004001000000"
                                 "00000000"));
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
    const size_t values = text.find("00000040"), fixed = values + 8 + 16 * 8;
    const size_t changeable = fixed + 8 + 16 * 2;
    text.insert(changeable + 8, "01000000").replace(changeable, 8, "00000044");
    text.insert(fixed + 8, "01").replace(fixed, 8, "00000011");
    text.insert(fixed, "01000000").replace(values, 8, "00000044");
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
    EXPECT_TRUE(profile_from_text(name + "00000040" + rest));
    EXPECT_FALSE(profile_from_text(name + "0000003c" + rest)); // 15 values
    EXPECT_FALSE(profile_from_text("ffffffff" + text.substr(8)));
    EXPECT_FALSE(profile_from_text("Support"));

    EXPECT_EQ(parse_permission_profile(text), profile);
    EXPECT_THROW(parse_permission_profile("Support"), strconv_exception_t);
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
