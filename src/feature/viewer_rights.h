#pragma once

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

    peer::feature_state_t state(permission_id_t permission) const { return states_[permission]; }
    // The host's side knows the profile, too. There, both are the word of the user's own process, which
    // reaches as far as that user does.
    const std::optional<permission_profile_t>& granted() const { return granted_; }
    uint32_t granted_by() const { return granted_by_; } // the user
    // What a password of this computer gives him. None where only a user has let him in.
    const std::optional<permission_profile_t>& admitted() const { return admitted_; }

    void set_state(permission_id_t permission, peer::feature_state_t state) {
        if (std::exchange(states_[permission], state) != state)
            changed_();
    }
    void set_granted(const permission_profile_t& profile,
                     const permission_map_t<peer::feature_state_t>& states, uint32_t user) {
        granted_ = profile;
        granted_by_ = user;
        if (std::exchange(states_, states) != states)
            changed_();
    }
    void set_admitted(const permission_profile_t& profile) { admitted_ = profile; }

private:
    const callable_t<void()> changed_;
    permission_map_t<peer::feature_state_t> states_{peer::feature_state_t(0)};
    std::optional<permission_profile_t> granted_, admitted_;
    uint32_t granted_by_ = UINT32_MAX;
};

} // namespace app
