#include "base/bytes/xxh32.h"

#include <gtest/gtest.h>

#include <vector>

namespace base {
namespace {

std::span<const uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

TEST(xxh32, has_the_values_that_others_know) {
    EXPECT_EQ(xxh32({}, 0), 0x02CC5D05u);
    EXPECT_EQ(xxh32(bytes_of("a"), 0), 0x550D7456u);
    EXPECT_EQ(xxh32(bytes_of("abc"), 0), 0x32D153FFu);
    EXPECT_EQ(xxh32(bytes_of("Nobody inspects the spammish repetition"), 0), 0xE2293B2Fu);
    EXPECT_NE(xxh32(bytes_of("abc"), 19), xxh32(bytes_of("abc"), 47));
}

TEST(xxh32, is_the_same_however_the_bytes_are_cut) {
    std::vector<uint8_t> bytes;
    for (int i = 0; i < 100; ++i) {
        for (size_t cut = 0; cut <= bytes.size(); ++cut) {
            xxh32_t hash(19);
            hash.update(std::span(bytes).first(cut));
            hash.value();
            xxh32_t copy = hash;
            copy.update(std::span(bytes).subspan(cut));
            EXPECT_EQ(copy.value(), xxh32(bytes, 19)) << cut << " of " << bytes.size();
        }
        bytes.push_back(static_cast<uint8_t>(i * 37));
    }
}

} // namespace
} // namespace base
