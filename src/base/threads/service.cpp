/*
 * Takes a service through its states around on_start() and on_stop(). Both directions claim their
 * transition in begin() with one atomic exchange, so of several callers one runs the hook. An
 * exception from either hook leaves the service stopped and reaches the caller.
 */
#include "base/threads/service.h"

namespace base {

service_t::~service_t() {
    if (state_ != state_t::stopped)
        log_write_l1(log_, "a service is destroyed before it was stopped");
}

bool service_t::begin(state_t from, state_t to, state_t opposite) {
    state_t state = from;
    if (state_.compare_exchange_strong(state, to))
        return true;
    // The failed exchange has put the real state into this variable. A repeated start() finds
    // started and returns quietly; one that finds stopping is logged.
    if (state == opposite)
        log_write_l1(log_, "a service starts and stops at the same time");
    return false;
}

void service_t::start() {
    if (!owner_.is_control_thread())
        log_write_l1(log_, "a service is started outside the control thread");
    if (!begin(state_t::stopped, state_t::starting, state_t::stopping))
        return;
    try {
        on_start();
    } catch (...) {
        state_ = state_t::stopped;
        throw;
    }
    state_ = state_t::started;
}

void service_t::stop() {
    if (owner_.is_running() && !owner_.is_control_thread())
        log_write_l1(log_, "a service is stopped outside the control thread");
    if (!begin(state_t::started, state_t::stopping, state_t::starting))
        return;
    try {
        on_stop();
    } catch (...) {
        state_ = state_t::stopped;
        throw;
    }
    state_ = state_t::stopped;
}

} // namespace base
