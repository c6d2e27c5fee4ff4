#pragma once

#include <atomic>
#include <memory>

#include "base/system/clocks.h"
#include "base/threads/disk_thread.h"
#include "channels/files/file_line.h"
#include "channels/files/folders.h"
#include "channels/files/name_memory.h"

namespace app {

enum class file_choice_t : uint32_t { skip = 1, go_on = 2 }; // replace the file, merge the folders, delete it

// A transfer that is done on this computer, on a thread that waits for its disks.
class file_job_t : public std::enable_shared_from_this<file_job_t> {
public:
    // What it tells of itself, on its own thread: after each change of state, and of progress now and then.
    using on_change_t = callable_t<void(const peer::transfer_t&)>;

    file_job_t(uint32_t id, peer::transfer_t::kind_t kind, on_change_t on_change);
    virtual ~file_job_t() = default;

    uint32_t id() const { return transfer_.id; }
    // For the names that were chosen. Without it, the job is dropped before its start.
    [[nodiscard]] bool has_memory(const array_t<string_t>& names) { return memory_.take(names); }

    // On any thread; each returns at once.
    void start() { post(&file_job_t::begin); }
    void answer(uint32_t item, file_choice_t choice, bool for_all);
    void cancel() { end(ends_t::cancelled); }
    void stop() { end(ends_t::stopped); } // the other computer is gone, or its right

protected:
    using state_t = peer::transfer_t::state_t;
    enum class ends_t : uint8_t { no, stopped, cancelled };

    template <class Call>
    void post(Call call) {
        const bool is_posted = disk_.post([self = shared_from_this(), call]() mutable {
            if (!self->transfer_.is_over())
                std::invoke(call, *self);
        });
        if (!is_posted)
            fail_unstarted();
    }

    // On its thread, as all that follows.
    virtual void begin() = 0;
    virtual void go_on(uint32_t item, file_choice_t choice, bool for_all) = 0; // the answer to ask()
    virtual void clean_up(bool /*is_cancelled*/) {}                            // before it is over

    void set_state(state_t state);
    void report_progress();
    void ask(const peer::file_info_t& item, const std::optional<peer::file_info_t>& target);
    void count(const peer::file_info_t& item);
    void finish(io_result_t result = io_ok); // failed, where it isn't io_ok or some items have
    bool is_wanted() const { return ends_ == ends_t::no; }

    const log_source_t log_{"file job"};
    name_memory_t memory_;
    peer::transfer_t transfer_;

private:
    void end(ends_t how);
    void fail_unstarted();
    void report();

    const on_change_t on_change_;
    std::atomic<ends_t> ends_ = ends_t::no;
    scaled_clock_t clock_;
    disk_thread_t disk_;
};

} // namespace app
