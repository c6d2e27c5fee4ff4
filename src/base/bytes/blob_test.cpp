#include "base/bytes/blob.h"

#include <gtest/gtest.h>

#include <cstring>
#include <optional>
#include <vector>

#include "base/bytes/allocation_hooks.h"
#include "base/bytes/protected_blob.h"

namespace base {
namespace {

blob_t blob_of(char_view_t text) {
    return blob_t(bytes_of(text));
}

TEST(blob, differs_from_none_when_it_is_empty) {
    const blob_t none, empty = blob_alloc(0);
    EXPECT_EQ(none.data(), nullptr);
    EXPECT_EQ(none.size(), 0u);
    EXPECT_FALSE(none.is_set());
    EXPECT_TRUE(empty.is_set());
    EXPECT_TRUE(none == blob_t());
    EXPECT_FALSE(none == empty);
    EXPECT_TRUE(empty == blob_t(std::span<const uint8_t>()));
    EXPECT_FALSE(none.slice(0, 5).is_set());
}

TEST(blob, is_sliced_without_a_copy_and_within_its_window) {
    const blob_t window = blob_of("..hello..").slice(2, 5);
    const struct {
        uint32_t start, count;
        const char* text;
    } cases[] = {
        {0, 5, "hello"}, {2, 100, "llo"}, {1, 2, "el"}, {5, 1, ""}, {7, 1, ""}, {1, UINT32_MAX, "ello"}};
    for (const auto& c : cases) {
        const blob_t slice = window.slice(c.start, c.count);
        EXPECT_EQ(text_of(slice), c.text);
        EXPECT_TRUE(slice.is_set());
        EXPECT_TRUE(slice.is_empty() || slice.data() == window.data() + c.start);
        EXPECT_EQ(slice, blob_t(slice.bytes()));
    }
    EXPECT_EQ(text_of(window.slice_from(3)), "lo");
}

TEST(blob, joins_its_parts_in_order) {
    const blob_t whole =
        blob_concat({blob_of("ab"), blob_t(), blob_of("-cd-").slice(1, 2), blob_alloc(0), blob_of("e")});
    EXPECT_EQ(text_of(whole), "abcde");
}

TEST(blob, is_walked_in_chunks) {
    const blob_t blob = blob_alloc(40);
    for (const bool whole_only : {false, true}) {
        std::vector<uint32_t> sizes;
        for (chunk_iterator_t it(blob, 16, whole_only); it.valid(); it.next())
            sizes.push_back(it.current().size());
        EXPECT_EQ(sizes, whole_only ? std::vector<uint32_t>({16, 16}) : std::vector<uint32_t>({16, 16, 8}));
    }
}

TEST(blob, is_wiped_beyond_its_window) {
    const blob_t block = blob_of("password");
    blob_t window = block.slice(4, 1);
    window.wipe();
    EXPECT_EQ(text_of(block), char_view_t("\0\0\0\0\0\0\0\0", 8));
    blob_t().wipe();
}

constexpr char_view_t secret = "one secret, and no other";
bool is_watching = false;
uint32_t secrets_freed = 0;

void look_for_secret(const volatile void* block) {
    if (is_watching) {
        const size_t size = __sanitizer_get_allocated_size(block);
        secrets_freed +=
            memmem(const_cast<const void*>(block), size, secret.data(), secret.size()) != nullptr;
    }
}

TEST(protected_blob, leaves_no_secret_in_freed_memory) {
#ifndef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "only the address sanitizer lets us look at memory as it is freed";
#endif
    static const int hooks =
        __sanitizer_install_malloc_and_free_hooks([](const volatile void*, size_t) {}, look_for_secret);
    ASSERT_NE(hooks, 0);
    std::optional<blob_t> unprotected = blob_of(secret);
    std::optional<protected_blob_t> first(bytes_of(secret));
    std::optional<protected_blob_t> second = first;
    secrets_freed = 0;
    is_watching = true;
    first.reset();
    EXPECT_EQ(text_of(second->bytes()), secret); // it lives as long as its last copy
    second.reset();
    EXPECT_EQ(secrets_freed, 0u);
    unprotected.reset();
    EXPECT_EQ(secrets_freed, 1u); // so it would have been seen
    is_watching = false;
}

} // namespace
} // namespace base
