#include "base/bytes/compression.h"

#include "base/errors/exception.h"

namespace base {

namespace {

constexpr uint32_t output_step = 0x20000;

void check_created(const log_source_t& log, int result) {
    if (result == Z_MEM_ERROR)
        throw out_of_memory_exception_t();
    if (result != Z_OK)
        log_write_l1(log, "Failed to create an zlib stream (%i).", result);
}

uInt zlib_size(size_t size) {
    if (size > UINT32_MAX)
        throw invalid_argument_exception_t("size");
    return static_cast<uInt>(size);
}

} // namespace

deflate_stream_t::deflate_stream_t(byte_fifo_t& output) : output_(output) {
    constexpr int window_bits = 15;
    constexpr int memory_level = 9;
    check_created(
        log_,
        deflateInit2(
            &stream_, Z_DEFAULT_COMPRESSION, Z_DEFLATED, window_bits, memory_level, Z_DEFAULT_STRATEGY));
}

// Gives zlib room in the FIFO, again and again until it leaves some of it.
template <class Step>
void deflate_stream_t::produce(Step step) {
    do {
        stream_.next_out = output_.reserve(output_step);
        stream_.avail_out = output_step;
        step();
        output_.commit(output_step - stream_.avail_out);
    } while (stream_.avail_out == 0);
}

void deflate_stream_t::write_flush(std::span<const uint8_t> bytes, int flush_kind) {
    stream_.next_in = const_cast<Bytef*>(bytes.data());
    stream_.avail_in = zlib_size(bytes.size());
    produce([&] {
        if (deflate(&stream_, flush_kind) == Z_STREAM_ERROR)
            log_write_l1(log_, "error in stream");
    });
    if (stream_.avail_in > 0)
        log_write_l1(log_, "unprocessed data left");
}

void deflate_stream_t::write(std::span<const uint8_t> bytes) {
    if (!bytes.empty())
        write_flush(bytes, Z_NO_FLUSH);
}

void deflate_stream_t::set_level(int level) {
    produce([&] { // zlib first compresses with the old level what it still holds
        const int result = deflateParams(&stream_, level, Z_DEFAULT_STRATEGY);
        if (result != Z_OK && stream_.avail_out > 0)
            log_write_l5(log_, "level %i isn't set (%i)", level, result);
    });
}

inflate_stream_t::inflate_stream_t(byte_fifo_t& input) : input_(input) {
    check_created(log_, inflateInit(&stream_));
}

uint32_t inflate_stream_t::read(std::span<uint8_t> out) {
    if (out.empty())
        return 0;
    const auto input = input_.unread();
    stream_.next_in = const_cast<Bytef*>(input.data());
    stream_.avail_in = static_cast<uInt>(input.size());
    stream_.next_out = out.data();
    stream_.avail_out = zlib_size(out.size());

    const int result = inflate(&stream_, Z_NO_FLUSH);
    if (result == Z_DATA_ERROR) {
        log_write_l4(log_, "malformed input: %s", stream_.msg);
        return 0;
    }
    if (result == Z_MEM_ERROR)
        throw out_of_memory_exception_t();
    if (result == Z_NEED_DICT)
        log_write_l5(log_, "the input needs a dictionary");
    input_.consume(static_cast<uint32_t>(input.size()) - stream_.avail_in);
    return static_cast<uint32_t>(out.size()) - stream_.avail_out;
}

} // namespace base
