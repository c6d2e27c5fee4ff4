/*
 * Feeds the reader short hex inputs and checks three things after a read: the value, the position
 * and whether it failed. The outputs start with values that the input doesn't yield, so an
 * untouched output can be told from a written one. Most tests use the big-endian reader, since
 * byte order matters only to fixed-width numbers, the counts in front of text and blocks among
 * them.
 */
#include "base/bytes/reader.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"

namespace base {
namespace {

TEST(byte_reader, reads_numbers_in_its_order) {
    // The 1 + 2 + 4 + 8 bytes are used up exactly, and the wider numbers start at odd offsets, so
    // this also covers unaligned reads.
    const blob_t bytes = blob_from_hex("0102030405060708090a0b0c0d0e0f");
    byte_reader_be_t big(bytes);
    byte_reader_le_t little(bytes);
    // Both readers run through the same base class methods; the order is a field set by their
    // constructors.
    for (byte_reader_t* const reader :
         {static_cast<byte_reader_t*>(&big), static_cast<byte_reader_t*>(&little)}) {
        const bool is_big = reader == &big;
        uint8_t u8 = 0;
        uint16_t u16 = 0;
        uint32_t u32 = 0;
        int64_t i64 = 0;
        reader->read_u8(u8);
        reader->read_u16(u16);
        reader->read_u32(u32);
        reader->read_number(i64);
        EXPECT_EQ(u8, 1);
        EXPECT_EQ(u16, is_big ? 0x0203 : 0x0302);
        EXPECT_EQ(u32, is_big ? 0x04050607u : 0x07060504u);
        EXPECT_EQ(i64, is_big ? 0x08090a0b0c0d0e0f : 0x0f0e0d0c0b0a0908);
        EXPECT_EQ(reader->remaining(), 0u);
        EXPECT_FALSE(reader->failed());
    }
}

// Whether a read that has too few bytes leaves its output as it was.
template <auto read, class T>
bool keeps(byte_reader_t& reader, T before) {
    // The method is a template argument, so each use is a plain function without captures that
    // fits the table's pointer below. For read_bool the answer is negated, because a failed read
    // turns true into false.
    T out = before;
    (reader.*read)(out);
    return out == before;
}

TEST(byte_reader, fails_for_good_when_bytes_are_missing) {
    // Position 0 means that the number or the count itself was cut short. Position 4 means that
    // the count was read, but fewer bytes follow than it promises: 5 against 3, for instance. With
    // ffffffff, position plus count would wrap in 32 bits, so the count has to be compared with
    // what remains.
    const struct {
        const char* bytes;
        uint32_t position; // where it stays: behind the count, if that could be read
        bool (*read)(byte_reader_t&);
    } cases[] = {
        {"", 0, [](auto& r) { return keeps<&byte_reader_t::read_u8>(r, uint8_t{9}); }},
        {"", 0, [](auto& r) { return !keeps<&byte_reader_t::read_bool>(r, true); }},
        {"01", 0, [](auto& r) { return keeps<&byte_reader_t::read_u16>(r, uint16_t{9}); }},
        {"010203", 0, [](auto& r) { return keeps<&byte_reader_t::read_u32>(r, 9u); }},
        {"01020304050607",
         0,
         [](auto& r) { return keeps<&byte_reader_t::read_number<int64_t>>(r, int64_t{9}); }},
        {"8080", 0, [](auto& r) { return keeps<&byte_reader_t::read_varint32>(r, 9u); }},
        {"8080", 0, [](auto& r) { return keeps<&byte_reader_t::read_varint64>(r, uint64_t{9}); }},
        {"000000", 0, [](auto& r) { return keeps<&byte_reader_t::read_string>(r, string_t("kept")); }},
        {"00000005616263",
         4,
         [](auto& r) { return keeps<&byte_reader_t::read_string>(r, string_t("kept")); }},
        {"ffffffff616263",
         4,
         [](auto& r) { return keeps<&byte_reader_t::read_string>(r, string_t("kept")); }},
        {"ffffffff616263", 4, [](auto& r) { return keeps<&byte_reader_t::read_blob>(r, blob_alloc(0)); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        // The reader only borrows the bytes, so this block has to outlive it.
        const blob_t bytes = blob_from_hex(c.bytes);
        byte_reader_be_t reader(bytes);
        EXPECT_TRUE(c.read(reader));
        EXPECT_TRUE(reader.failed());
        EXPECT_EQ(reader.position(), c.position);
        // In the rows that stop at 4, three bytes remain that a fresh reader could read, so this
        // shows that the failure sticks.
        EXPECT_TRUE(keeps<&byte_reader_t::read_u8>(reader, uint8_t{9})); // though bytes may be left
    }
}

TEST(byte_reader, reads_varints) {
    // In the fourth row nine empty groups come before a 1, which lands at bit 63 and is lost in
    // the 32-bit read. Five groups such as ffffffff7f carry 35 bits, of which that read keeps 32.
    const struct {
        const char* bytes;
        uint32_t u32;
        uint64_t u64;
    } cases[] = {
        {"00", 0, 0},
        {"ac02", 300, 300},
        {"ffffffff0f", UINT32_MAX, UINT32_MAX},
        {"80808080808080808001", 0, uint64_t{1} << 63},
        // Longer than any writer makes them: what is beyond the number's width doesn't count.
        {"ffffffff7f", UINT32_MAX, 0x7ffffffff},
        {"ffffffffffffffffff7f", UINT32_MAX, UINT64_MAX},
        {"8180808080808080808080808080807f", 1, 1},
    };
    for (const auto& c : cases) {
        const blob_t bytes = blob_from_hex(c.bytes);
        // Not 0, so that the rows which yield 0 show a real write.
        uint32_t u32 = 9;
        uint64_t u64 = 9;
        byte_reader_be_t first(bytes), second(bytes);
        first.read_varint32(u32);
        second.read_varint64(u64);
        EXPECT_EQ(u32, c.u32) << c.bytes;
        EXPECT_EQ(u64, c.u64) << c.bytes;
        // Surplus groups must be consumed as well, or the next field would start inside this
        // number.
        EXPECT_EQ(first.remaining() + second.remaining(), 0u);
    }
}

TEST(byte_reader, reads_counted_bytes) {
    // The second row counts 4 bytes, of which two are NULs: one goes and one stays. Its expected
    // text needs an explicit length, since a view made from the literal alone would end at the
    // first NUL.
    const std::pair<const char*, char_view_t> texts[] = {
        {"00000003616263", "abc"},
        {"00000004616200"
         "00",
         char_view_t("ab\0", 3)},     // one NUL at the end isn't part of it
        {"00000005efbbbf6162", "ab"}, // nor is a byte-order mark
        {"00000000", ""},
    };
    for (const auto& [hex, text] : texts) {
        const blob_t bytes = blob_from_hex(hex);
        string_t out = "old";
        byte_reader_be_t reader(bytes);
        reader.read_string(out);
        EXPECT_EQ(out, text);
        EXPECT_EQ(reader.remaining(), 0u);
    }

    // A count of 2 with "de", then a count of 0, then one byte that neither read may touch.
    const blob_t bytes = blob_from_hex("0000000264650000000000");
    byte_reader_be_t reader(bytes);
    blob_t block, empty;
    reader.read_blob(block);
    reader.read_blob(empty);
    EXPECT_EQ(text_of(block), "de");
    EXPECT_EQ(empty, blob_alloc(0));
    EXPECT_EQ(reader.remaining(), 1u);
}

TEST(byte_reader, moves_within_its_bytes) {
    byte_fifo_t fifo;
    fifo.append(bytes_of("xabcdef"));
    // Positions count from the first unread byte, so 0 is 'a' and 4 is 'e'.
    fifo.consume(1);
    byte_reader_be_t reader(fifo);
    EXPECT_EQ(reader.peek_u8(), 'a');
    EXPECT_TRUE(reader.set_position(4));
    EXPECT_EQ(reader.peek_u8(), 'e');
    // Six is the end: nothing is left to read, but going there is no failure.
    EXPECT_TRUE(reader.set_position(6));
    EXPECT_EQ(reader.remaining(), 0u);
    EXPECT_EQ(fifo.size(), 6u); // reading consumes nothing
    EXPECT_FALSE(reader.failed());

    // One beyond the end fails and leaves the position at 6.
    EXPECT_FALSE(reader.set_position(7));
    EXPECT_EQ(reader.position(), 6u);
    EXPECT_TRUE(reader.failed());
    // With parentheses in place of the braces, this would declare a function.
    byte_reader_be_t at_end{std::span<const uint8_t>()};
    EXPECT_EQ(at_end.peek_u8(), -1);
    EXPECT_TRUE(at_end.failed());
}

} // namespace
} // namespace base
