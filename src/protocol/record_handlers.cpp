#include "protocol/record_handlers.h"

namespace base {

void record_handler_table_t::add(record_handler_t handler) {
    const uint8_t type = handler.type;
    std::shared_ptr<const entry_t> entry(new entry_t{std::move(handler)});
    const std::lock_guard guard(mutex_);
    if (entries_.contains(type))
        log_write_l1(log_, "records of type %u have a handler already", type);
    entries_[type].swap(entry);
}

void record_handler_table_t::remove(uint8_t type) {
    std::unique_lock lock(mutex_);
    const auto removed = entries_.extract(type);
    lock.unlock();
    if (removed)
        removed.mapped()->calls.wait();
}

void record_handler_table_t::deliver(const ref_ptr<packet_t>& record) const {
    std::unique_lock lock(mutex_);
    const auto found = entries_.find(record->type());
    const auto entry = found != entries_.end() ? found->second : nullptr; // the handler may remove itself
    const auto running = entry ? entry->calls.enter() : call_guard_t::running_t();
    lock.unlock();
    if (!entry || !entry->handler.call(record))
        log_write_l4(log_, "nothing handles a record of type %u", record->type());
}

} // namespace base
