#include "config/custom_build.h"

#include <gtest/gtest.h>

#include "base/bytes/writer.h"

namespace base {
namespace {

struct record_t {
    char_view_t name, data;
};

string_t container(uint32_t format, uint32_t count, std::initializer_list<record_t> records) {
    byte_fifo_t fifo;
    byte_writer_le_t writer(fifo);
    writer.write_u32(format);
    writer.write_u32(count);
    for (const record_t& record : records) {
        writer.write_string(record.name);
        writer.write_string(record.data);
    }
    return custom_build_scramble(text_of(fifo.unread()));
}

TEST(custom_build, gives_its_blobs_and_fields) {
    builtin_blobs_set(container(
        0,
        4,
        {{"custom_icon", "old"},
         {"custom_overrides", "no entry\nkl.features.install = t\r\n kl.custom_client_id = a\\\\b \n"},
         {"", ""},
         {"custom_icon", "new"}}));
    EXPECT_TRUE(builtin_blobs_present());
    EXPECT_EQ(find_builtin_blob("custom_icon"), "new");
    EXPECT_EQ(find_builtin_blob(""), "");
    EXPECT_EQ(find_builtin_blob("custom"), std::nullopt);
    EXPECT_EQ(custom_client_id(), "a\\b");

    builtin_blobs_set({}); // the standard build
    EXPECT_FALSE(builtin_blobs_present());
    EXPECT_EQ(find_builtin_blob("custom_icon"), std::nullopt);
    EXPECT_EQ(custom_client_id(), "");
}

TEST(custom_build, keeps_what_stands_in_front_of_damage) {
    const string_t whole = container(0, 3, {{"a", "1"}, {"b", "2"}, {"c", "3"}});
    for (uint32_t size = 0; size <= whole.length(); ++size) {
        SCOPED_TRACE(size);
        builtin_blobs_set(whole.view().substr(0, size));
        EXPECT_EQ(find_builtin_blob("a").has_value(), size >= 18);
        EXPECT_EQ(find_builtin_blob("b").has_value(), size >= 28);
        EXPECT_EQ(find_builtin_blob("c").has_value(), size >= 38);
    }
    builtin_blobs_set(container(1, 1, {{"a", "1"}}));
    EXPECT_EQ(find_builtin_blob("a"), std::nullopt);
    builtin_blobs_set({});
}

} // namespace
} // namespace base
