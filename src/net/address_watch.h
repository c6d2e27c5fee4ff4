#pragma once

#include "actor/port_actor.h"
#include "base/threads/waitable.h"

namespace vorlix {

// Tells the fiber that makes it when this computer's addresses may have changed: a cable, a wireless network,
// a VPN. The system does so several times for each of them, and also where a lease has only become longer.
class address_watch_t : public fiber::port_actor_t {
public:
    FIBER_NOTICE(changed_msg_t);

    address_watch_t();
    ~address_watch_t() override;

private:
    fd_handle_t socket_;
};

} // namespace vorlix
