#include "security/permission_profiles.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "config/access_password.h"
#include "security/test_installation.h"

namespace app {
namespace {

using testing::ElementsAre;

class permission_profiles : public testing::Test {
protected:
    const test_installation_t installation;
};

array_t<permission_id_t> all_but(std::initializer_list<permission_id_t> missing) {
    array_t<permission_id_t> rest;
    for (const permission_id_t id : all_permissions) {
        if (std::find(missing.begin(), missing.end(), id) == missing.end())
            rest.push(id);
    }
    return rest;
}

TEST_F(permission_profiles, of_a_fresh_installation_grant_what_they_should) {
    const auto granted = [](config_store_t& store, char_view_t name) {
        const auto profile = permission_profiles_t(store).get(name);
        EXPECT_TRUE(profile.is_enabled() && profile.can_switch() && !profile.has_password()) << name;
        for (const permission_id_t id : all_permissions)
            EXPECT_TRUE(profile.is_changeable(id));
        return permission_granted_list(profile.values);
    };
    const auto off_at_first = {permission_id_t::tcp_tunnel, permission_id_t::privacy_feature};

    config_store_t before_any_service;
    installation.start_frontend(before_any_service);
    EXPECT_EQ(granted(before_any_service, profile_default),
              all_but({permission_id_t::tcp_tunnel, permission_id_t::privacy_feature, permission_id_t::sas}));
    EXPECT_EQ(granted(before_any_service, profile_unattended_access), all_but({permission_id_t::sas}));

    for (int start = 0; start < 2; ++start) {
        config_store_t service, frontend;
        installation.start_service(service);
        installation.start_frontend(frontend);
        for (config_store_t* store : {&service, &frontend}) {
            EXPECT_EQ(granted(*store, profile_default), all_but(off_at_first));
            EXPECT_EQ(granted(*store, profile_unattended_access), all_but({}));
            EXPECT_EQ(granted(*store, profile_full_access), all_but({}));
            EXPECT_TRUE(granted(*store, profile_screen_sharing).is_empty());
            EXPECT_TRUE(granted(*store, profile_scam_protection).is_empty());
        }
    }
}

TEST_F(permission_profiles, tell_what_no_user_can_change) {
    config_store_t store;
    installation.start_service(store);
    const permission_profiles_t profiles(store);
    EXPECT_TRUE(profiles.get(profile_full_access).value_fixed[permission_id_t::audio]);
    EXPECT_TRUE(profiles.get(profile_default).name_fixed);
    EXPECT_TRUE(profiles.get(profile_default).enabled_fixed);
    EXPECT_FALSE(profiles.get(profile_default).value_fixed[permission_id_t::audio]);
    EXPECT_FALSE(profiles.get(profile_default).show_fixed);
}

TEST_F(permission_profiles, are_listed_in_their_order_without_those_that_are_unwanted) {
    installation.write("system.conf",
                       "@define.1=b\n"
                       "@define.2=A\n"
                       "@define.3=a\n"
                       "@define.4=off\n@4.enabled=0\n"
                       "@define.5=gone\n@5.removed=1\n"
                       "@define.6=hidden\n@6.show_in_accept_window=false\n"
                       "@define.7=odd\n@7.enabled=maybe\n"
                       "@define.8=a\n@8.permissions.input=1\n");
    config_store_t store;
    installation.start_service(store);
    permission_profiles_t profiles(store);

    const auto names = [&](profile_filter_t filter) {
        const string_array_t all = profiles.list_names(filter);
        EXPECT_THAT(
            std::vector(all.begin(), all.begin() + 4),
            ElementsAre(
                profile_default, profile_screen_sharing, profile_full_access, profile_unattended_access));
        return std::vector(all.begin() + 4, all.end());
    };
    EXPECT_THAT(names(profile_filter_t::defined), ElementsAre("A", "a", "b", "gone", "hidden", "odd", "off"));
    EXPECT_THAT(names(profile_filter_t::existing), ElementsAre("A", "a", "b", "hidden", "odd", "off"));
    EXPECT_THAT(names(profile_filter_t::enabled), ElementsAre("A", "a", "b", "hidden"));
    EXPECT_THAT(names(profile_filter_t::shown), ElementsAre("A", "a", "b"));
    EXPECT_FALSE(profiles.get("a").has(permission_id_t::input)); // the first one of that name

    EXPECT_TRUE(profiles.exists("off"));
    EXPECT_FALSE(profiles.exists("gone"));
    EXPECT_FALSE(profiles.exists(""));
    EXPECT_THROW(profiles.get("odd"), strconv_exception_t);
    EXPECT_EQ(profiles.get("nobody"), permission_profile_t());

    profiles.detach();
    EXPECT_THAT(names(profile_filter_t::enabled),
                ElementsAre("A", "a", "b", "hidden", profile_scam_protection));
    EXPECT_EQ(profiles.get("off"), permission_profile_t());
}

// The way of a password through the service: by its salt to a hash, and by that to the profile.
string_t let_in(const permission_profiles_t& profiles, char_view_t password) {
    const auto salts = profiles.password_salts(), hashes = profiles.password_hashes();
    EXPECT_EQ(salts.count(), hashes.count());
    for (uint32_t i = 0; i < salts.count(); ++i) {
        const blob_t answer = password_digest(password, salts.at(i));
        if (secrets_equal(answer, hashes.at(i)))
            return profiles.find_by_password_hash(blob_to_hex(answer)).value_or(permission_profile_t()).name;
    }
    return "";
}

TEST_F(permission_profiles, let_in_who_knows_a_password) {
    const auto [hash, salt] = password_hash_texts("secret");
    string_t upper_hash = hash;
    upper_hash.to_upper();
    const auto pair = [&](const char* id) {
        return string_format("@%s.pwd=%S\n@%s.salt=%S\n", id, hash, id, salt);
    };
    const string_t support = "@define.1F=Support\n" + pair("1F");
    const string_t access = string_format("kl.vorlix.pwd_hash=%S\nkl.vorlix.pwd_salt=%S\n", hash, salt);
    const string_t switched_off = "kl.features.unattended=false\n";

    const struct {
        const char* who;
        string_t system, service;
        char_view_t profile; // "" for nobody
    } cases[] = {
        {"no password anywhere", "", "", ""},
        {"the default profile", pair("_default"), "", profile_default},
        {"full access", pair("_full_access"), "", profile_full_access},
        {"a user's profile", support, "", "Support"},
        {"one that is not offered", support + "@1F.show_in_accept_window=0\n", "", "Support"},
        {"a disabled one", support + "@1F.enabled=0\n", "", ""},
        {"one that is oddly enabled", support + "@1F.enabled=yes\n", "", ""},
        {"a removed one", support + "@1F.removed=1\n", "", ""},
        {"one that is no longer defined", pair("1F"), "", ""},
        {"one with an unreadable permission", support + "@1F.permissions.vpn=no\n", "", ""},
        {"the second of that name", support + "@define.1E=Support\n", "", ""},
        {"a hash without its salt", "@_default.pwd=" + hash, "", ""},
        {"a salt alone", "@_default.salt=" + salt, "", ""},
        {"a hash that is none", "@_default.pwd=secret\n", "", ""},
        {"half a hash", "@_default.pwd=" + hash.substr(0, 32), "", ""},
        {"unattended access", "", access, profile_unattended_access},
        {"unattended access by an old copy", pair("_unattended_access"), "", ""},
        {"unattended access, switched off", switched_off, access, ""},
        {"the default profile, switched off", pair("_default") + switched_off, "", ""},
        {"the default profile, oddly switched", pair("_default") + "kl.features.unattended=2\n", "", ""},
        {"two profiles with one password", support + pair("_default"), "", profile_default},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.who);
        installation.write("system.conf", c.system);
        installation.write("service.conf", c.service);
        config_store_t store;
        installation.start_service(store);
        permission_profiles_t profiles(store);
        for (const char* how : {"attached", "detached"}) {
            SCOPED_TRACE(how);
            EXPECT_EQ(let_in(profiles, "secret"), c.profile);
            EXPECT_EQ(let_in(profiles, "Secret"), "");
            EXPECT_EQ(let_in(profiles, ""), "");
            for (const char_view_t answer : {char_view_t(),
                                             upper_hash.view(),
                                             char_view_t("in service.conf"),
                                             char_view_t("(null)"),
                                             char_view_t("secret")})
                EXPECT_FALSE(profiles.find_by_password_hash(answer)) << answer;
            EXPECT_FALSE(profiles.password_in_use(""));
            profiles.detach();
        }
        EXPECT_EQ(installation.read("system.conf").find(hash.c_str()), std::string::npos);
    }
}

TEST_F(permission_profiles, take_and_drop_passwords) {
    config_store_t service, frontend;
    installation.start_service(service);
    installation.start_frontend(frontend);
    permission_profiles_t profiles(service), seen_by_user(frontend);
    for (const char_view_t name : {profile_default, profile_unattended_access}) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(profiles.set_password(name, "first"));
        const permission_profile_t first = profiles.get(name);
        EXPECT_EQ(first.password.length(), 64u);
        EXPECT_EQ(first.salt.length(), 32u);
        ASSERT_TRUE(profiles.set_password(name, "second"));
        EXPECT_NE(profiles.get(name).salt, first.salt);
        EXPECT_EQ(let_in(profiles, "first"), "");
        EXPECT_EQ(let_in(profiles, "second"), name);
        EXPECT_TRUE(profiles.password_in_use("second"));
        EXPECT_FALSE(profiles.has_fixed_password());

        // A user's own process learns that there is a password, and nothing that helps to guess it.
        frontend.reload();
        EXPECT_TRUE(seen_by_user.get(name).has_password());
        EXPECT_TRUE(seen_by_user.has_passwords());
        EXPECT_FALSE(seen_by_user.password_in_use("second"));
        EXPECT_EQ(let_in(seen_by_user, "second"), "");
        EXPECT_EQ(installation.read("system.conf").find(profiles.get(name).password.c_str()),
                  std::string::npos);
        EXPECT_FALSE(seen_by_user.set_password(name, "mine"));

        ASSERT_TRUE(profiles.set_password(name, ""));
        frontend.reload();
        EXPECT_EQ(let_in(profiles, "second"), "");
        EXPECT_FALSE(profiles.get(name).has_password() || profiles.has_passwords());
        EXPECT_FALSE(seen_by_user.has_passwords());
    }
    EXPECT_FALSE(profiles.set_password("nobody", "password"));
}

