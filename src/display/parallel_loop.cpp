#include "display/parallel_loop.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <memory>
#include <mutex>

namespace app {

namespace {

struct loop_t {
    loop_t(uint32_t n, const callable_t<void(uint32_t)>& c) : count(n), call(c) {}

    const uint32_t count;
    const callable_t<void(uint32_t)>& call; // there for as long as a step is left
    std::atomic<uint32_t> next = 0;
    std::atomic<uint32_t> ended = 0;
    std::mutex mutex; // guards:
    std::exception_ptr error;

    void run_steps() {
        for (uint32_t step = next++; step < count; step = next++) {
            try {
                call(step);
            } catch (...) {
                const std::lock_guard guard(mutex);
                if (!error)
                    error = std::current_exception();
            }
            if (++ended == count)
                ended.notify_all();
        }
    }
};

} // namespace

void parallel_loop(worker_pool_t* pool, uint32_t count, const callable_t<void(uint32_t)>& call) {
    if (count == 0)
        return;
    // The workers that come too late find no step left, and only this object.
    const auto loop = std::make_shared<loop_t>(count, call);
    for (uint32_t helpers = pool ? std::min(count - 1, pool->worker_count()) : 0; helpers > 0; --helpers)
        pool->workers().post([loop] { loop->run_steps(); });
    loop->run_steps();
    for (uint32_t ended = loop->ended; ended < count; ended = loop->ended)
        loop->ended.wait(ended);
    if (loop->error)
        std::rethrow_exception(loop->error);
}

} // namespace app
