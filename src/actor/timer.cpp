#include "actor/timer.h"

#include "actor/scheduler.h"

namespace fiber {

timer_t::timer_t(bool bind_now) {
    if (bind_now)
        bind();
}

void timer_t::bind() {
    unbind();
    fiber_ = ref_ptr(&calling_fiber());
}

void timer_t::unbind() {
    cancel();
    fiber_ = nullptr;
}

void timer_t::cancel() {
    if (id_ && fiber_->state() != fiber_t::state_t::finished && !fiber_->scheduler().cancel_timer(id_))
        fiber_->take_notices(*this); // it has expired, and perhaps nobody has seen that yet
    id_ = 0;
}

void timer_t::start(uint32_t ms) {
    cancel();
    if (!fiber_)
        return log_write_l1(log_source_t("timer"), "it belongs to no fiber");
    id_ = fiber_->scheduler().add_timer(fiber_, ms, make_ref<expired_msg_t>(this));
}

} // namespace fiber