// A custom build can come with a password. Removing it must not bring it back.
TEST_F(permission_profiles, can_drop_a_password_that_came_with_the_program) {
    const auto [hash, salt] = password_hash_texts("built in");
    const string_t text = test_installation_t::with_prefixes(
        string_format("@_default.pwd=%S\n@_default.salt=%S\n", hash, salt));
    config_store_t store;
    store.add_text_layer(layer_id_t::custom_defaults, text);
    installation.start_service(store);
    permission_profiles_t profiles(store);
    ASSERT_EQ(let_in(profiles, "built in"), profile_default);
    ASSERT_TRUE(profiles.set_password(profile_default, ""));
    EXPECT_EQ(let_in(profiles, "built in"), "");

    config_store_t fixed;
    fixed.add_text_layer(layer_id_t::custom_overrides, text);
    installation.start_service(fixed);
    EXPECT_EQ(let_in(permission_profiles_t(fixed), "built in"), profile_default);
    EXPECT_TRUE(permission_profiles_t(fixed).has_fixed_password());
    EXPECT_FALSE(permission_profiles_t(fixed).set_password(profile_default, "another"));
}

// An administrator has forbidden it since then.
TEST_F(permission_profiles, give_nobody_back_what_is_forbidden_now) {
    for (const char* const one_profile : {"@can_switch_profile=0\n",
                                          "@_default.can_switch_profile=0\n",
                                          "@_full_access.enabled=0\n@_screen_sharing.enabled=0\n"
                                          "@_unattended_access.show_in_accept_window=0\n"}) {
        SCOPED_TRACE(one_profile);
        config_store_t store;
        store.add_text_layer(
            layer_id_t::custom_overrides,
            test_installation_t::with_prefixes(string_t(one_profile) +
                                               "@_default.permissions.file_manager=0\n"
                                               "@_default.changeable_in_accept_window.file_manager=0\n"
                                               "@_default.permissions.vpn=0\n")); // which he may still give
        installation.start_administrator(store);
        permission_profiles_t profiles(store);
        permission_profile_t granted;
        for (const permission_id_t id :
             {permission_id_t::file_manager, permission_id_t::vpn, permission_id_t::audio})
            granted.values[id] = granted.changeable[id] = permission_value_t::on;
        ASSERT_TRUE(profiles.remember_session(7, granted));
        for (int i = 0; i < 2; ++i) {
            const permission_profile_t previous = profiles.previous_session_profile(7);
            EXPECT_FALSE(previous.has(permission_id_t::file_manager) ||
                         previous.is_changeable(permission_id_t::file_manager));
            EXPECT_TRUE(previous.has(permission_id_t::vpn) && previous.has(permission_id_t::audio));
            profiles.detach(); // as in a session
        }
    }
}

