#include "base/bytes/writer.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "base/errors/exception.h"

namespace base {
namespace {

template <class Writer, class F>
string_t written(F write) {
    byte_fifo_t fifo;
    Writer writer(fifo);
    write(writer);
    return blob_to_hex(blob_t(fifo.unread()));
}

TEST(byte_writer, has_one_form_for_each_kind_and_order) {
    const struct {
        void (*write)(byte_writer_t&);
        const char *big, *little;
    } cases[] = {
        {[](auto& w) { w.write_bool(true); }, "01", "01"},
        {[](auto& w) { w.write_u32(0x01020304); }, "01020304", "04030201"},
        {[](auto& w) { w.write_u64(0x0102030405060708); }, "0102030405060708", "0807060504030201"},
        {[](auto& w) { w.write_varint32(0); }, "00", "00"},
        {[](auto& w) { w.write_varint32(127); }, "7f", "7f"},
        {[](auto& w) { w.write_varint32(128); }, "8001", "8001"},
        {[](auto& w) { w.write_varint32(300); }, "ac02", "ac02"},
        {[](auto& w) { w.write_varint64(uint64_t{1} << 63); },
         "80808080808080808001",
         "80808080808080808001"},
        {[](auto& w) { w.write_string("abc"); }, "00000003616263", "03000000616263"},
        {[](auto& w) { w.write_string(""); }, "00000000", "00000000"},
        {[](auto& w) { w.write_string_sized("abc", 8); }, "03616263", "03616263"},
        {[](auto& w) { w.write_string_sized("abc", 16); }, "0003616263", "0300616263"},
        {[](auto& w) { w.write_string_sized("abc", 32); }, "00000003616263", "03000000616263"},
        {[](auto& w) { w.write_bytes(bytes_of("abc")); }, "616263", "616263"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(written<byte_writer_be_t>(c.write), c.big);
        EXPECT_EQ(written<byte_writer_le_t>(c.write), c.little);
    }
}

TEST(byte_writer, tells_the_size_of_a_varint) {
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    for (const uint32_t value : {0u, 127u, 128u, 16383u, 16384u, 0x0FFFFFFFu, 0x10000000u, UINT32_MAX}) {
        const uint32_t start = writer.size();
        EXPECT_EQ(writer.write_varint32(value), varint32_size(value));
        EXPECT_EQ(writer.size() - start, varint32_size(value));
    }
}

TEST(byte_writer, patches_a_length_in_front_of_its_body) {
    EXPECT_EQ(written<byte_writer_be_t>([](auto& w) {
                  w.write_u8(7);
                  const uint32_t start = w.size();
                  w.write_u32(0);
                  w.write_string_sized("abcd", 8);
                  const uint32_t end = w.set_size(start);
                  w.write_u32(end - start - 4);
                  w.set_size(end);
              }),
              "07000000050461626364");
}

TEST(byte_writer, cuts_a_text_that_its_count_cannot_tell) {
    string_t text;
    while (text.length() < 70000)
        text += "\u00e4"; // of two bytes, so that the largest count would split one
    for (const uint32_t count_bits : {8u, 16u}) {
        const string_t hex =
            written<byte_writer_be_t>([&](auto& w) { w.write_string_sized(text, count_bits); });
        const uint32_t size = (1u << count_bits) - 2;
        EXPECT_EQ(hex.length(), 2 * (count_bits / 8 + size));
        EXPECT_TRUE(hex.starts_with(count_bits == 8 ? "fec3a4" : "fffec3a4"));
    }
    EXPECT_THROW(written<byte_writer_be_t>([](auto& w) { w.write_string_sized("", 12); }),
                 invalid_argument_exception_t);
}

TEST(byte_writer, leaves_nothing_behind_of_what_the_fifo_refuses) {
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    const uint8_t byte = 0;
    EXPECT_THROW(writer.write_blob({&byte, byte_fifo_t::max_capacity}), out_of_memory_exception_t);
    EXPECT_EQ(writer.size(), 0u);
}

} // namespace
} // namespace base
