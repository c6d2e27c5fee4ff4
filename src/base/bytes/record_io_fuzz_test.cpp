// Reads arbitrary bytes as every kind of field. The test tries random ones for a moment; for a real search,
// see cmake/layers.cmake.

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

#include "base/bytes/allocation_hooks.h"
#include "base/bytes/record_io.h"
#include "base/containers/array.h"
#include "base/errors/exception.h"

namespace base {
namespace {

struct entry_t {
    uint8_t number = 0;
    string_t text;
    void fields(record_io_t& io) { io.u8(number).string(text); }
};

// Has room for whatever any entry of kinds reads. A field in a record uses the members of its own
// kind, and the others keep their defaults.
struct field_t {
    uint8_t u8 = 0;
    int16_t i16 = 0;
    uint32_t u32 = 0;
    uint64_t u64 = 0;
    bool boolean = false;
    string_t string;
    blob_t blob;
    std::array<uint8_t, 6> bytes = {};
    result_t result;
    array_t<uint32_t> numbers;
    array_t<entry_t> entries;
};

// An input byte picks an entry by its remainder, so with these 20 entries a 22 means the third,
// u32. Adding or moving entries changes what a stored input stands for.
constexpr void (*kinds[])(record_io_t& io, field_t& field) = {
    [](auto& io, auto& f) { io.u8(f.u8); },
    [](auto& io, auto& f) { io.u16(f.i16); },
    [](auto& io, auto& f) { io.u32(f.u32); },
    [](auto& io, auto& f) { io.u64(f.u64); },
    [](auto& io, auto& f) { io.boolean(f.boolean); },
    [](auto& io, auto& f) { io.varint(f.u32); },
    [](auto& io, auto& f) { io.varint(f.u64); },
    [](auto& io, auto& f) { io.string(f.string); },
    [](auto& io, auto& f) { io.string_sized(f.string, 8); },
    [](auto& io, auto& f) { io.string_sized(f.string, 16); },
    [](auto& io, auto& f) { io.blob(f.blob); },
    [](auto& io, auto& f) { io.optional_blob(f.blob); },
    [](auto& io, auto& f) { io.bytes(f.bytes); },
    [](auto& io, auto& f) { io.result(f.result); },
    [](auto& io, auto& f) { io.vorlix_status(f.result); },
    [](auto& io, auto& f) { io.list(f.numbers); },
    [](auto& io, auto& f) { io.list(f.entries); },
    [](auto& io, auto& f) { io.list_sized(f.entries, 8); },
    [](auto& io, auto& f) { io.list_sized(f.entries, 16); },
    [](auto& io, auto& /*field*/) { io.revision(1); },
};

// A record whose layout is chosen at run time: one value for each wanted kind, in that order. It
// holds a span, so the bytes that name the kinds must outlive it.
struct record_t {
    std::span<const uint8_t> kinds_wanted;
    // Must stay behind kinds_wanted, as its initializer asks that member for the size and members
    // are initialized in the order of declaration.
    std::vector<field_t> values = std::vector<field_t>(kinds_wanted.size());

    void fields(record_io_t& io) {
        for (size_t i = 0; i < values.size(); ++i)
            kinds[kinds_wanted[i] % std::size(kinds)](io, values[i]);
    }
};

template <class Reader>
bool read(record_t& record, std::span<const uint8_t> bytes) {
    Reader reader(bytes);
    // Reset after the record and its values were made, so that what is measured comes from reading
    // alone.
    largest_allocation = 0;
    // A wrong revision byte is an ordinary refusal of the input, just as a failed reader is.
    try {
        record_io_t(reader).record(record);
    } catch (const prot::invalid_revision_t&) {
        return false;
    }
    return !reader.failed();
}

// The first bytes choose the kinds of the fields. Returns what is wrong.
template <class Reader, class Writer>
const char* try_input(std::span<const uint8_t> input) {
    // The first byte tells how many kinds there are and is itself the first of them: 10 gives 10 %
    // 8 + 1 = 3 kinds, from bytes 0 to 2, and the fields are read from byte 3 on. A short input
    // gives fewer, an empty one none.
    const size_t count = std::min<size_t>(input.empty() ? 0 : input[0] % 8 + 1, input.size());
    const auto bytes = input.subspan(count);
    record_t record{input.first(count)};
    const bool is_read = read<Reader>(record, bytes);
    // Comes before the look at is_read, because a false count could cost memory even when the read
    // fails in the end. Ten bytes may lead to 4096 + 2560 = 6656; the factor leaves room for
    // entries that are larger in memory than on the wire.
    if (largest_allocation > 4096 + 256 * bytes.size())
        return "the bytes are too few for what was allocated";
    // Refusing bytes is a good outcome, and there is nothing to write back.
    if (!is_read)
        return nullptr;

    byte_fifo_t fifo;
    Writer writer(fifo);
    record_write(writer, record);
    // Needs the same kinds as the first record, since the bytes don't tell what they are.
    record_t copy{input.first(count)};
    return read<Reader>(copy, fifo.unread()) ? nullptr : "what was read can't be written and read again";
}

const char* try_input(std::span<const uint8_t> input) {
    // The same input takes another path in the other order: a count of 00000001 in one is 01000000
    // in the other.
    if (const char* fault = try_input<byte_reader_be_t, byte_writer_be_t>(input))
        return fault;
    return try_input<byte_reader_le_t, byte_writer_le_t>(input);
}

TEST(record_io, survives_arbitrary_bytes) {
    watch_allocations();
    // The fixed seed makes a failing round come back in the next run.
    std::mt19937 random(1);
    std::vector<uint8_t> input;
    for (int round = 0; round < 10000; ++round) {
        input.resize(random() % 64);
        for (uint8_t& byte : input) // mostly small numbers, so that many counts fit
            byte = static_cast<uint8_t>(random() % 4 ? random() % 4 : random());
        ASSERT_STREQ(try_input(input), nullptr) << "round " << round;
    }
}

// The thread sanitizer tells when writing changes a record.
TEST(record_io, lets_several_threads_write_one_record) {
    std::vector<uint8_t> every_kind(std::size(kinds));
    // Numbers from 0 up to one below the table's size, so the remainder picks each kind exactly
    // once.
    std::iota(every_kind.begin(), every_kind.end(), uint8_t{0});
    const record_t record{every_kind};
    byte_fifo_t fifos[2];
    std::thread threads[2];
    for (int i = 0; i < 2; ++i)
        threads[i] = std::thread([&, i] {
            // Each thread has its own FIFO and writer, which leaves the record as the one thing
            // they share while writing.
            byte_writer_be_t writer(fifos[i]);
            record_write(writer, record);
        });
    for (std::thread& thread : threads)
        thread.join();
    // Even a default value takes at least one byte in each kind, and several take more.
    EXPECT_GT(fifos[0].size(), every_kind.size());
    EXPECT_TRUE(std::ranges::equal(fifos[0].unread(), fifos[1].unread()));
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    watch_allocations();
    // A returned text means a fault, and aborting is how the fuzzer learns that this input is
    // worth keeping.
    if (try_input({data, size}))
        std::abort();
    return 0;
}

} // namespace base
