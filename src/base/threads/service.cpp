#include "base/threads/service.h"

#include <algorithm>

#include "base/errors/call_logged.h"
#include "base/system/clocks.h"

namespace base {

service_t::~service_t() {
    if (state_ != state_t::stopped)
        log_write_l1(log_, "a service is destroyed before it was stopped");
}

bool service_t::begin(state_t from, state_t to, state_t opposite) {
    state_t state = from;
    if (state_.compare_exchange_strong(state, to))
        return true;
    if (state == opposite)
        log_write_l1(log_, "a service starts and stops at the same time");
    return false;
}

void service_t::start() {
    if (!owner_.is_control_thread())
        log_write_l1(log_, "a service is started outside the control thread");
    if (!begin_start())
        return;
    try {
        on_start();
    } catch (...) {
        finish_stop();
        throw;
    }
    finish_start();
}

void service_t::stop() {
    if (owner_.is_running() && !owner_.is_control_thread())
        log_write_l1(log_, "a service is stopped outside the control thread");
    if (!begin_stop())
        return;
    try {
        on_stop();
    } catch (...) {
        finish_stop();
        throw;
    }
    finish_stop();
}

void service_t::start_on_owner() {
    owner_.call([this] { start(); });
}

void service_t::stop_on_owner() {
    owner_.call([this] { stop(); });
}

void stop_and_delete_on_owner(std::unique_ptr<service_t> service) {
    worker_pool_t& owner = service->owner();
    if (!owner.is_running()) {
        service->stop();
        return;
    }
    owner.call([service = std::shared_ptr<service_t>(std::move(service))] { service->stop(); });
}

void poll_service_t::on_start() {
    owner().watch_add(object_, callable_t<void()>(this, [this] { handler_(); }), served_by_);
}

void poll_service_t::on_stop() {
    owner().watch_remove(object_, this, served_by_);
}

timer_service_t::timer_service_t(worker_pool_t& pool, uint32_t rate, callable_t<void()> tick)
    : service_t(pool), tick_(std::move(tick)), ticks_(pool, timer_, [this] { run(); }) {
    set_rate(rate);
}

void timer_service_t::set_rate(uint32_t rate) {
    if (!rate)
        throw invalid_argument_exception_t("rate");
    const std::lock_guard guard(mutex_);
    period_us_ = 1000000 / rate;
}

void timer_service_t::arm() {
    const std::lock_guard guard(mutex_);
    is_armed_ = true;
    if (!is_running_)
        timer_.schedule(period_us_);
}

void timer_service_t::disarm() {
    const std::lock_guard guard(mutex_);
    is_armed_ = false;
    timer_.cancel();
}

void timer_service_t::run() {
    const stopwatch_t since;
    {
        const std::lock_guard guard(mutex_);
        if (!is_armed_ || is_running_)
            return;
        is_running_ = true;
    }
    call_logged(log_, tick_);
    const std::lock_guard guard(mutex_);
    is_running_ = false;
    if (is_armed_)
        timer_.schedule(std::max<int64_t>(period_us_ - since.elapsed(), 1));
}

} // namespace base