struct answers_t {
    explicit answers_t(const permission_profiles_t& profiles)
        : names(profiles.list_names(profile_filter_t::existing)), has_passwords(profiles.has_passwords()),
          let_in_as(let_in(profiles, "secret")), previous(profiles.previous_session_profile(7)),
          invited(profiles.invitation_profile(blob_t(bytes_of("guest")))),
          invitations(profiles.invitation_ids()) {
        for (const string_t& name : names)
            all.push(profiles.get(name));
    }
    friend bool operator==(const answers_t&, const answers_t&) = default;

    string_array_t names;
    array_t<permission_profile_t> all;
    bool has_passwords;
    string_t let_in_as;
    permission_profile_t previous;
    std::optional<permission_profile_t> invited;
    array_t<blob_t> invitations;
};

TEST_F(permission_profiles, of_a_session_stay_while_the_files_change) {
    config_store_t store;
    installation.start_administrator(store);
    permission_profiles_t editor(store), session(store);
    permission_profile_t granted = editor.get(profile_default);
    ASSERT_TRUE(editor.create("Support"));
    ASSERT_TRUE(editor.set_password("Support", "secret"));
    ASSERT_TRUE(editor.set_invitation_profile(blob_t(bytes_of("guest")), granted));
    store.write(layer_id_t::user,
                "kl.security.permission_profiles.address_to_profile",
                "7:" + profile_to_text(granted));

    session.detach();
    const answers_t before(session);
    EXPECT_EQ(before.let_in_as, "Support");
    EXPECT_EQ(before.names.last(), profile_scam_protection);
    EXPECT_TRUE(before.previous.has(permission_id_t::input) && before.invited);

    std::atomic<bool> is_over = false;
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i) {
        readers.emplace_back([&] {
            do
                EXPECT_TRUE(answers_t(session) == before);
            while (!is_over);
        });
    }
    config_store_t elsewhere; // as another process changes the files
    installation.start_administrator(elsewhere);
    permission_profiles_t other(elsewhere);
    for (int i = 0; i < 5; ++i) {
        granted.values = permission_values_t(i % 2 ? permission_value_t::on : permission_value_t::off);
        EXPECT_TRUE(other.save_permissions(profile_default, granted));
        EXPECT_TRUE(other.set_password("Support", i % 2 ? "secret" : "changed"));
        store.reload();
    }
    EXPECT_TRUE(other.remove("Support"));
    EXPECT_TRUE(other.forget_previous_sessions());
    EXPECT_TRUE(other.remove_invitation_profile(blob_t(bytes_of("guest"))));
    elsewhere.write(layer_id_t::system, "kl.features.unattended", "false");
    store.reload();
    is_over = true;
    for (std::thread& reader : readers)
        reader.join();

    EXPECT_TRUE(answers_t(session) == before);
    EXPECT_FALSE(answers_t(editor) == before);
    EXPECT_FALSE(editor.exists("Support"));
    EXPECT_THROW(session.set_password(profile_default, "late"), invalid_state_exception_t);
    EXPECT_THROW(session.forget_previous_sessions(), invalid_state_exception_t);
}

