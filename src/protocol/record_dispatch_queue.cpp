#include "protocol/record_dispatch_queue.h"

#include "base/errors/call_logged.h"

namespace base {

record_dispatch_queue_t::~record_dispatch_queue_t() {
    log_write_l6(log_, "ends with %u records", static_cast<uint32_t>(records_.size()));
}

void record_dispatch_queue_t::post(ref_ptr<packet_t> record) {
    const std::lock_guard guard(mutex_);
    records_.push_back(std::move(record));
    if (is_started_ && !std::exchange(is_draining_, true))
        port_.post([this] { drain(); });
}

void record_dispatch_queue_t::on_start() {
    port_.open();
    const std::lock_guard guard(mutex_);
    is_started_ = is_draining_ = true;
    port_.post([this] { drain(); });
}

void record_dispatch_queue_t::on_stop() {
    std::unique_lock lock(mutex_);
    is_started_ = false;
    lock.unlock();
    port_.close();
}

void record_dispatch_queue_t::drain() {
    std::unique_lock lock(mutex_);
    while (is_started_ && !records_.empty()) {
        ref_ptr<packet_t> record = std::move(records_.front());
        records_.pop_front();
        lock.unlock();
        call_logged(log_, [&] { handlers_.deliver(record); });
        record = nullptr;
        lock.lock();
    }
    is_draining_ = false;
}

} // namespace base
