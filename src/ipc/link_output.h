/*
 * Queues what has to leave and hands it out in the order it came, one contiguous piece at a time.
 * Each part holds copied bytes and, behind them, at most one blob. A writer takes front(), sends
 * what it can of it and passes that count to consume(), until is_empty().
 */
#pragma once

#include <cstdint>
#include <deque>
#include <span>

#include "base/bytes/blob.h"
#include "base/bytes/fifo.h"
#include "base/names.h"

namespace app {

// Bytes that wait to leave. Large blobs are kept, not copied.
class link_output_t {
public:
    uint32_t size() const { return size_; }
    bool is_empty() const { return size_ == 0; }

    void append(std::span<const uint8_t> bytes) {
        if (bytes.empty())
            return;
        // A part's bytes leave before its blob, so bytes that come after a blob need a new part.
        if (parts_.empty() || parts_.back().blob.is_set())
            parts_.emplace_back();
        parts_.back().bytes.append(bytes);
        size_ += static_cast<uint32_t>(bytes.size());
    }
    void append(const blob_t& blob) {
        if (blob.is_empty())
            return;
        if (parts_.empty() || parts_.back().blob.is_set())
            parts_.emplace_back();
        parts_.back().blob = blob;
        size_ += blob.size();
    }

    std::span<const uint8_t> front() const { // as much as lies in one piece
        if (parts_.empty())
            return {};
        const part_t& part = parts_.front();
        return part.bytes.is_empty() ? part.blob.bytes() : part.bytes.unread();
    }
    // The count must not exceed front().size(): only the first part gets shorter, and there only
    // its bytes or its blob.
    void consume(uint32_t count) { // of them
        if (count == 0)
            return;
        size_ -= count;
        part_t& part = parts_.front();
        if (part.bytes.is_empty())
            part.blob = part.blob.slice_from(count);
        else
            part.bytes.consume(count);
        if (part.bytes.is_empty() && part.blob.is_empty())
            parts_.pop_front();
    }
    void clear() {
        parts_.clear();
        size_ = 0;
    }

private:
    struct part_t {
        byte_fifo_t bytes; // and behind them
        blob_t blob;
    };
    std::deque<part_t> parts_;
    uint32_t size_ = 0;
};

} // namespace app