TEST_F(permission_profiles, are_saved_without_what_makes_no_sense) {
    config_store_t store;
    installation.start_administrator(store);
    permission_profiles_t profiles(store);
    permission_profile_t change = unset_permission_profile();
    change.values = permission_values_t(permission_value_t::on);
    change.values[permission_id_t::vpn] = permission_value_t::unset;
    change.values[permission_id_t::input] = permission_value_t::off;
    ASSERT_TRUE(profiles.create("Support"));
    ASSERT_TRUE(profiles.save_permissions("Support", change));
    EXPECT_EQ(permission_granted_list(profiles.get("Support").values),
              all_but({permission_id_t::input,
                       permission_id_t::vpn,
                       permission_id_t::restart,
                       permission_id_t::privacy_feature,
                       permission_id_t::sas,
                       permission_id_t::block_input,
                       permission_id_t::lock_desk}));
    EXPECT_EQ(store.read_bool("kl.security.hear_audio"), true);

    // The settings of the time before profiles follow these two.
    change.values[permission_id_t::audio] = permission_value_t::off;
    for (const char_view_t name : {profile_default, profile_unattended_access})
        ASSERT_TRUE(profiles.save_permissions(name, change));
    EXPECT_EQ(store.read("kl.security.hear_audio")->text, "false");
    EXPECT_EQ(store.read("kl.security.uaccess.hear_audio")->text, "false");
    EXPECT_EQ(store.read("kl.security.uaccess.clipboard.files")->text, "true");

    change.can_switch_profile = permission_value_t::off;
    ASSERT_TRUE(profiles.save_flags("Support", change));
    EXPECT_FALSE(profiles.get("Support").can_switch());
    EXPECT_TRUE(profiles.get("Support").is_enabled());

    EXPECT_FALSE(profiles.save_permissions("nobody", change));
    config_store_t of_user;
    installation.start_frontend(of_user);
    permission_profiles_t seen_by_user(of_user);
    EXPECT_FALSE(seen_by_user.save_permissions("Support", change));
    EXPECT_FALSE(seen_by_user.remove("Support"));
}

