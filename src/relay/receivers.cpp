#include "relay/receivers.h"

#include <algorithm>

#include "base/errors/exception.h"

namespace vorlix {

namespace {

constexpr uint16_t first_number = 10; // the lower ones are no sessions

} // namespace

receivers_t::entry_t::entry_t(receivers_t& table) : table_(table), number_(table.take_number()) {
    table.fibers_[number_] = ref_ptr(&fiber::calling_fiber());
}

ref_ptr<fiber::fiber_t> receivers_t::find(uint16_t number) const {
    const auto found = fibers_.find(number);
    return found == fibers_.end() ? nullptr : found->second;
}

void receivers_t::forget(const fiber::sender_t& connection) {
    for (const auto& [number, fiber] : fibers_)
        fiber->take_notices(connection);
}

uint16_t receivers_t::take_number() {
    if (fibers_.size() > UINT16_MAX - first_number)
        throw construct_exception_t("All numbers of sessions are taken.");
    do {
        next_ = static_cast<uint16_t>(std::max(next_, first_number) + 1);
    } while (fibers_.contains(static_cast<uint16_t>(next_ - 1)));
    return static_cast<uint16_t>(next_ - 1);
}

} // namespace vorlix
