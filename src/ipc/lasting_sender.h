#pragma once

#include <map>
#include <vector>

#include "base/threads/locks.h"
#include "ipc/packet_sender.h"

namespace app {

// The way from a process to its service, which outlives that: after an update or a fall, another one takes
// its place, and knows nothing. Most objects hear it through a service_port_t.
//
// Any thread may use it. Handlers run as those of an ipc_channel_t.
class lasting_sender_t final : public packet_sender_t {
public:
    void send(const packet_t& record) override; // dropped while there is no service
    uint32_t pending_output() const override;
    void add_handler(record_handler_t handler) override;
    void remove_handler(uint8_t type) override;

    // Calls now, if there is one, and after each change.
    void on_service(const void* owner, callable_t<void()> call);
    void forget(const void* owner); // when it returns, its call isn't running any more

    // For whoever keeps the link. Null: it has gone; then the old one isn't used any more when this returns.
    void set_service(packet_sender_t* service);

private:
    struct observer_t {
        const void* owner;
        callable_t<void()> call;
        call_guard_t calls = {};
    };

    mutable std::mutex mutex_; // guards all
    packet_sender_t* service_ = nullptr;
    call_guard_t uses_; // of the service, without the lock
    std::multimap<uint8_t, record_handler_t> handlers_;
    std::vector<observer_t> observers_;
};

} // namespace app