TEST_F(permission_profiles, take_only_names_that_can_be_told_apart) {
    installation.write("system.conf", "@define.1=gone\n@1.removed=1\n");
    config_store_t store;
    installation.start_administrator(store);
    permission_profiles_t profiles(store);
    ASSERT_TRUE(profiles.create("Support"));

    const translations_t english("en");
    const string_t longest(128, 'x');
    const struct {
        string_t name;
        const char* message; // "" for a good name
    } cases[] = {
        {"Family", ""},
        {" Family\r\n", ""},
        {"a--b", ""},
        {longest, ""},
        {longest + "x", "The profile name is too long."},
        {" Support ", "A profile with this name already exists."},
        {"Full Access", "A profile with this name already exists."},
        {"gone", "This profile was removed."},
        {"a;b.c;", "The profile name contains invalid characters (;.)."},
        {"_mine", "The profile name must not start with '_'."},
        {"--mine", "The profile name must not start with '--'."},
        {" \t", "The profile name must not be empty."},
    };
    for (const auto& c : cases) {
        const auto check = profiles.validate_profile_name(c.name, &english);
        EXPECT_EQ(check.message, c.message);
        EXPECT_EQ(check.ok, *c.message == 0) << c.name.view();
    }
}

TEST_F(permission_profiles, can_be_created_renamed_and_removed) {
    config_store_t store;
    installation.start_administrator(store);
    int changes = 0;
    permission_profiles_t profiles(store, [&] { ++changes; });
    EXPECT_TRUE(profiles.editable_names().is_empty());

    ASSERT_TRUE(profiles.create(" Support "));
    EXPECT_GT(changes, 0);
    EXPECT_FALSE(profiles.create("Support"));
    const permission_profile_t created = profiles.get("Support");
    EXPECT_TRUE(created.is_enabled());
    EXPECT_TRUE(permission_granted_list(created.values).is_empty());
    ASSERT_TRUE(profiles.set_password("Support", "secret"));
    EXPECT_THAT(profiles.editable_names(), ElementsAre("Support"));

    EXPECT_FALSE(profiles.rename("Support", "_default"));
    EXPECT_FALSE(profiles.rename(profile_default, "Standard"));
    EXPECT_FALSE(profiles.rename("nobody", "somebody"));
    ASSERT_TRUE(profiles.rename("Support", "Help"));
    EXPECT_EQ(let_in(profiles, "secret"), "Help");

    store.write(layer_id_t::system, "kl.security.permission_profiles.can_create", "false");
    EXPECT_FALSE(profiles.create("Family"));
    EXPECT_FALSE(profiles.rename("Help", "Support"));

    EXPECT_TRUE(profiles.remove("Help"));
    EXPECT_FALSE(profiles.remove("Help"));
    EXPECT_EQ(let_in(profiles, "secret"), "");
    EXPECT_EQ(installation.read("service.conf"), "");

    ASSERT_TRUE(profiles.save_permissions(profile_default, permission_profile_t()));
    ASSERT_TRUE(profiles.remove(profile_default));
    EXPECT_TRUE(profiles.get(profile_default).has(permission_id_t::audio));
}

