/*
 * Runs queued calls on borrowed workers. wake() posts run() unless one is already due, and run()
 * takes up to 16 calls, then posts itself again if more wait.
 */
#include "base/threads/strand.h"

#include <utility>

namespace base {

namespace {

constexpr uint32_t calls_at_once = 16; // then others get their turn on that worker

} // namespace

strand_t::strand_t(dispatcher_t& workers) : workers_(workers) {
    workers_.open();
    open();
}

strand_t::~strand_t() {
    workers_.close();
    clear();
}

void strand_t::wake(bool /*was_empty*/) {
    if (!is_awake_.exchange(true))
        workers_.post({this, &strand_t::run});
}

void strand_t::run() {
    const strand_t* const outer = std::exchange(current, this);
    for (uint32_t count = 0; count < calls_at_once && run_next(); ++count) {
    }
    current = outer;
    // Cleared before the queue is checked: a call posted in between is either seen here or wakes
    // the strand itself. The other way round it could be left lying.
    is_awake_ = false;
    if (has_queued())
        wake(false);
}

} // namespace base
