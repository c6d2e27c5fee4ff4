#include "security/permission_profiles.h"

#include <algorithm>
#include <tuple>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "base/system/random.h"
#include "security/profile_settings.h"
#include "security/rights.h"

namespace app {

namespace {

constexpr char_view_t listed_first[] = {
    profile_default, profile_screen_sharing, profile_full_access, profile_unattended_access};

constexpr char_view_t unattended_access = "kl.features.unattended";
constexpr char_view_t can_switch_profile = "kl.security.permission_profiles.can_switch_profile";
constexpr char_view_t remembers_sessions = "kl.security.permission_profiles.enable_previous_session";
constexpr char_view_t previous_sessions = "kl.security.permission_profiles.address_to_profile";
constexpr char_view_t invitations = "kl.security.permission_profiles.invitation";
constexpr uint32_t hash_size = 32;

permission_value_t parse_value(const string_t& text) {
    bool is_on = false;
    if (!string_parse_bool(text, is_on))
        throw strconv_exception_t(text, "bool");
    return is_on ? permission_value_t::on : permission_value_t::off;
}

struct definition_t {
    string_t id, name;
};

std::vector<definition_t> list_defined(const config_store_t& store, profile_filter_t filter) {
    std::vector<definition_t> all;
    for (const auto& [id, name] : store.list_keys(profile_definitions))
        all.push_back({id, name});
    const auto rank = [](const definition_t& d) {
        return std::tuple(std::find(std::begin(listed_first), std::end(listed_first), d.id), d.name, d.id);
    };
    std::sort(all.begin(), all.end(), [&](const auto& a, const auto& b) { return rank(a) < rank(b); });

    const auto says = [&](const string_t& id, const char* key, bool unwanted) {
        const auto stored = store.read_scoped(profile_settings, id, key);
        bool value = unwanted; // for a text that makes no sense, too
        return stored && (string_parse_bool(stored->text, value), value == unwanted);
    };
    string_hash_set_t names;
    std::erase_if(all, [&](const definition_t& d) {
        return !names.insert(d.name).second ||
               (filter >= profile_filter_t::existing && says(d.id, "removed", true)) ||
               (filter >= profile_filter_t::enabled && says(d.id, "enabled", false)) ||
               (filter >= profile_filter_t::shown && says(d.id, "show_in_accept_window", false));
    });
    return all;
}

std::optional<string_t> find_id(const config_store_t& store, char_view_t name, profile_filter_t filter) {
    for (const definition_t& defined : list_defined(store, filter)) {
        if (defined.name == name)
            return defined.id;
    }
    return {};
}

permission_profile_t read_profile(const config_store_t& store, const string_t& id) {
    permission_profile_t profile;
    if (const auto name = store.read(profile_definitions + id)) {
        profile.name = name->text;
        profile.name_fixed = name->is_fixed();
    }
    const auto read_secret = [&](const string_t& access_key, const char* name) {
        return id == profile_unattended_access ? store.read(access_key)
                                               : store.read_scoped(profile_settings, id, name);
    };
    if (const auto hash = read_secret(access_password_keys.hash, "pwd")) {
        const auto salt = read_secret(access_password_keys.salt, "salt");
        profile.password = hash->text;
        profile.salt = salt ? salt->text : string_t();
        profile.password_fixed = hash->is_fixed() || (salt && salt->is_fixed());
    }

    const auto read = [&](const string_t& name, permission_value_t& value) {
        const auto stored = store.read_scoped(profile_settings, id, name);
        if (stored)
            value = parse_value(stored->text);
        return stored && stored->is_fixed();
    };
    for (const permission_id_t permission : all_permissions) {
        const string_t key = permission_key_name(permission);
        profile.value_fixed[permission] = read("permissions." + key, profile.values[permission]);
        read("changeable_in_accept_window." + key, profile.changeable[permission]);
    }
    profile.enabled_fixed = read("enabled", profile.enabled);
    profile.show_fixed = read("show_in_accept_window", profile.show_in_accept_window);
    profile.can_switch_fixed = read("can_switch_profile", profile.can_switch_profile);
    return profile;
}

permission_profile_t make_scam_protection(const config_store_t& store) {
    permission_profile_t profile;
    profile.name = profile_scam_protection;
    profile.enabled = permission_value_t::on;
    const auto read = [&](char_view_t key, permission_value_t& value) {
        value = store.read_bool(key) == true ? permission_value_t::on : permission_value_t::off;
    };
    read(can_switch_profile, profile.can_switch_profile);
    for (const permission_id_t permission : all_permissions)
        read(profile_setting("changeable_in_accept_window", permission_key_name(permission)),
             profile.changeable[permission]);
    return profile;
}

bool write_value(config_store_t& store, const string_t& key, permission_value_t value) {
    return value == permission_value_t::unset ||
           store.write(layer_id_t::system, key, value == permission_value_t::on ? "1" : "0");
}

// One text that is none would keep the whole profile off, whatever the user sets.
void replace_what_is_no_value(config_store_t& store, const string_t& id) {
    for (const config_entry_t& entry : store.list_keys(profile_setting(id, ""))) {
        bool value = false;
        if (entry.name != "pwd" && entry.name != "salt" && !string_parse_bool(entry.value, value))
            store.write(layer_id_t::system, profile_setting(id, entry.name), "0");
    }
}

settings_map_t map_of(config_store_t& store, char_view_t key) {
    return settings_map_t(store, layer_id_t::user, key);
}

bool can_create(config_store_t& store) {
    return setting_t<bool>(store, layer_id_t::none, profile_setting("can_create")).get();
}

string_t invitation_name(const blob_t& id) {
    return id.is_empty() ? string_t() : blob_to_hex(id); // which no entry has
}

} // namespace

permission_profiles_t::permission_profiles_t(config_store_t& store, callable_t<void()> observer)
    : live_store_(store), store_(&store) {
    observer_.emplace(
        store, string_array_t{profile_setting(""), access_password_keys.hash}, std::move(observer));
}

void permission_profiles_t::detach() {
    if (kept_settings_)
        return;
    std::vector<permission_profile_t> profiles = read_all(profile_filter_t::enabled);
    profiles.push_back(make_scam_protection(*store_));
    kept_profiles_ = std::move(profiles);

    kept_settings_.emplace();
    kept_settings_->add_text_layer(layer_id_t::defaults, "");
    for (const char_view_t key :
         {unattended_access, can_switch_profile, remembers_sessions, previous_sessions, invitations}) {
        if (const auto stored = store_->read(key))
            kept_settings_->put(layer_id_t::defaults, key, stored->text);
    }
    observer_.reset();
    store_ = &*kept_settings_;
}

string_array_t permission_profiles_t::list_names(profile_filter_t filter) const {
    string_array_t names;
    if (kept_settings_) {
        for (const permission_profile_t& profile : kept_profiles_) {
            if (filter < profile_filter_t::shown || profile.show_in_accept_window == permission_value_t::on)
                names.push(profile.name);
        }
    } else {
        for (const definition_t& defined : list_defined(*store_, filter))
            names.push(defined.name);
    }
    return names;
}

string_array_t permission_profiles_t::editable_names() const {
    string_array_t names;
    for (const definition_t& defined : list_defined(*store_, profile_filter_t::existing)) {
        if (!store_->read(profile_definitions + defined.id)->is_fixed())
            names.push(defined.name);
    }
    return names;
}

bool permission_profiles_t::exists(char_view_t name) const {
    return list_names(profile_filter_t::existing).contains(name);
}

permission_profile_t permission_profiles_t::get(char_view_t name) const {
    if (kept_settings_) {
        const auto found = std::find_if(kept_profiles_.begin(),
                                        kept_profiles_.end(),
                                        [&](const auto& profile) { return profile.name == name; });
        return found == kept_profiles_.end() ? permission_profile_t() : *found;
    }
    if (name == profile_scam_protection)
        return make_scam_protection(*store_);
    const auto id = find_id(*store_, name, profile_filter_t::defined);
    if (!id)
        log_write_l5(log_, "there is no profile \"%S\"", name);
    return id ? read_profile(*store_, *id) : permission_profile_t();
}

// One profile that can't be read doesn't take the others with it.
std::vector<permission_profile_t> permission_profiles_t::read_all(profile_filter_t filter) const {
    if (kept_settings_)
        return kept_profiles_;
    std::vector<permission_profile_t> profiles;
    for (const definition_t& defined : list_defined(*store_, filter)) {
        try {
            profiles.push_back(read_profile(*store_, defined.id));
        } catch (const strconv_exception_t& error) {
            log_write_l4(log_, "profile \"%S\" is left out: %S", defined.name, error.message());
        }
    }
    return profiles;
}

std::vector<permission_profile_t> permission_profiles_t::with_password() const {
    if (store_->read_bool(unattended_access) != true)
        return {};
    std::vector<permission_profile_t> profiles = read_all(profile_filter_t::enabled);
    std::erase_if(profiles, [](const permission_profile_t& profile) {
        return !profile.is_enabled() || blob_from_hex(profile.password).size() != hash_size;
    });
    return profiles;
}

bool permission_profiles_t::password_in_use(char_view_t password) const {
    const auto profiles = read_all(profile_filter_t::defined);
    return std::any_of(profiles.begin(), profiles.end(), [&](const permission_profile_t& profile) {
        return secrets_equal(password_digest(password, blob_from_hex(profile.salt)),
                             blob_from_hex(profile.password));
    });
}

bool permission_profiles_t::has_passwords(profile_filter_t filter) const {
    const auto profiles = read_all(filter);
    return std::any_of(profiles.begin(), profiles.end(), [&](const permission_profile_t& profile) {
        return profile.has_password() && (profile.is_enabled() || filter < profile_filter_t::enabled);
    });
}

bool permission_profiles_t::has_fixed_password() const {
    const auto profiles = read_all(profile_filter_t::enabled);
    return std::any_of(profiles.begin(), profiles.end(), [](const permission_profile_t& profile) {
        return profile.has_password() && profile.password_fixed;
    });
}

array_t<blob_t> permission_profiles_t::password_salts() const {
    array_t<blob_t> salts;
    for (const permission_profile_t& profile : with_password())
        salts.push(blob_from_hex(profile.salt));
    return salts;
}

array_t<blob_t> permission_profiles_t::password_hashes() const {
    array_t<blob_t> hashes;
    for (const permission_profile_t& profile : with_password())
        hashes.push(blob_from_hex(profile.password));
    return hashes;
}

std::optional<permission_profile_t> permission_profiles_t::find_by_password_hash(char_view_t hash) const {
    for (const permission_profile_t& profile : with_password()) {
        if (secrets_equal(bytes_of(hash), bytes_of(profile.password)))
            return profile;
    }
    return {};
}

std::optional<permission_profile_t> permission_profiles_t::remembered(uint32_t peer_id) const {
    if (store_->read_bool(remembers_sessions) != true)
        return {};
    const auto text = map_of(*store_, previous_sessions).get(string_format("%u", peer_id));
    return text ? profile_from_text(*text) : std::nullopt;
}

bool permission_profiles_t::has_previous_session(uint32_t peer_id) const {
    return remembered(peer_id).has_value();
}

permission_profile_t permission_profiles_t::previous_session_profile(uint32_t peer_id) const {
    const auto last = remembered(peer_id);
    permission_profile_t profile = last.value_or(permission_profile_t());
    profile.can_switch_profile = store_->read_bool(can_switch_profile).value_or(true)
                                     ? permission_value_t::on
                                     : permission_value_t::off;
    profile.name = profile_previous_session;
    profile.enabled = permission_value_t::on;
    if (!last)
        return profile;
    // By the rules of this moment: whoever had it before, he gets nothing that the user here can't give to a
    // new caller, with any profile that can be chosen for him. And what can be changed there can be here.
    std::vector<permission_profile_t> choices = read_all(profile_filter_t::enabled);
    const bool can_choose = std::ranges::any_of(choices, [](const permission_profile_t& choice) {
        return choice.name == profile_default && choice.can_switch();
    });
    std::erase_if(choices, [can_choose](const permission_profile_t& choice) {
        const bool is_shown = choice.show_in_accept_window == permission_value_t::on;
        return choice.name != profile_default && !(can_choose && is_shown);
    });
    for (const permission_id_t id : all_permissions) {
        const bool is_changeable = std::ranges::any_of(
            choices, [id](const permission_profile_t& choice) { return choice.is_changeable(id); });
        const bool is_given = std::ranges::any_of(choices, [id](const permission_profile_t& choice) {
            return choice.values[id] == permission_value_t::on;
        });
        profile.changeable[id] = is_changeable ? permission_value_t::on : permission_value_t::off;
        if (!is_changeable && !is_given)
            profile.values[id] = permission_value_t::off;
    }
    return profile;
}

bool permission_profiles_t::remember_session(uint32_t peer_id, permission_profile_t granted) {
    granted.name = profile_previous_session;
    granted.enabled = permission_value_t::on;
    const string_t name = string_format("%u", peer_id), text = profile_to_text(granted);
    settings_map_t sessions = map_of(live_store_, previous_sessions);
    return live_store_.read_bool(remembers_sessions) == true &&
           (sessions.get(name) == text || sessions.set(name, text));
}

uint32_t permission_profiles_t::previous_session_count() const {
    return map_of(*store_, previous_sessions).count();
}

bool permission_profiles_t::forget_previous_sessions() {
    return map_of(writable_store(), previous_sessions).adopt({});
}

std::optional<permission_profile_t>
permission_profiles_t::invitation_profile(const blob_t& invitation_id) const {
    const auto text = map_of(*store_, invitations).get(invitation_name(invitation_id));
    return text ? profile_from_text(*text) : std::nullopt;
}

array_t<blob_t> permission_profiles_t::invitation_ids() const {
    array_t<blob_t> ids;
    for (const config_entry_t& entry : map_of(*store_, invitations).entries())
        ids.push(blob_from_hex(entry.name));
    return ids;
}

bool permission_profiles_t::set_invitation_profile(const blob_t& invitation_id,
                                                   const permission_profile_t& profile) {
    return map_of(writable_store(), invitations)
        .set(invitation_name(invitation_id), profile_to_text(profile));
}

bool permission_profiles_t::remove_invitation_profile(const blob_t& invitation_id) {
    return map_of(writable_store(), invitations).remove(invitation_name(invitation_id));
}

bool permission_profiles_t::save_permissions(char_view_t name, permission_profile_t profile) {
    config_store_t& store = writable_store();
    const auto id = find_id(store, name, profile_filter_t::defined);
    if (!id)
        return false;
    if (profile.values[permission_id_t::input] == permission_value_t::off) {
        for (const right_t& right : all_rights()) {
            if (right.needs == permission_id_t::input)
                profile.values[right.permission] = permission_value_t::off;
        }
    }
    const config_batch_t batch(store);
    bool is_written = true;
    for (const permission_id_t permission : all_permissions)
        is_written &= write_value(store, permission_setting(*id, permission), profile.values[permission]);

    for (const legacy_profile_t& legacy : legacy_profiles) {
        if (legacy.id != *id)
            continue;
        for (const permission_id_t permission : all_permissions) {
            const char_view_t key = permission_legacy_key(permission);
            if (!key.empty())
                is_written &=
                    store.write(layer_id_t::system,
                                string_format("%S%S", legacy.prefix, key),
                                profile.values[permission] == permission_value_t::on ? "true" : "false");
        }
    }
    return is_written;
}

bool permission_profiles_t::save_flags(char_view_t name, const permission_profile_t& profile) {
    config_store_t& store = writable_store();
    const auto id = find_id(store, name, profile_filter_t::defined);
    if (!id)
        return false;
    const config_batch_t batch(store);
    replace_what_is_no_value(store, *id);
    return write_value(store, profile_setting(*id, "enabled"), profile.enabled) &&
           write_value(store, profile_setting(*id, "show_in_accept_window"), profile.show_in_accept_window) &&
           write_value(store, profile_setting(*id, "can_switch_profile"), profile.can_switch_profile);
}

bool permission_profiles_t::set_password(char_view_t name, char_view_t password) {
    config_store_t& store = writable_store();
    const auto id = find_id(store, name, profile_filter_t::defined);
    if (!id)
        return false;
    const password_keys_t keys = profile_password_keys(*id);
    for (const char_view_t key : {char_view_t(keys.hash), char_view_t(keys.salt)}) {
        if (const auto stored = store.read(key); stored && stored->is_fixed()) {
            log_write_l4(log_, "%S is fixed: another password would never count", key);
            return false;
        }
    }
    if (password_in_use(password))
        log_write_l5(log_, "a profile has this password already");
    return password_store(store, keys, password.empty() ? password_hash_t() : password_hash_texts(password));
}

profile_name_check_t permission_profiles_t::validate_profile_name(char_view_t name,
                                                                  const translations_t* translations) const {
    name = view_trim(name);
    string_t illegal;
    for (const char c : char_view_t(":;=.,")) {
        if (name.find(c) != name.npos)
            illegal.append(c);
    }
    const struct {
        bool applies;
        const char* error;
        char_view_t argument = {};
    } checks[] = {
        {exists(name) || (translations && profile_from_display_name(name, *translations) != name),
         "already_exists"},
        {list_names(profile_filter_t::defined).contains(name), "removed"},
        {!illegal.is_empty(), "illegal_char", illegal},
        {name.starts_with("_"), "must_not_start_with", "_"},
        {name.starts_with("--"), "must_not_start_with", "--"},
        {name.empty(), "empty"},
        {name.size() > 128, "too_long"},
    };
    for (const auto& [applies, error, argument] : checks) {
        if (!applies)
            continue;
        string_t message;
        if (translations) {
            const string_t key = string_format("kl.cfg.sec.perm.profile.error.%s", error);
            message = string_format(runtime_format(translations->translate_key(key)), argument);
        }
        return {false, message};
    }
    return {true, {}};
}

bool permission_profiles_t::create(char_view_t name) {
    config_store_t& store = writable_store();
    name = view_trim(name);
    const bool is_builtin = name == profile_unattended_access;
    if (!can_create(store) || !(is_builtin || validate_profile_name(name).ok))
        return false;
    const string_t id = is_builtin ? string_t(name) : string_format("%X", random_u64());
    return store.write(layer_id_t::system, profile_definitions + id, name);
}

bool permission_profiles_t::rename(char_view_t name, char_view_t new_name) {
    config_store_t& store = writable_store();
    const auto id = find_id(store, name, profile_filter_t::existing);
    if (!id || !can_create(store) || !editable_names().contains(name) || !validate_profile_name(new_name).ok)
        return false;
    return store.write(layer_id_t::system, profile_definitions + *id, view_trim(new_name));
}

bool permission_profiles_t::remove(char_view_t name) {
    config_store_t& store = writable_store();
    const auto id = find_id(store, name, profile_filter_t::existing);
    if (!id) {
        log_write_l5(log_, "there is no profile \"%S\" to remove", name);
        return false;
    }
    const config_batch_t batch(store);
    const password_keys_t password = profile_password_keys(*id);
    string_array_t keys = {profile_definitions + *id, password.hash, password.salt};
    for (const config_entry_t& entry : store.list_keys(profile_setting(*id, "")))
        keys.push(profile_setting(*id, entry.name));
    bool is_gone = true;
    for (const string_t& key : keys) {
        store.erase(key);
        is_gone &= !store.has_writable_value(key);
    }
    return is_gone;
}

config_store_t& permission_profiles_t::writable_store() {
    if (kept_settings_)
        throw invalid_state_exception_t("These profiles are those of a running session.");
    return *store_;
}

} // namespace app
