#include "services/invitations.h"

#include <algorithm>

#include "base/system/clocks.h"
#include "feature/local_identity.h"
#include "security/permission_profiles.h"

namespace app {

namespace {

bool is_on(const config_store_t& settings) {
    return can_invite(settings) || can_be_invited(settings);
}

} // namespace

invitations_t::invitations_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                             callable_t<void()> changed)
    : settings_(settings), changed_(std::move(changed)), service_(service, ui) {
    if (is_on(settings)) {
        created_ = invitation_list_load(settings, created_invitations);
        received_ = invitation_list_load(settings, received_invitations);
    }
    service_.hear<ipc::invitations_t>([this](const auto& news) { on_news(*news); });
    service_.on_service([this] { send(invitation_event_t::none, {}); });
}

bool invitations_t::invite(const vorlix::endpoint_t& who, uint32_t seconds,
                           const permission_profile_t& profile) {
    const invitation_t invitation(who, wall_clock_us() + uint64_t{seconds} * 1'000'000);
    if (!can_invite(settings_) || !invitation.endpoint().is_set())
        return false;
    permission_profiles_t(settings_).set_invitation_profile(invitation.token, profile);
    send(invitation_event_t::send, invitation, &profile);
    return true;
}

void invitations_t::cancel(const invitation_t& created) {
    send(invitation_event_t::cancel, created);
}

void invitations_t::accept(const invitation_t& received) {
    send(invitation_event_t::accept, received);
}

void invitations_t::reject(const invitation_t& received) {
    send(invitation_event_t::reject, received);
}

void invitations_t::send(invitation_event_t event, const invitation_t& invitation,
                         const permission_profile_t* profile) {
    if (!is_on(settings_))
        return;
    ipc::invitation_request_t request;
    request.event = event;
    request.invitation = invitation;
    if (profile) {
        request.profile = blob_t(bytes_of(profile_to_text(*profile)));
        request.owner = local_identity_name(settings_);
    }
    service_.send(request);
}

void invitations_t::on_news(const ipc::invitations_t& news) {
    created_.assign(news.created.begin(), news.created.end());
    received_.assign(news.received.begin(), news.received.end());
    invitation_list_save(settings_, created_invitations, created_);
    invitation_list_save(settings_, received_invitations, received_);
    clean_up();
    if (changed_)
        changed_();
}

// Profiles of invitations that are over.
void invitations_t::clean_up() {
    permission_profiles_t profiles(settings_);
    for (const blob_t& token : profiles.invitation_ids()) {
        if (std::ranges::find(created_, token, &invitation_t::token) == created_.end())
            profiles.remove_invitation_profile(token);
    }
}

} // namespace app
