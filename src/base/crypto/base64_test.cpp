#include "base/crypto/base64.h"

#include <gtest/gtest.h>

#include "base/crypto/secrets.h"

namespace base {
namespace {

TEST(base64, holds_the_published_vectors_both_ways) { // RFC 4648
    const std::pair<const char*, const char*> vectors[] = {
        {"", ""},
        {"f", "Zg=="},
        {"fo", "Zm8="},
        {"foo", "Zm9v"},
        {"foob", "Zm9vYg=="},
        {"fooba", "Zm9vYmE="},
        {"foobar", "Zm9vYmFy"},
        {"\xFB\xEF\xFF", "++//"},
    };
    for (const auto& [text, encoded] : vectors) {
        EXPECT_EQ(base64_encode(bytes_of(text)), encoded);
        EXPECT_EQ(text_of(base64_decode(encoded)), text) << encoded;
    }
}

TEST(base64, keeps_long_blocks_on_one_line) {
    for (const uint32_t size : {47, 48, 49, 95, 96, 100, 5000, 100000}) {
        const blob_t bytes = random_blob(size);
        const string_t text = base64_encode(bytes);
        EXPECT_EQ(text.length(), (size + 2) / 3 * 4);
        EXPECT_EQ(base64_decode(text), bytes) << size;
    }
}

TEST(base64, gives_nothing_for_a_text_that_is_none) {
    for (const char* text : {"Zm9",
                             "Zm9vY",
                             "Zm9vYg=",
                             "Zg==Zm9v",
                             "Z===",
                             "====",
                             "Zm9v====",
                             "Z=9v",
                             "Zm-v",
                             "Zm9v----",
                             "Zm9v\nZm9vYmF",
                             "Zm 9v"})
        EXPECT_FALSE(base64_decode(text).is_set()) << text;
    EXPECT_EQ(text_of(base64_decode(" Zm9v\n")), "foo"); // as a line of a file has it
}

} // namespace
} // namespace base
