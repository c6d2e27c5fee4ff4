#include "actor/wait.h"

#include <algorithm>
#include <iterator>

#include "actor/timer.h"

namespace fiber {

uint32_t deadline_t::left() const {
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(moment_ - clock_t::now()).count();
    return static_cast<uint32_t>(std::clamp<int64_t>(rest, 0, UINT32_MAX));
}

received_t fiber_wait_if(const callable_t<bool(const msg_t&)>& is_wanted, deadline_t deadline) {
    fiber_t& self = calling_fiber();
    timer_t alarm;
    if (!deadline.is_never())
        alarm.start(deadline.left());
    mailbox_t others;
    for (;;) {
        ref_ptr<msg_t> message = self.receive(!deadline.is_never());
        if (msg_cast<quit_msg_t>(*message))
            return {};
        if (msg_cast<timer_t::expired_msg_t>(*message, alarm))
            return {{}, true};
        if (is_wanted(*message))
            return {std::move(message)};
        others.post(std::move(message));
    }
}

bool fiber_sleep(uint32_t ms) {
    return fiber_wait_if([](const msg_t&) { return false; }, std::max(ms, 1u)).timed_out;
}

mailbox_t::mailbox_t() : fiber_(calling_fiber()), outer_(fiber_.mailbox_) {
    fiber_.mailbox_ = this;
}

mailbox_t::~mailbox_t() {
    fiber_.mailbox_ = outer_;
    fiber_.queue_.insert(
        fiber_.queue_.begin(), std::move_iterator(messages_.begin()), std::move_iterator(messages_.end()));
}

} // namespace fiber
