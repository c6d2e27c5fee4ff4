#pragma once

#include <zlib.h>

#include <cstdint>
#include <span>

#include "base/bytes/fifo.h"
#include "base/errors/log.h"

namespace base {

// Compresses one write after the other into a single zlib stream, which it appends to a FIFO. The receiver
// can read everything up to the last flush.
class deflate_stream_t {
public:
    explicit deflate_stream_t(byte_fifo_t& output); // lives longer than the stream
    deflate_stream_t(const deflate_stream_t&) = delete;
    deflate_stream_t& operator=(const deflate_stream_t&) = delete;
    ~deflate_stream_t() { deflateEnd(&stream_); }

    void write(std::span<const uint8_t> bytes);
    // With one of zlib's kinds; Z_FINISH ends the stream.
    void write_flush(std::span<const uint8_t> bytes, int flush_kind);
    void flush() { write_flush({}, Z_SYNC_FLUSH); }

    void set_level(int level); // as zlib has them, at any time

private:
    template <class Step>
    void produce(Step step);

    log_source_t log_{"deflate"};
    byte_fifo_t& output_;
    z_stream stream_ = {};
};

// Decompresses a zlib stream, of which more may arrive in its FIFO later.
class inflate_stream_t {
public:
    explicit inflate_stream_t(byte_fifo_t& input); // lives longer than the stream
    inflate_stream_t(const inflate_stream_t&) = delete;
    inflate_stream_t& operator=(const inflate_stream_t&) = delete;
    ~inflate_stream_t() { inflateEnd(&stream_); }

    // Fills `out` as far as the input goes, takes what it used from the FIFO, and returns how many bytes it
    // filled. Malformed input gives 0 and stays where it is.
    [[nodiscard]] uint32_t read(std::span<uint8_t> out);

private:
    log_source_t log_{"inflate"};
    byte_fifo_t& input_;
    z_stream stream_ = {};
};

} // namespace base
