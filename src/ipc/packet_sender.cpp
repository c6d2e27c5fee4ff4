/*
 * Keeps the known record classes and their handlers together, and takes a record from its reading
 * to its handler.
 */
#include "ipc/packet_sender.h"

namespace app {

void record_receiver_t::add_handler(record_handler_t handler) {
    {
        const std::lock_guard guard(mutex_);
        if (!handler.add_reader(records_))
            log_write_l1("record receiver", "records of type %u would have two classes", handler.type);
    }
    handlers_.add(std::move(handler));
}

void record_receiver_t::remove_handler(uint8_t type) {
    {
        const std::lock_guard guard(mutex_);
        records_.clear(type);
    }
    handlers_.remove(type);
}

void record_receiver_t::deliver(
    const callable_t<ref_ptr<packet_t>(const prot_registry_t& records)>& read) const {
    std::unique_lock lock(mutex_);
    const ref_ptr<packet_t> record = read(records_);
    // Handlers run without the lock: one that adds or removes a handler takes mutex_ again, and
    // would otherwise block itself.
    lock.unlock();
    if (record)
        handlers_.deliver(record);
}

} // namespace app
