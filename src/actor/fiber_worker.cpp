/*
 * Feeds an object its messages on a fiber of its own, and posts what it sends to each receiver in
 * its list.
 */
#include "actor/fiber_worker.h"

#include <algorithm>

namespace fiber {

void fiber_worker_t::start() {
    if (!is_enabled_)
        return;
    on_start();
    // The lambda's reference keeps the worker alive until the loop has ended, even if its owner
    // lets go first.
    fiber_ = fiber_spawn([self = ref_ptr(this)] {
        self->on_fiber_begin();
        while (ref_ptr<msg_t> message = fiber_receive())
            self->handle(std::move(message));
    });
}

void fiber_worker_t::stop() {
    if (!fiber_)
        return;
    on_stop();
    // Queued behind earlier messages, which are thus still handled, whereas quit() would drop
    // them.
    fiber_->post(make_ref<quit_msg_t>());
    after_stop();
}

void fiber_worker_t::add_receiver(const ref_ptr<fiber_t>& fiber) {
    if (std::ranges::find(receivers_, fiber) == receivers_.end())
        receivers_.push_back(fiber);
}

void fiber_worker_t::remove_receiver(const ref_ptr<fiber_t>& fiber) {
    const auto found = std::ranges::find(receivers_, fiber);
    if (found != receivers_.end())
        receivers_.erase(found);
}

void fiber_worker_t::send(const ref_ptr<msg_t>& message) const {
    for (const auto& receiver : receivers_)
        receiver->post(message);
}

} // namespace fiber
