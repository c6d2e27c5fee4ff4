#pragma once

#include <poll.h>

#include <span>
#include <vector>

#include "base/errors/log.h"
#include "base/threads/waitable.h"

namespace base {

enum poll_events_t : uint32_t {
    poll_read = 1,
    poll_write = 2,
    poll_error =
        4, // an error or hang-up; reported unasked, and beside poll_read while there are bytes to read
};

// Waits for any of several objects. It belongs to one thread, which may change the objects between waits;
// they outlive their entries. The kernel remembers nothing between waits, so a descriptor may be closed and
// its number come back as another file's.
class poller_t {
public:
    struct ready_t {
        waitable_t* object;
        uint32_t events;
        uint64_t user_data;
    };
    enum class change_t { keep_only, add, replace };

    void add(waitable_t& object, uint32_t events, uint64_t user_data = 0);
    bool modify(const waitable_t& object, uint32_t events, change_t change);
    bool contains(const waitable_t& object) const;
    bool remove(const waitable_t& object);
    void set_paused(uint64_t user_data,
                    bool on); // whether it leaves out the objects that were added with this
    void clear() { entries_.clear(); }

    // 0 waits without limit. What is ready stays readable in ready() until the next wait, in the order in
    // which it was added; a readable event is consumed by being reported.
    wait_result_t wait(uint32_t timeout_ms);
    std::span<const ready_t> ready() const { return ready_; }

private:
    struct entry_t {
        waitable_t* object;
        uint32_t events;
        uint64_t user_data;
        bool is_paused = false;
    };
    std::vector<entry_t>::iterator find(const waitable_t& object);

    log_source_t log_{"poller"};
    std::vector<entry_t> entries_;
    std::vector<pollfd> polled_;
    std::vector<ready_t> ready_;
};

} // namespace base
