#include "channels/clipboard_payload.h"

#include <gtest/gtest.h>

#include <string>

#include "base/bytes/compression.h"
#include "ipc/test_client.h"

namespace app {
namespace {

using peer::clipboard_payload_t;

const callable_t<bool()> wanted = [] { return true; };

copied_t text(const std::string& utf8) {
    return {copied_t::text, blob_t(bytes_of(utf8))};
}
ref_ptr<clipboard_payload_t> payload(uint8_t flags, const std::string& content, uint32_t size) {
    byte_fifo_t packed;
    deflate_stream_t(packed).write_flush(bytes_of(content), Z_FINISH);
    auto made = make_ref<clipboard_payload_t>();
    made->flags = flags;
    made->size = size;
    made->data = blob_t(packed.unread());
    return made;
}
std::string unpacked(const ref_ptr<clipboard_payload_t>& packed) {
    const auto copied = unpack(*packed, wanted);
    return copied ? std::string(text_of(copied->bytes)) : "none";
}

TEST(clipboard_payload, brings_texts_and_pictures_as_they_were) {
    std::string large;
    while (large.size() < 3'000'000)
        large += "line " + std::to_string(large.size()) + " ä€😀\n";
    for (const std::string& content : {std::string("a"), std::string("Grüße 😀"), large}) {
        const auto packed = pack(text(content), wanted);
        ASSERT_TRUE(packed);
        EXPECT_EQ(packed->flags, clipboard_payload_t::utf16);
        const auto copied = unpack(*packed, wanted);
        ASSERT_TRUE(copied);
        EXPECT_EQ(copied->kind, copied_t::text);
        EXPECT_TRUE(text_of(copied->bytes) == content);
        EXPECT_EQ(copied->id, text(content).id);
    }
    EXPECT_EQ(pack(text("a"), wanted)->size, 4u); // one unit and the NUL

    const copied_t table = text(std::string(clipboard_payload_t::max_size / 2, '1'));
    const auto packed = pack(table, wanted);
    ASSERT_TRUE(packed);
    const auto same = unpack(*packed, wanted);
    ASSERT_TRUE(same);
    EXPECT_EQ(same->id, table.id);

    const copied_t picture(copied_t::picture, blob_t(bytes_of("\x89PNG\r\n\x1A\n" + large)));
    const auto copied = unpack(*pack(picture, wanted), wanted);
    ASSERT_TRUE(copied);
    EXPECT_EQ(copied->kind, copied_t::picture);
    EXPECT_TRUE(copied->bytes == picture.bytes);
}

TEST(clipboard_payload, is_refused_where_something_is_wrong) {
    using namespace std::string_literals;
    log_nowhere();
    const struct {
        const char* what;
        ref_ptr<clipboard_payload_t> packed;
        std::string text;
    } cases[] = {
        {"UTF-8", payload(clipboard_payload_t::utf8, "plain", 5), "plain"},
        {"half a pair", payload(clipboard_payload_t::utf16, "\x3D\xD8x\0\0\0"s, 6), "\uFFFDx"},
        {"an odd size", payload(clipboard_payload_t::utf16, "x\0y"s, 3), "x"},
        {"more than announced", payload(clipboard_payload_t::utf8, "plain", 3), "pla"},
        {"less than announced", payload(clipboard_payload_t::utf8, "plain", 6), "none"},
        {"too much", payload(clipboard_payload_t::utf8, "plain", clipboard_payload_t::max_size + 1), "none"},
        {"no picture", payload(clipboard_payload_t::png, "GIF89a, or so", 13), "none"},
        {"another kind", payload(64, "plain", 5), "none"},
        {"nothing", make_ref<clipboard_payload_t>(), "none"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(unpacked(c.packed), c.text) << c.what;

    const auto garbage = payload(clipboard_payload_t::utf8, "plain", 5);
    garbage->data = blob_t(bytes_of("no zlib stream"));
    EXPECT_EQ(unpacked(garbage), "none");

    EXPECT_FALSE(pack({copied_t::picture, blob_alloc(clipboard_payload_t::max_size + 1)}, wanted));
}

// Whatever can be sent fits through a link between processes.
TEST(clipboard_payload, hardly_grows_where_nothing_can_be_compressed) {
    std::string noise(4'000'000, ' ');
    uint32_t state = 1;
    for (char& c : noise)
        c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
    const auto packed = pack({copied_t::picture, blob_t(bytes_of(noise))}, wanted);
    ASSERT_TRUE(packed);
    EXPECT_LT(packed->data.size(), noise.size() * 1.001);
}

TEST(clipboard_payload, is_given_up_when_nobody_wants_it_any_more) {
    const copied_t large = text(std::string(2'000'000, 'x'));
    const auto packed = pack(large, wanted);
    ASSERT_TRUE(packed);
    int questions = 0;
    const callable_t<bool()> is_wanted = [&] { return ++questions < 3; };
    EXPECT_FALSE(pack(large, is_wanted));
    questions = 0;
    EXPECT_FALSE(unpack(*packed, is_wanted));
    EXPECT_EQ(questions, 3);
}

TEST(clipboard_payload, may_come_without_a_turn) { // from other programs
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    const auto sent = payload(clipboard_payload_t::utf8, "plain", 5);
    sent->turn = 7;
    sent->write_body(writer);
    const auto whole = make_ref<clipboard_payload_t>(), without = make_ref<clipboard_payload_t>();
    byte_reader_be_t first(bytes.unread()), second(bytes.unread().first(bytes.size() - 4));
    whole->read_body(first);
    without->read_body(second);
    EXPECT_FALSE(first.failed() || second.failed());
    EXPECT_EQ(whole->turn, 7u);
    EXPECT_EQ(without->turn, 0u);
    EXPECT_EQ(unpacked(without), "plain");
}

} // namespace
} // namespace app
