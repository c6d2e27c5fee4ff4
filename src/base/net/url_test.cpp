#include "base/net/url.h"

#include <gtest/gtest.h>

#include "base/errors/exception.h"
#include "base/text/percent.h"

namespace base {
namespace {

template <class Exception, class Call>
string_t message_of(Call call) {
    try {
        call();
    } catch (const Exception& error) {
        return error.message();
    }
    return "nothing raised";
}

TEST(percent_encode, leaves_only_letters_and_digits) {
    EXPECT_EQ(percent_encode("aZ09"), "aZ09");
    EXPECT_EQ(percent_encode("a-b\t/é~"), "a%2db%09%2f%c3%a9%7e");
}

TEST(url_path, splits_and_joins) {
    EXPECT_EQ(url_path_t("/", "/a//b/").text(), "/a/b");
    EXPECT_EQ(url_path_t("/.", "a.b/c").text(), "/.a/.b/.c");
    EXPECT_EQ(url_path_t("/", "//").text(), "/");
    EXPECT_EQ(url_path_split("", "a b"), (string_array_t{"a b"}));
    EXPECT_EQ(message_of<exception_t>([] { url_path_split("/", "a/b?/c"); }),
              "Incorrect path for parsing. 'b?' is invalid part of path");

    url_path_t path("/", "x");
    path.append_if_valid("a#b");
    path.append_if_valid("a b");
    path.append_encoded("50%/#");
    path.append_text("/c d/e");
    path.append_encoded("");
    EXPECT_EQ(path.text(), "/x/a%20b/50%25%2f%23/c%20d/e");
}

TEST(kv_list, keeps_encoded_values_under_unique_keys) {
    kv_list_t list;
    EXPECT_EQ(list.to_query(), "");
    list.add("a", "x y").add("b", "");
    list.set("a", "1&2");
    list.set("c", "é");
    EXPECT_EQ(list.to_query(), "a=1%262&b=&c=%c3%a9");
    EXPECT_EQ(list.get("a"), "1%262");

    EXPECT_EQ(message_of<duplicate_key_exception_t>([&] { list.add("b", "2"); }), "Duplicate key 'b' error");
    EXPECT_EQ(message_of<invalid_state_exception_t>([&] { list.add("a/b", "-"); }),
              "Invalid key 'a/b' or value '%2d'");
    EXPECT_THROW(list.set("", "2"), invalid_state_exception_t);
    EXPECT_EQ(message_of<exception_t>([&] { list.get("d"); }), "Key 'd' is not found");
    EXPECT_THROW(list.add_all(keyvalue_list_parse("d=1&c=2")), duplicate_key_exception_t);
    EXPECT_EQ(list.to_query(), "a=1%262&b=&c=%c3%a9");
    list.add_all(keyvalue_list_parse("d=%20"));
    EXPECT_EQ(list.to_query(), "a=1%262&b=&c=%c3%a9&d=%20");
}

TEST(kv_list, reads_a_query_without_changing_what_it_asks_for) {
    const struct {
        const char *query, *written;
    } cases[] = {
        {"a=1&&b=2&", "a=1&b=2"},
        {"a=1&a=2", "a=1"},
        {"flag", "flag="},
        {"a=b=c", "a=b%3dc"},
        {"lang=pt-br", "lang=pt%2dbr"},
        {"q=a%20b+c%2Fd%zz%4", "q=a%20b+c%2Fd%25zz%254"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(keyvalue_list_parse(c.query).to_query(), c.written);
        EXPECT_EQ(keyvalue_list_parse(c.written).to_query(), c.written);
    }
    EXPECT_EQ(message_of<invalid_state_exception_t>([] { keyvalue_list_parse("a=1&=v"); }),
              "Incorrect query for parsing. Key '' or value 'v' is invalid");
}

TEST(url, is_read_in_parts) {
    const char* text = "https://me:pw@host:8080/a/b?q=1#top";
    const url_t url(text);
    const char* const parts[] = {"https", "me", "pw", "host", "8080", "/a/b", "q=1", "top"};
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ(url.get_part(static_cast<url_part_t>(i)), parts[i]);
    EXPECT_EQ(url.to_text(), text);
    EXPECT_EQ(url.to_text("\\"), "https:\\\\me:pw@host:8080\\a\\b?q=1#top");
    EXPECT_EQ(url_t("https:\\\\host\\a\\b", true).to_text(), "https://host/a/b");
    EXPECT_EQ(message_of<key_not_found_exception_t>([] { url_t("https://h").get_part(url_part_t::path); }),
              "Key '5' is not found");
}

TEST(url, is_written_as_it_was_meant) {
    const struct {
        const char *text, *written; // nothing written: no URL
    } cases[] = {
        {"https://host", "https://host"},
        {"https://h", "https://h"},
        {"https://host/", "https://host/"},
        {"https://host?q=1", "https://host/?q=1"},
        {"https://host#top", "https://host/#top"},
        {"https://host/a//b/", "https://host/a/b"},
        {"https://host:#1f90/a", "https://host:#1f90/a"},
        {"https://:pw@host/a", "https://host/a"},
        {"https://host/@me/a:b?t=1:2&m=a@b#c:d?e", "https://host/@me/a:b?t=1%3a2&m=a%40b#c:d?e"},
        {"file:///home/me/a b.txt", "file:///home/me/a b.txt"},
        {"mailto:me@host?subject=Hello%20you", "mailto:me@host?subject=Hello%20you"},
        {"", ""},
        {"www.host/a", ""},
        {"host:80/a", ""},
        {"http://host/a", ""},
        {"https:host/a", ""},
        {"https:/host", ""},
        {"https://host:65536/", ""},
        {"https://host:80a/", ""},
        {"https://host/a*b", ""},
        {"https://host/?=1", ""},
    };
    for (const auto& c : cases) {
        const url_t url(c.text);
        EXPECT_EQ(url.to_text(), c.written) << c.text;
        EXPECT_EQ(url.is_empty(), c.written[0] == '\0') << c.text;
        EXPECT_EQ(url_t(c.written).to_text(), c.written) << c.text;
    }
}

TEST(url, is_put_together) {
    url_t url;
    EXPECT_EQ(url.to_text(), "");
    url.add_part(url_part_t::path, "C:\\a b", true);
    EXPECT_THROW(url.to_text(), key_not_found_exception_t);
    url.add_part(url_part_t::scheme, "file");
    EXPECT_EQ(url.to_text(), "file:///C:/a b");

    EXPECT_EQ(message_of<duplicate_key_exception_t>([&] { url.add_part(url_part_t::scheme, "https"); }),
              "Duplicate key '0' error");
    EXPECT_EQ(message_of<invalid_state_exception_t>([&] { url.set_part(url_part_t::port, "x"); }),
              "Incorrect value 'x' for the key '4'");
    EXPECT_EQ(message_of<duplicate_key_exception_t>([&] { url.set_path(url_path_t("/", "b")); }),
              "Duplicate key 'Path' error");

    url_t help("https://kelvane.com/help");
    help.set_query(kv_list_t().add("utm_medium", "app").add("utm_source", "kllinux"));
    EXPECT_EQ(help.to_text(), "https://kelvane.com/help?utm_medium=app&utm_source=kllinux");
    EXPECT_EQ(help.get_query().get("utm_source"), "kllinux");
    EXPECT_EQ(message_of<duplicate_key_exception_t>([&] { help.set_query({}); }),
              "Duplicate key 'Query' error");
}

} // namespace
} // namespace base
