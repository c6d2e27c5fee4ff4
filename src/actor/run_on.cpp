#include "actor/run_on.h"

#include <exception>
#include <memory>

#include "actor/scheduler.h"
#include "actor/wait.h"

namespace fiber {

namespace {

FIBER_NOTICE(call_over_msg_t);

// Stays on the fiber's stack until the thread is done with what lies there.
struct visit_t : sender_t {
    explicit visit_t(dispatcher_t& dispatcher) : thread(dispatcher) {}
    ~visit_t() {
        thread.cancel(this);
        over.wait(); // takes time only where no wait of a fiber lasts any longer
    }

    dispatcher_t& thread;
    semaphore_t over;
};

} // namespace

bool fiber_run_on(dispatcher_t& thread, const callable_t<void()>& call, bool* is_to_end) {
    fiber_t& self = calling_fiber();
    bool has_run = false;
    std::exception_ptr error;
    // The notice only wakes the fiber: it may be dropped when that is told to end.
    const auto is_back = std::make_shared<bool>(false); // may raise, which nobody would hear in a visit
    {
        visit_t visit(thread);
        // This goes with the posted call, whether that runs or is dropped.
        std::shared_ptr<void> end(nullptr, [&visit, is_back, fiber = ref_ptr(&self)](void*) noexcept {
            fiber->scheduler().post_call([sender = &visit, is_back, fiber] {
                *is_back = true;
                fiber->post(make_ref<call_over_msg_t>(sender));
            });
            visit.over.post();
        });
        thread.post_if_running(
            [&call, &has_run, &error, end = std::move(end)] {
                has_run = true;
                try {
                    call();
                } catch (...) {
                    error = std::current_exception();
                }
            },
            &visit);

        // Told to end, the fiber drops a call that hasn't begun. A wait with a deadline isn't told again.
        while (!*is_back && !self.scheduler().is_closing()) {
            if (fiber_wait_for<call_over_msg_t>(visit, UINT32_MAX).message)
                continue;
            thread.cancel(&visit);
            if (is_to_end)
                *is_to_end = true;
        }
        self.take_notices(visit);
    }
    if (error)
        std::rethrow_exception(error);
    return has_run;
}

} // namespace fiber
