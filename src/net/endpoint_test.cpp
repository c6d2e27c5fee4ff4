#include "net/endpoint.h"

#include <gtest/gtest.h>

#include <string>

namespace vorlix {
namespace {

using kind_t = endpoint_kind_t;

const std::string long_label(63, 'a');
const std::string long_name = long_label + "." + long_label + "." + long_label + "." + std::string(61, 'b');

TEST(endpoint, reads_what_a_user_types) {
    const struct {
        std::string text;
        kind_t kind;
        std::string printed;
    } cases[] = {
        {"123456789", kind_t::id, "123456789"},
        {" 1\t2 3\n", kind_t::id, "123"},
        {"4294967295", kind_t::id, "4294967295"},
        {"１２３　４５６", kind_t::id, "123456"},           // by a Japanese keyboard
        {"\u202a123\u00a0456\u202c", kind_t::id, "123456"}, // copied from a message
        {"１０。０。０。１：８０", kind_t::ipv4, "10.0.0.1:80"},
        {"Anna@KL", kind_t::alias, "anna@kl"},
        {"10.0.0.1:80@x", kind_t::alias, "10.0.0.1:80@x"},
        {"10.0.0.1", kind_t::ipv4, "10.0.0.1"},
        {"10.0.0.1:80:443:80", kind_t::ipv4, "10.0.0.1:80:443"},
        {"10.0.0.1 : 65535", kind_t::ipv4, "10.0.0.1:65535"},
        {"1.2.3.4:1:2:3:4:5:6:7:8", kind_t::ipv4, "1.2.3.4:1:2:3:4:5:6:7:8"},
        {"#7f.0.0.1:#50", kind_t::ipv4, "127.0.0.1:80"},
        {"10.0.0.300", kind_t::host, "10.0.0.300"},
        {"a.b.c.d:0", kind_t::host, "a.b.c.d:0"},
        {"gateway:443", kind_t::host, "gateway:443"},
        {"5:443", kind_t::host, "5:443"},
        {long_name, kind_t::host, long_name},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const endpoint_t endpoint(c.text);
        EXPECT_EQ(endpoint.kind(), c.kind);
        EXPECT_EQ(endpoint.to_string().view(), c.printed);
    }
}

TEST(endpoint, refuses_everything_else_and_leaves_the_output_alone) {
    for (const std::string& text : {std::string(),
                                    std::string(" \t"),
                                    std::string("4294967296"),
                                    std::string("host:"),
                                    std::string("host:abc"),
                                    std::string(":80"),
                                    std::string("10.0.0.1:65536"),
                                    std::string("1.2.3.4:1:2:3:4:5:6:7:8:9"),
                                    std::string("-a.lan"),
                                    std::string("a-.lan"),
                                    std::string("a..b"),
                                    std::string("a_b"),
                                    std::string("::1"),
                                    long_label + "a",
                                    long_name + "b"}) {
        SCOPED_TRACE(text);
        endpoint_t endpoint(kind_t::id, 7);
        EXPECT_FALSE(endpoint_parse(text, endpoint));
        EXPECT_EQ(endpoint.id(), 7u);
        EXPECT_EQ(endpoint_t(text).to_string(), "invalid");
    }
}

TEST(endpoint, reads_a_host_name_with_one_port_where_only_that_is_asked_for) {
    endpoint_t endpoint;
    EXPECT_TRUE(endpoint_parse_host("10.0.0.1 : 80\r\n", endpoint, false));
    EXPECT_EQ(endpoint.kind(), kind_t::host);
    EXPECT_EQ(endpoint.to_string(), "10.0.0.1:80");
    EXPECT_FALSE(endpoint_parse_host("host:80:81", endpoint, false));
}

TEST(endpoint, compares_as_an_address_book_needs_it) {
    const struct {
        endpoint_t a, b;
        bool equal, covers, covered, same_host;
    } cases[] = {
        {{}, {}, false, false, false, false},
        {endpoint_t("5"), endpoint_t("5"), true, true, true, false},
        {endpoint_t("5"), endpoint_t("6"), false, false, false, false},
        {endpoint_t("a@x"), endpoint_t("b@x"), false, false, false, false},
        {endpoint_t("1.2.3.4:80"), endpoint_t("1.2.3.4:81"), true, true, true, true},
        {endpoint_t("h:1:2"), endpoint_t("h:1:2"), true, true, true, true},
        {endpoint_t("h:1:2"), endpoint_t("h:2:1"), false, true, true, true},
        {endpoint_t("h:1:2"), endpoint_t("h:2"), false, true, false, true},
        {endpoint_t("h"), endpoint_t("i"), false, false, false, false},
        {endpoint_t("1.2.3.4"), endpoint_t("1.2.3.4", 80), false, false, false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.a.to_string().view() << " and " << c.b.to_string().view());
        EXPECT_EQ(c.a == c.b, c.equal);
        EXPECT_EQ(c.a.covers(c.b), c.covers);
        EXPECT_EQ(c.b.covers(c.a), c.covered);
        EXPECT_EQ(c.a.is_same_host(c.b), c.same_host);
    }
}

TEST(endpoint, keeps_everything_in_a_record_and_refuses_too_many_ports) {
    for (const char* text : {"5", "a@x", "10.0.0.1:80:443", "gateway.lan:443"}) {
        byte_fifo_t fifo;
        byte_writer_be_t writer(fifo);
        endpoint_t(text).write(writer);

        endpoint_t read(ipv4_t(1, 2, 3, 4), 5);
        byte_reader_be_t reader(fifo);
        read.read(reader);
        EXPECT_FALSE(reader.failed());
        EXPECT_EQ(reader.remaining(), 0u);
        EXPECT_EQ(read.to_string(), text);
    }

    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    endpoint_t("10.0.0.1").write(writer);
    writer.set_size(writer.size() - 1);
    writer.write_u8(255);
    for (uint16_t port = 0; port < 255; ++port)
        writer.write_u16(port);
    byte_reader_be_t reader(fifo);
    endpoint_t read;
    read.read(reader);
    EXPECT_TRUE(reader.failed());
    EXPECT_LE(read.ports().size(), endpoint_t::max_ports);
}

} // namespace
} // namespace vorlix
