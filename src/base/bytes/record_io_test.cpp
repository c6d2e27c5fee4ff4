/*
 * Pins the bytes of fields, lists and whole records as hex text. Most cases go through
 * expect_form, which writes a value in both byte orders, compares the hex and reads it back into
 * an emptied record. The later tests call written and read directly, for what doesn't come back as
 * it was: lists that are cut, statuses that are lost, fields that older senders leave out and
 * revisions that are refused.
 */
#include "base/bytes/record_io.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "base/containers/array.h"
#include "base/errors/exception.h"

namespace base {
namespace {

template <class Writer = byte_writer_be_t, class T>
string_t written(const T& record) {
    byte_fifo_t fifo;
    Writer writer(fifo);
    record_write(writer, record);
    return blob_to_hex(blob_t(fifo.unread()));
}

template <class Reader = byte_reader_be_t, class T>
bool read(T& record, char_view_t hex) { // true when the record takes exactly these bytes
    const blob_t bytes = blob_from_hex(hex);
    Reader reader(bytes);
    record_io_t(reader).record(record);
    return !reader.failed() && reader.remaining() == 0;
}

template <class T>
using listing_t = void (*)(record_io_t& io, T& field);

// Gives a single value the fields() method that record_io_t calls. The listing is a plain function
// pointer, so a lambda given for it can't capture anything.
template <class T>
struct one_field_t {
    listing_t<T> list;
    T field = {};
    void fields(record_io_t& io) { list(io, field); }
};

// The type_identity_t keeps the listing out of deduction, so that T comes from the value alone and
// a generic lambda can then convert to the pointer. Where the value is a literal such as "ab", the
// caller has to name T. Without little, both byte orders must give the same bytes.
template <class T>
void expect_form(std::type_identity_t<listing_t<T>> list, const T& value, const char* big,
                 const char* little = nullptr) {
    SCOPED_TRACE(big);
    one_field_t<T> record{list, value};
    EXPECT_EQ(written(record), big);
    EXPECT_EQ(written<byte_writer_le_t>(record), little ? little : big);
    // Emptied before each read, or the old value would pass for one that was read.
    record.field = {};
    EXPECT_TRUE(read(record, big));
    EXPECT_TRUE(record.field == value);
    record.field = {};
    EXPECT_TRUE(read<byte_reader_le_t>(record, little ? little : big));
    EXPECT_TRUE(record.field == value);
}
// A member template can't be passed by its name, so this wraps the call in a generic lambda, whose
// field type is settled when it converts to listing_t<T>.
#define AS(form) [](record_io_t& io, auto& field) { io.form(field); }

enum class colour_t : uint32_t { red, green };

struct point_t {
    int16_t x = 0;
    int16_t y = 0;
    void fields(record_io_t& io) { io.u16(x, y); }
    friend bool operator==(const point_t&, const point_t&) = default;
};

TEST(record_io, writes_and_reads_every_kind_of_field) {
    expect_form(AS(u8), uint8_t{200}, "c8");
    expect_form(AS(u8), colour_t::green, "01");
    // Only the lowest byte goes out. As the member is signed, fe is read back as a signed byte and
    // widens to -2 rather than 254.
    expect_form(AS(u8), int32_t{-2}, "fe");
    expect_form(AS(u16), uint32_t{0x0102}, "0102", "0201");
    expect_form(AS(u32), int32_t{-2}, "fffffffe", "feffffff");
    expect_form(AS(u64), uint64_t{0x0102}, "0000000000000102", "0201000000000000");
    expect_form(AS(boolean), true, "01");
    // A member of 32 bits is not widened with its sign, so -1 takes five bytes instead of ten:
    // four groups of seven ones, then the last four bits as 0f.
    expect_form(AS(varint), int32_t{-1}, "ffffffff0f");
    // Bit 35 is the first of the sixth group, behind five empty groups that are each sent as 80.
    expect_form(AS(varint), uint64_t{1} << 35, "808080808001");
    // The byte order turns the count around but not the text.
    expect_form(AS(string), string_t("ab"), "000000026162", "020000006162");
    expect_form<string_t>([](auto& io, auto& f) { io.string_sized(f, 8); }, "ab", "026162");
    expect_form<string_t>([](auto& io, auto& f) { io.string_sized(f, 16); }, "ab", "00026162", "02006162");
    expect_form(AS(blob), blob_t(bytes_of("ab")), "000000026162", "020000006162");
    // A blob that isn't set is the flag alone, while one that is set but empty has the flag and a
    // count of 0. Reading must keep the two apart.
    expect_form(AS(optional_blob), blob_t(), "00");
    expect_form(AS(optional_blob), blob_alloc(0), "0100000000");
    expect_form(AS(bytes), std::array<uint8_t, 3>{1, 2, 3}, "010203");
    expect_form(AS(record), point_t{1, -1}, "0001ffff", "0100ffff");

    expect_form(AS(result), result_t(vorlix_closed), "0100000010", "0110000000");
    expect_form(AS(vorlix_status), result_t(vorlix_closed), "10");
}

TEST(record_io, writes_and_reads_lists) {
    expect_form(AS(list), array_t<uint16_t>{1, 2}, "0000000200010002", "0200000001000200");
    expect_form(
        AS(list), array_t<string_t>{"a", ""}, "00000002000000016100000000", "02000000010000006100000000");
    expect_form(AS(list), array_t<point_t>{{1, 2}}, "0000000100010002", "0100000001000200");
    expect_form(AS(list), array_t<std::array<uint8_t, 2>>{{1, 2}}, "000000010102", "010000000102");
    expect_form(AS(list), array_t<result_t>{result_closed}, "000000010000000003", "010000000003000000");
    expect_form<array_t<uint8_t>>([](auto& io, auto& f) { io.list_sized(f, 8); }, {7}, "0107");
    expect_form<array_t<uint8_t>>([](auto& io, auto& f) { io.list_sized(f, 16); }, {7}, "000107", "010007");
    // 300 is sent as ac 02: its low seven bits are 2c, with bit 7 set because another byte
    // follows, and the rest is 2.
    expect_form<array_t<uint32_t>>(
        [](auto& io, auto& f) { io.list(f, [&](uint32_t& key) { io.varint(key); }); },
        {1, 300},
        "0000000201ac02",
        "0200000001ac02");

    // Starts with three entries to show that reading replaces a list instead of adding to it.
    one_field_t<array_t<uint8_t>> record{AS(list), {1, 2, 3}};
    EXPECT_TRUE(read(record, "0000000109"));
    EXPECT_EQ(record.field, array_t<uint8_t>{9}); // nothing is left of the old ones
}

TEST(record_io, loses_a_status_of_another_category) {
    // The category isn't on the wire, so the code is sent as 0 and comes back as a vorlix result
    // with code 0.
    one_field_t<result_t> record{AS(vorlix_status), result_relay_offline};
    EXPECT_EQ(written(record), "00");
    EXPECT_TRUE(read(record, "00"));
    EXPECT_EQ(record.field, result_t(vorlix_unknown));
}

TEST(record_io, cuts_a_list_that_its_count_cannot_tell) {
    one_field_t<array_t<uint8_t>> record{[](auto& io, auto& f) { io.list_sized(f, 8); }, {}};
    record.field.resize(300);
    // One byte of count and 255 of the 300 entries, at two hex digits each.
    EXPECT_EQ(written(record).length(), 2u * (1 + 255));
    // No count has 12 bits, and the call raises before any entry is written.
    record.list = [](auto& io, auto& f) { io.list_sized(f, 12); };
    EXPECT_THROW(written(record), invalid_argument_exception_t);
}

// What a record of a format that grew over the years looks like.
struct settings_t {
    uint8_t kind = 0;
    uint32_t size = 0;
    string_t name;       // since revision 1
    bool is_last = true; // since revision 2; some senders end before it

