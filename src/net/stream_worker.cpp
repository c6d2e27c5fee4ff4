#include "net/stream_worker.h"

#include <utility>

#include "actor/call_queue.h"

namespace vorlix {

namespace {

const log_source_t log{"stream"};

} // namespace

// Not a child of the calling fiber: the stream may go to another one, and live longer than this.
stream_worker_t::stream_worker_t(fiber::scheduler_t& scheduler, fiber::port_actor_t* lower,
                                 callable_t<void(const fiber::msg_t&)> handler)
    : lower_(lower),
      fiber_(fiber::fiber_create(scheduler, [is_gone = is_gone_, lower, handler = std::move(handler)] {
          if (lower && !*is_gone)
              lower->bind_current_loop();
          while (!*is_gone) {
              const auto message = fiber::fiber_receive();
              if (!message)
                  return;
              if (!*is_gone)
                  fiber::call_guarded(log, [&] { handler(*message); });
          }
      })) {
    if (lower)
        lower->unbind_loop();
}

stream_worker_t::~stream_worker_t() {
    *is_gone_ = true;
    if (lower_)
        lower_->unbind_loop(); // whoever else holds it may use it at once
    fiber_->post(make_ref<fiber::quit_msg_t>());
}

} // namespace vorlix
