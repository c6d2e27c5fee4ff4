#pragma once

#include <atomic>
#include <memory>

#include "base/threads/disk_thread.h"
#include "recordings/recording_writer.h"

namespace app {

// A recording on its way to the disk, which may be slow, full or hang: whoever adds to it never waits. Its
// thread goes on when the object is gone, until all is written.
class recording_queue_t {
public:
    struct order_t {
        uint32_t user_id = 0; // with whose rights it is written
        string_t folder;      // root's own folder where there is none
        string_t name;
        recording_header_t header;
    };
    // `on_end` comes once, on another thread: it has failed, or all is written.
    recording_queue_t(order_t order, callable_t<void()> on_end);
    ~recording_queue_t();
    recording_queue_t(const recording_queue_t&) = delete;
    recording_queue_t& operator=(const recording_queue_t&) = delete;

    // Where the record's copy lies until the next call. Null, and nothing was added, where too much waits.
    uint8_t* add(const recorded_t& head, std::span<const uint8_t> record);
    void set_flags(uint64_t flags) { flags_ |= flags; }
    void pass_on(); // what was added. Else it goes to the disk in large parts, and at the end
    uint64_t waiting() const { return shared_->waiting + gathered_.size(); } // bytes

private:
    struct shared_t {
        recording_writer_t writer;
        callable_t<void()> on_end;
        std::atomic<uint64_t> waiting = 0;

        void end(uint64_t flags = 0); // only once
    };

    disk_thread_t disk_;
    const std::shared_ptr<shared_t> shared_;
    std::vector<uint8_t> gathered_;
    uint64_t flags_ = 0;
};

} // namespace app
