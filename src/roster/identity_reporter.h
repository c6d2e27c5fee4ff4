#pragma once

#include "config/store.h"
#include "ipc/service_port.h"

namespace app {

// Tells the service how its user shows himself, for those who look for computers nearby: whenever there is
// another service, and after each change of his settings. A process that belongs to him has one.
class identity_reporter_t {
public:
    identity_reporter_t(lasting_sender_t& service, config_store_t& settings, dispatcher_t& workers);

private:
    void report() const;

    const config_store_t& settings_;
    service_port_t service_; // to the workers, where it reads his picture
    config_observer_t privacy_;
};

} // namespace app
