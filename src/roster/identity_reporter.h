#pragma once

#include "base/threads/msg_port.h"
#include "config/store.h"
#include "ipc/lasting_sender.h"

namespace app {

// Tells the service how its user shows himself, for those who look for computers nearby: whenever there is
// another service, and after each change of his settings. A process that belongs to him has one.
class identity_reporter_t {
public:
    identity_reporter_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& workers);
    ~identity_reporter_t();

private:
    void report() const;

    lasting_sender_t& service_;
    const config_store_t& settings_;
    msg_port_t workers_; // where it reads his picture
    config_observer_t privacy_;
};

} // namespace app
