#pragma once

#include <memory>

#include "base/containers/callable.h"

namespace base {

// A disk may hang for minutes, or for ever: a network's, or a broken one. So what touches disks runs here,
// one call after the other, and nobody waits for it:
//
//   disk_thread_t disk;
//   disk.post([this_and_that = shared] { ... });
//
// What was posted still runs when the object is gone. So its calls own all that they use, and answer through
// a port that may be closed.
class disk_thread_t {
public:
    // Where there are many that work only now and then, each ends its thread once it has had nothing to do
    // for a second, and the next call gets another one.
    enum class rest_t { keeps_thread, ends_thread };
    explicit disk_thread_t(rest_t rest = rest_t::keeps_thread);
    ~disk_thread_t();
    disk_thread_t(const disk_thread_t&) = delete;
    disk_thread_t& operator=(const disk_thread_t&) = delete;

    // False, and the call is dropped, where so many threads hang already that this one gets none.
    [[nodiscard]] bool post(callable_t<void()> call);

    static bool run(callable_t<void()> call) {
        return disk_thread_t().post(std::move(call));
    } // just this one

private:
    struct state_t;
    const std::shared_ptr<state_t> state_;
};

} // namespace base
