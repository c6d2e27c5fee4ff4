#include "protocol/record_handlers.h"

namespace base {

void record_handler_table_t::add(record_handler_t handler) {
    const uint8_t type = handler.type;
    const std::lock_guard guard(mutex_);
    entries_[type].emplace_back(new entry_t{std::move(handler)});
}

void record_handler_table_t::remove(uint8_t type) {
    std::unique_lock lock(mutex_);
    const auto removed = entries_.extract(type);
    lock.unlock();
    if (!removed)
        return;
    for (const auto& entry : removed.mapped())
        entry->calls.wait();
}

void record_handler_table_t::deliver(const ref_ptr<packet_t>& record) const {
    std::vector<std::pair<std::shared_ptr<const entry_t>, call_guard_t::running_t>> called;
    {
        const std::lock_guard guard(mutex_);
        const auto found = entries_.find(record->type());
        if (found != entries_.end()) {
            for (const auto& entry : found->second) // which may remove itself
                called.emplace_back(entry, entry->calls.enter());
        }
    }
    bool is_handled = false;
    for (const auto& [entry, running] : called)
        is_handled |= entry->handler.call(record);
    if (!is_handled)
        log_write_l4(log_, "nothing handles a record of type %u", record->type());
}

} // namespace base
