#include "actor/timer.h"

#include <algorithm>
#include <cmath>

#include "actor/scheduler.h"

namespace fiber {

timer_base_t::timer_base_t(bool bind_now) {
    if (bind_now)
        bind();
}

void timer_base_t::bind() {
    unbind();
    fiber_ = ref_ptr(&calling_fiber());
}

void timer_base_t::unbind() {
    cancel();
    fiber_ = nullptr;
}

void timer_base_t::cancel() {
    if (id_ && fiber_->state() != fiber_t::state_t::finished && !fiber_->scheduler().cancel_timer(id_))
        fiber_->take_notices(*this); // it has expired, and perhaps nobody has seen that yet
    id_ = 0;
}

void timer_base_t::start(uint32_t ms, ref_ptr<msg_t> expiry) {
    cancel();
    if (!fiber_)
        return log_write_l1(log_source_t("timer"), "it belongs to no fiber");
    id_ = fiber_->scheduler().add_timer(fiber_, ms, std::move(expiry));
}

uint32_t backoff_timer_t::start(uint32_t extra_ms) {
    const double linear = 1000.0 * count_ * settings_.step_s;
    const double exponential = 1000.0 * std::pow(settings_.factor, count_);
    if (linear + exponential > 0)
        ++count_;
    const double delay = extra_ms + linear + settings_.base_ms + exponential;
    const auto ms = static_cast<uint32_t>(std::min<double>(delay, settings_.maximum_ms));
    timer_base_t::start(ms, make_ref<expired_msg_t>(this));
    return ms;
}

} // namespace fiber
