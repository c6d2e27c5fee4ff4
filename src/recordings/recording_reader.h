#pragma once

#include <vector>

#include "base/bytes/blob.h"
#include "base/errors/result.h"
#include "base/threads/waitable.h"
#include "recordings/recording_format.h"

namespace app {

// Reads a recording from its first record to the last, as often as wanted. Whoever has written the file may
// be hostile, and a disk may hang: nobody waits for the thread that does this.
class recording_reader_t {
public:
    result_t open(const string_t& path); // playback_file_not_found, _damaged or _invalid
    const recording_header_t& header() const { return header_; } // with the true length

    struct record_t {
        recorded_t head;
        blob_t bytes; // a `peer` record with its type code
    };
    std::optional<record_t> next(); // none at the end, or where the file is damaged
    bool is_damaged() const { return is_damaged_; }
    void rewind();

private:
    std::span<const uint8_t> look(size_t count); // fewer only at the end of the file
    uint64_t left() const { return size_ - position_; }
    void skip(uint64_t count);
    bool read(std::span<uint8_t> to);
    std::optional<recorded_t> next_head();
    result_t read_header();

    fd_handle_t file_;
    uint64_t size_ = 0, start_ = 0;
    uint64_t position_ = 0; // of what comes next
    std::vector<uint8_t> buffer_;
    uint64_t buffer_at_ = 0; // in the file
    recording_header_t header_;
    bool is_damaged_ = false;
};

} // namespace app
