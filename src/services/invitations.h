#pragma once

#include "ipc/service_port.h"
#include "security/permission_profile.h"
#include "services/invitation_records.h"

namespace app {

// The user's invitations, for windows, on their thread. A process has one.
//
//   invitations.invite(endpoint_t("anna@home"), 3600, profile);
//   ...
//   for (const invitation_t& invitation : invitations.received()) show(invitation);
//
// His service sends them, keeps them, and lets in who has one: they are here once it has them. Where
// invitations are switched off, nothing here does anything.
class invitations_t {
public:
    invitations_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& ui,
                  callable_t<void()> changed = {});

    const invitation_list_t& created() const { return created_; }
    const invitation_list_t& received() const { return received_; }

    // The other computer may be off: it hears of it when it is there. False for an address by which the relay
    // doesn't find anybody.
    bool invite(const vorlix::endpoint_t& who, uint32_t seconds, const permission_profile_t& profile);
    void cancel(const invitation_t& created);
    void accept(const invitation_t& received); // a call to its endpoint() is let in then
    void reject(const invitation_t& received);

private:
    void send(invitation_event_t event, const invitation_t& invitation,
              const permission_profile_t* profile = {});
    void on_news(const ipc::invitations_t& news);
    void clean_up();

    config_store_t& settings_;
    const callable_t<void()> changed_;
    invitation_list_t created_, received_;
    service_port_t service_;
};

} // namespace app
