#pragma once

#include <atomic>
#include <memory>

#include "base/errors/log.h"
#include "base/threads/waitable.h"
#include "recordings/recording_format.h"

namespace app {

// Writes one recording, on a thread that may wait for the disk. The thread's rights decide where.
class recording_writer_t {
public:
    // "NAME 0.kelvane" in that folder, with the first free number. Nobody else may read it.
    [[nodiscard]] bool open(const string_t& folder, const string_t& name, recording_header_t header);
    // Whole records. Of those that don't fit on the disk nothing stays, and the file is finished. A network's
    // disk may take them, and tell a few seconds later that it was full: then the next call fails.
    [[nodiscard]] bool write(std::span<const uint8_t> records);
    void finish(uint64_t flags = 0);

private:
    struct sync_t {
        std::atomic<bool> is_running = false;
        std::atomic<int> error = 0; // by which the disk has lost what it had taken
    };
    void sync();

    const log_source_t log_{"recording"};
    fd_handle_t file_;
    recording_header_t header_;
    uint64_t last_sync_ms_ = 0;
    const std::shared_ptr<sync_t> sync_ = std::make_shared<sync_t>();
};

} // namespace app
