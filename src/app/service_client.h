#pragma once

#include "app/installation.h"
#include "base/threads/event.h"
#include "ipc/ipc_channel.h"
#include "ipc/records.h"
#include "session/service/service_records.h"

namespace app {

// What every process but the service has of it: a link, over which changes of the settings go both ways. The
// role adds its own handlers before the start.
//
//   service_client_t service(installation, pool, std::move(end), store, ipc::role_t::frontend);
//   service.channel().add_handler(...);
//   service.start();
class service_client_t {
public:
    service_client_t(const installation_t& installation, worker_pool_t& pool, link_end_t end,
                     config_store_t& store, ipc::role_t role);
    ~service_client_t(); // what was sent still arrives

    ipc_channel_t& channel() { return channel_; }
    void set_end_handler(callable_t<void()> on_end) { on_end_ = std::move(on_end); } // before the start

    // Returns when the service has greeted this process; false when it doesn't. What it fixes holds from then
    // on.
    [[nodiscard]] bool start();

private:
    static constexpr uint32_t greeting_ms = 30000;

    config_store_t& store_;
    ipc::hello_t hello_;
    ipc_channel_t channel_;
    event_t greeted_; // or ended
    callable_t<void()> on_end_;
};

} // namespace app
