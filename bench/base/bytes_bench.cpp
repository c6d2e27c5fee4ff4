// A mixed record beside a plain copy of its bytes, and the compression streams beside bare zlib.

#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "base/bytes/compression.h"
#include "base/bytes/record_io.h"
#include "base/containers/array.h"

namespace {

using namespace base;

struct record_t {
    uint8_t kind = 3;
    uint16_t width = 1920, height = 1080;
    uint32_t id = 123456789;
    uint64_t time = 1;
    uint32_t flags = 300;
    string_t name = "workstation";
    blob_t data = blob_t(bytes_of("twenty bytes of data"));
    array_t<uint32_t> numbers = {1, 2, 3, 4, 5, 6, 7, 8};

    void fields(record_io_t& io) {
        io.u8(kind).u16(width, height).u32(id).u64(time).varint(flags).string(name).blob(data).list(numbers);
    }
};

void write_record(benchmark::State& state) {
    const record_t record;
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    for (auto _ : state) {
        record_write(writer, record);
        benchmark::DoNotOptimize(fifo.unread().data());
        fifo.consume(fifo.size());
    }
}
BENCHMARK(write_record)->Name("write a record/ours");

void read_record(benchmark::State& state) {
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    record_write(writer, record_t());
    record_t record;
    for (auto _ : state) {
        byte_reader_be_t reader(fifo);
        record_io_t(reader).record(record);
        benchmark::DoNotOptimize(record);
    }
}
BENCHMARK(read_record)->Name("read a record/ours");

void copy_record(benchmark::State& state) {
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    record_write(writer, record_t());
    std::vector<uint8_t> copy(fifo.size());
    for (auto _ : state) {
        std::memcpy(copy.data(), fifo.unread().data(), copy.size());
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(copy_record)->Name("write a record/plain");
BENCHMARK(copy_record)->Name("read a record/plain");

// A screen update's worth of bytes, written in pieces and flushed at the end.
constexpr size_t chunk = 4096;
const std::vector<uint8_t> picture = [] {
    std::mt19937 random(1);
    std::vector<uint8_t> bytes(256 * 1024);
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t>(i % 16 ? bytes[i - 1] + random() % 3 : random());
    return bytes;
}();

void deflate_ours(benchmark::State& state) {
    byte_fifo_t fifo;
    deflate_stream_t stream(fifo);
    for (auto _ : state) {
        for (size_t i = 0; i < picture.size(); i += chunk)
            stream.write(std::span(picture).subspan(i, chunk));
        stream.flush();
        benchmark::DoNotOptimize(fifo.unread().data());
        fifo.consume(fifo.size());
    }
}
BENCHMARK(deflate_ours)->Name("deflate/ours")->Unit(benchmark::kMillisecond);

void deflate_plain(benchmark::State& state) {
    z_stream stream = {};
    deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, 15, 9, Z_DEFAULT_STRATEGY);
    std::vector<uint8_t> out(2 * picture.size());
    for (auto _ : state) {
        stream.next_out = out.data();
        stream.avail_out = static_cast<uInt>(out.size());
        for (size_t i = 0; i < picture.size(); i += chunk) {
            stream.next_in = const_cast<Bytef*>(picture.data() + i);
            stream.avail_in = chunk;
            deflate(&stream, Z_NO_FLUSH);
        }
        deflate(&stream, Z_SYNC_FLUSH);
        benchmark::DoNotOptimize(out.data());
    }
    deflateEnd(&stream);
}
BENCHMARK(deflate_plain)->Name("deflate/plain")->Unit(benchmark::kMillisecond);

} // namespace