TEST_F(permission_profiles, remember_what_a_peer_was_granted) {
    config_store_t store;
    installation.start_administrator(store);
    permission_profiles_t profiles(store);
    permission_profile_t last;
    last.name = "Support";
    last.values[permission_id_t::audio] = last.values[permission_id_t::vpn] = permission_value_t::on;
    const string_t text = profile_to_text(last);
    store.write(layer_id_t::user,
                "kl.security.permission_profiles.address_to_profile",
                "4000000000:" + text + ";5:" + text.substr(0, 300));

    const auto granted = [&](uint32_t peer) {
        const permission_profile_t profile = profiles.previous_session_profile(peer);
        EXPECT_EQ(profile.name, profile_previous_session);
        EXPECT_TRUE(profile.is_enabled() && profile.can_switch());
        return permission_granted_list(profile.values).count();
    };
    EXPECT_EQ(granted(4000000000), 2u);
    EXPECT_TRUE(profiles.previous_session_profile(4000000000).is_changeable(permission_id_t::input))
        << "as it was not, then";
    EXPECT_EQ(granted(5), 0u); // its text is cut
    EXPECT_EQ(granted(6), 0u);
    EXPECT_EQ(profiles.previous_session_count(), 2u);

    store.write(layer_id_t::user, "kl.security.permission_profiles.enable_previous_session", "0");
    EXPECT_EQ(granted(4000000000), 0u);
    EXPECT_TRUE(profiles.forget_previous_sessions());
    EXPECT_EQ(profiles.previous_session_count(), 0u);
}

TEST_F(permission_profiles, belong_to_invitations) {
    config_store_t store;
    installation.start_administrator(store);
    permission_profiles_t profiles(store);
    const blob_t id = blob_from_hex("00ff"), no_id;
    permission_profile_t granted;
    granted.name = "Guest";
    EXPECT_TRUE(profiles.set_invitation_profile(id, granted));
    EXPECT_FALSE(profiles.set_invitation_profile(no_id, granted));
    EXPECT_EQ(profiles.invitation_profile(id), granted);
    EXPECT_FALSE(profiles.invitation_profile(no_id));
    EXPECT_THAT(profiles.invitation_ids(), ElementsAre(id));
    EXPECT_TRUE(profiles.remove_invitation_profile(id));
    EXPECT_FALSE(profiles.invitation_profile(id));
}

} // namespace
} // namespace app
