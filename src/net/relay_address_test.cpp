#include "net/relay_address.h"

#include <gtest/gtest.h>

namespace vorlix {
namespace {

// What a text becomes when it is written again; null where reading fails.
TEST(relay_address, reads_texts_strictly_or_leaves_out_what_is_wrong) {
    const struct {
        const char *text, *strict, *lenient;
    } cases[] = {
        {"groupA#10.0.0.1:443$n,relay:80;10.0.0.2:1", "groupA#10.0.0.1:443$n,relay:80;10.0.0.2:1", "="},
        {" a b # relay : 8080 $ n ;", "a b#relay:8080$n", "="},
        {"relay", "relay:443:80:6568", "="},
        {"#a:1", "a:1", "="},
        {",,a:1,,b:1;;", "a:1,b:1", "="},
        {"10.0.0.1:1$x", nullptr, "10.0.0.1:1"},
        {"10.0.0.1:1$xn", nullptr, "10.0.0.1:1$n"},
        {"a:1,-bad-,b:1", nullptr, "a:1,b:1"},
        {"a:1;me@home;b:1", nullptr, "a:1;b:1"},
        {"123456789", nullptr, nullptr}, // an ID
        {"name#", nullptr, nullptr},
        {";;", nullptr, nullptr},
        {"", nullptr, nullptr},
    };
    for (const auto& c : cases) {
        for (const bool strict : {true, false}) {
            SCOPED_TRACE(c.text);
            const char* const expected = strict || (c.lenient && *c.lenient == '=') ? c.strict : c.lenient;
            relay_address_list_t list;
            EXPECT_EQ(relay_address_list_parse(c.text, list, strict), expected != nullptr);
            EXPECT_EQ(list.to_string(), expected ? expected : "");
        }
    }
}

TEST(relay_address, goes_into_records_and_back_as_a_host_name) {
    relay_address_list_t list, copy;
    ASSERT_TRUE(relay_address_list_parse("g#10.0.0.1:443:80$n,relay:80;a:1", list, true));
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    record_write(writer, list);
    EXPECT_EQ(text_of(fifo.unread().first(22)),
              char_view_t("\2\1g\2\0\0\0\1\x08"
                          "10.0.0.1\2\1\xBB\0\x50",
                          22));

    byte_reader_be_t reader(fifo);
    record_io_t(reader).record(copy);
    EXPECT_FALSE(reader.failed());
    EXPECT_EQ(reader.remaining(), 0u);
    EXPECT_EQ(copy.to_string(), list.to_string());
    EXPECT_EQ(copy.groups.first().addresses.first().endpoint.kind(), endpoint_kind_t::host);
}

} // namespace
} // namespace vorlix
