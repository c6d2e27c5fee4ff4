#pragma once

#include <map>
#include <optional>
#include <utility>

#include "base/containers/callable.h"
#include "protocol/peer/records.h"
#include "security/permission_profile.h"

namespace app {

// What the viewer of a session may do, as the services on both sides know it.
class viewer_rights_t {
public:
    explicit viewer_rights_t(callable_t<void()> changed) : changed_(std::move(changed)) {}

    peer::feature_state_t state(permission_id_t permission) const {
        peer::feature_state_t state = states_[permission];
        if (!is_user_heard_ || (!is_granter_at_screen_ && !(admitted_ && admitted_->has(permission))))
            state.set_allowed(false);
        return state;
    }
    // The host's side knows the profile, too. There, both are the word of the user's own process, which
    // reaches as far as that user does. Null before that.
    const permission_profile_t* granted() const { return grant_of(granted_by_); }
    uint32_t granted_by() const { return granted_by_; } // the user
    // By this one, when he was last at the screen. Null where he hasn't been.
    const permission_profile_t* grant_of(uint32_t user) const {
        const auto found = grants_.find(user);
        return found == grants_.end() ? nullptr : &found->second;
    }
    // What a password of this computer gives him. None where only a user has let him in.
    const std::optional<permission_profile_t>& admitted() const { return admitted_; }

    void set_state(permission_id_t permission, peer::feature_state_t state) {
        if (std::exchange(states_[permission], state) != state)
            changed_();
    }
    // The viewer hears of it before anything ends or begins here, or he would take it for a wish of the
    // host's.
    void set_granted(const permission_profile_t& profile,
                     const permission_map_t<peer::feature_state_t>& states, uint32_t user,
                     const callable_t<void()>& tell_viewer) {
        grants_[user] = profile;
        granted_by_ = user;
        const bool was_away = !std::exchange(is_granter_at_screen_, true);
        if (std::exchange(states_, states) == states && !was_away)
            return;
        tell_viewer();
        changed_();
    }
    // Without him, only what a password gives goes on: tunnels and the VPN need no backend.
    void set_granter_at_screen(bool is_there, const callable_t<void()>& tell_viewer) {
        if (std::exchange(is_granter_at_screen_, is_there) == is_there)
            return;
        tell_viewer();
        changed_();
    }
    // He may have taken something back, which doesn't get through. Nothing goes on until it does.
    void set_user_heard(bool is_heard, const callable_t<void()>& tell_viewer) {
        if (std::exchange(is_user_heard_, is_heard) == is_heard)
            return;
        tell_viewer();
        changed_();
    }
    void set_admitted(const permission_profile_t& profile) { admitted_ = profile; }
    // The sides are switched: somebody else is the viewer, of another computer. What this one's user and
    // passwords have given stays known, until the sides are switched back.
    void forget_viewer() {
        states_ = permission_map_t<peer::feature_state_t>(peer::feature_state_t(0));
        is_granter_at_screen_ = is_user_heard_ = true;
    }

private:
    const callable_t<void()> changed_;
    permission_map_t<peer::feature_state_t> states_{peer::feature_state_t(0)};
    std::map<uint32_t, permission_profile_t> grants_; // by their users
    std::optional<permission_profile_t> admitted_;
    uint32_t granted_by_ = UINT32_MAX;
    bool is_granter_at_screen_ = true;
    bool is_user_heard_ = true;
};

} // namespace app
