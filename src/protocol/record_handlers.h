#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "base/containers/callable.h"
#include "base/threads/locks.h"
#include "protocol/registry.h"

namespace base {

// What happens with the records of one class:
//
//   channel.add_handler(record_handler<wake_request_t>(this, &tray_t::on_wake));
//
//   void tray_t::on_wake(const ref_ptr<wake_request_t>& request) { ... }
struct record_handler_t {
    uint8_t type;
    bool (*add_reader)(prot_registry_t&);                   // lets a link read the class, if its type is free
    callable_t<bool(const ref_ptr<packet_t>& record)> call; // false when the record is of another class
};

template <class T, class... Call>
record_handler_t record_handler(Call&&... call) { // as for callable_t
    const callable_t<void(const ref_ptr<T>&)> handle(std::forward<Call>(call)...);
    return {T::packet_info.type,
            [](prot_registry_t& registry) { return registry.add<T>(); },
            [handle](const ref_ptr<packet_t>& record) {
                const ref_ptr<T> own = packet_cast<T>(record);
                if (own)
                    handle(own);
                return own != nullptr;
            }};
}

// The handlers of the records that come over one link. Any thread may change them at any time.
class record_handler_table_t {
public:
    void add(record_handler_t handler); // one record may have several, which are called in this order
    // All of that type. When it returns, none is running any more, except on this thread. The caller holds no
    // lock.
    void remove(uint8_t type);

    // Calls the handlers on this thread. A record that has none is logged.
    void deliver(const ref_ptr<packet_t>& record) const;

private:
    struct entry_t {
        record_handler_t handler;
        call_guard_t calls = {};
    };

    log_source_t log_{"record handlers"};
    mutable std::mutex mutex_;
    std::map<uint8_t, std::vector<std::shared_ptr<const entry_t>>> entries_;
};

} // namespace base
