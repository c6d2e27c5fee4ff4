#include "protocol/registry.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"

namespace base {
namespace {

struct first_t : packet_class_t<first_t, 1, 2> {
    uint16_t number = 0;
    void fields(record_io_t& io) override { io.u16(number); }
};
struct second_t : packet_class_t<second_t, 1> {
    void fields(record_io_t& /*io*/) override {}
};

TEST(prot_registry, reads_the_records_that_it_knows) {
    prot_registry_t registry;
    registry.set<first_t>();
    const struct {
        const char* bytes;
        bool is_known, is_read;
        uint32_t position;
    } cases[] = {
        {"01020003", true, true, 4},
        {"0102000399", true, true, 4},
        {"", false, false, 0},
        {"0502", false, false, 1},    // stays behind the type
        {"01030003", true, false, 2}, // of another revision
        {"010200", true, false, 2},
        {"01", true, false, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        const blob_t bytes = blob_from_hex(c.bytes);
        byte_reader_be_t reader(bytes);
        EXPECT_EQ(registry.can_read(reader), c.is_known);
        EXPECT_EQ(reader.position(), 0u);
        const auto record = packet_cast<first_t>(registry.read(reader));
        EXPECT_EQ(record != nullptr, c.is_read);
        EXPECT_TRUE(!record || record->number == 3);
        EXPECT_EQ(reader.position(), c.position);
    }
}

TEST(prot_registry, has_one_class_for_each_type) {
    prot_registry_t registry;
    EXPECT_TRUE(registry.add<first_t>());
    EXPECT_FALSE(registry.add<second_t>());
    const blob_t bytes = blob_from_hex("01020003");
    byte_reader_be_t reader(bytes);
    EXPECT_TRUE(packet_cast<first_t>(registry.read(reader)));

    registry.set<second_t>();
    reader.set_position(0);
    EXPECT_TRUE(packet_cast<second_t>(registry.read(reader)));

    registry.clear(257);
    EXPECT_TRUE(registry.has(1));
    registry.clear(1);
    EXPECT_FALSE(registry.has(1));
}

} // namespace
} // namespace base