    void fields(record_io_t& io) {
        // Writing sends this 2. Reading replaces it with the sender's revision, which the
        // conditions below then follow.
        uint8_t revision = 2;
        io.u8(revision);
        io.u8(kind);
        if (kind == 3)
            io.u32(size);
        if (revision >= 1)
            io.string(name);
        // When the bytes end here, is_last keeps its default of true. Writing always includes it.
        if (revision >= 2 && io.more())
            io.boolean(is_last);
    }
};

TEST(record_io, reads_what_older_senders_wrote) {
    // The second row is revision 0, kind 3 and then a size of 5, with no name. The last two differ
    // in the closing 00 alone, which turns is_last to false.
    const struct {
        const char* bytes;
        uint32_t size;
        const char* name;
        bool is_last;
    } cases[] = {
        {"0001", 0, "", true},
        {"000300000005", 5, "", true},
        {"0101000000026162", 0, "ab", true},
        {"0201000000026162", 0, "ab", true},
        {"020100000002616200", 0, "ab", false},
    };
    for (const auto& c : cases) {
        settings_t record;
        EXPECT_TRUE(read(record, c.bytes)) << c.bytes;
        EXPECT_EQ(record.size, c.size);
        EXPECT_EQ(record.name, c.name);
        EXPECT_EQ(record.is_last, c.is_last);
    }
    // Revision 2, kind 0 and therefore no size, an empty name as four bytes of count, then
    // is_last.
    EXPECT_EQ(written(settings_t()), "02000000000001");
}

TEST(record_io, refuses_another_revision_than_its_own) {
    const one_field_t<int> record{[](auto& io, auto&) { io.revision(2); }};
    EXPECT_EQ(written(record), "02");
    for (const char* bytes : {"03", ""}) {
        auto copy = record;
        try {
            read(copy, bytes);
            ADD_FAILURE() << bytes;
        } catch (const prot::invalid_revision_t& error) {
            EXPECT_EQ(error.expected_revision(), 2);
            // With no bytes to read, the exception carries our own revision as the received one.
            EXPECT_EQ(error.received_revision(), *bytes ? 3 : 2);
            EXPECT_EQ(error.message(), "Invalid packet revision");
        }
    }
}

} // namespace
} // namespace base
