#pragma once

#include <vector>

#include "config/settings_map.h"
#include "security/permission_profile.h"

namespace app {

// Which profiles are meant. Each choice is part of the one before it.
enum class profile_filter_t {
    defined, // the removed ones too, which count as absent everywhere else
    existing,
    enabled,
    shown, // in the accept window
};

struct profile_name_check_t {
    bool ok;
    string_t message; // what to tell the user
};

// The permission profiles of this computer. A remote user is let in under one of them, and may do what it
// grants.
//
//   permission_profiles_t profiles(store);
//   profiles.detach();
//   if (const auto profile = profiles.find_by_password_hash(hash)) let_in(*profile);
//
// Profiles are known by their names. Where several have the same one, the first counts and the others are as
// good as absent.
class permission_profiles_t {
public:
    // The store outlives this object. config_observer_t tells how the observer is called.
    explicit permission_profiles_t(config_store_t& store, callable_t<void()> observer = nullptr);

    // Keeps the answers of this moment for good: nobody changes the rules of a running session. From now on
    // only the enabled profiles exist, and the one against scams; any thread may ask, and changes raise
    // invalid_state_exception_t.
    void detach();

    // The built-in profiles come first, then the others by their names.
    string_array_t list_names(profile_filter_t filter) const;
    string_array_t editable_names() const; // those that can be renamed and removed
    bool exists(char_view_t name) const;
    // Grants nothing where there is no such profile. A stored value that is no boolean raises
    // strconv_exception_t.
    permission_profile_t get(char_view_t name) const;

    // Only processes that can read service.conf know the hashes. The others know which profiles have a
    // password.
    bool password_in_use(char_view_t password) const;
    bool has_passwords(profile_filter_t filter = profile_filter_t::enabled) const; // one of them has one
    bool has_fixed_password() const;                                               // which no user can change
    // Who is let in with a password. The entries of both lists belong together; they are empty while
    // unattended access is switched off.
    array_t<blob_t> password_salts() const;
    array_t<blob_t> password_hashes() const;
    std::optional<permission_profile_t> find_by_password_hash(char_view_t hash) const; // as stored

    // What the peer was granted in the last session, if that is to be remembered.
    permission_profile_t previous_session_profile(uint32_t peer_id) const;
    bool has_previous_session(uint32_t peer_id) const;
    // Also when detached. False where nothing is to be remembered, or this process can't write the file.
    bool remember_session(uint32_t peer_id, permission_profile_t granted);
    uint32_t previous_session_count() const;
    bool forget_previous_sessions();

    std::optional<permission_profile_t> invitation_profile(const blob_t& invitation_id) const;
    array_t<blob_t> invitation_ids() const;
    bool set_invitation_profile(const blob_t& invitation_id, const permission_profile_t& profile);
    bool remove_invitation_profile(const blob_t& invitation_id);

    // All changes return false where there is no such profile, where they aren't allowed, and where this
    // process can't write the file.

    // Without input control, nothing is granted that makes no sense without it.
    bool save_permissions(char_view_t name, permission_profile_t profile);
    bool save_flags(char_view_t name, const permission_profile_t& profile); // enabled, shown, can switch
    bool set_password(char_view_t name, char_view_t password);              // an empty one removes it

    // Without translations there is no message, and translated names of built-in profiles are not refused.
    profile_name_check_t validate_profile_name(char_view_t name,
                                               const translations_t* translations = nullptr) const;
    bool create(char_view_t name);
    bool rename(char_view_t name, char_view_t new_name);
    bool remove(char_view_t name); // of a built-in profile, only the changes to it

private:
    std::vector<permission_profile_t> read_all(profile_filter_t filter) const;
    std::vector<permission_profile_t> with_password() const;
    std::optional<permission_profile_t> remembered(uint32_t peer_id) const;
    config_store_t& writable_store();

    log_source_t log_{"permission_profiles"};
    config_store_t& live_store_;
    config_store_t* store_; // once detached, the kept one
    std::optional<config_observer_t> observer_;

    std::optional<config_store_t> kept_settings_; // those that concern no single profile
    std::vector<permission_profile_t> kept_profiles_;
};

} // namespace app
