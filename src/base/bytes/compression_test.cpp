#include "base/bytes/compression.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>

#include "base/bytes/blob.h"
#include "base/files/test_support.h"

namespace base {
namespace {

// Words in random order: they compress, but not to nothing.
std::string some_text(size_t size) {
    std::mt19937 random(1);
    std::string text;
    while (text.size() < size)
        text += std::to_string(random() % 5000) + (random() % 9 ? " " : "\n");
    return text.substr(0, size);
}

// The value of a Python expression over `input`; both are bytes.
std::string python(const std::string& expression, char_view_t input) {
    const scratch_dir_t folder;
    write_file(folder / "in", std::string(input));
    const std::string program =
        "import zlib; input = open('in', 'rb').read(); open('out', 'wb').write(" + expression + ")";
    EXPECT_EQ(std::system(("cd " + folder.path() + " && python3 -c \"" + string_t(program) + "\"").c_str()),
              0);
    return read_file(folder / "out");
}

TEST(compression, is_read_by_another_zlib) {
    const std::string text = some_text(600000);
    byte_fifo_t fifo;
    deflate_stream_t stream(fifo);
    stream.write(bytes_of(char_view_t(text).substr(0, 1000)));
    stream.flush();
    EXPECT_TRUE(text_of(fifo.unread()).ends_with(char_view_t("\0\0\xff\xff", 4)));
    EXPECT_EQ(python("zlib.decompressobj().decompress(input)", text_of(fifo.unread())), text.substr(0, 1000));

    stream.write(bytes_of(char_view_t(text).substr(1000, 300000)));
    stream.set_level(1); // with data in zlib that was written at another
    stream.write(bytes_of(char_view_t(text).substr(301000)));
    stream.flush();
    EXPECT_EQ(python("zlib.decompressobj().decompress(input)", text_of(fifo.unread())), text);

    fifo.consume(fifo.size());
    deflate_stream_t(fifo).write_flush(bytes_of(text), Z_FINISH);
    EXPECT_GT(fifo.size(), 0x20000u); // so zlib was given room several times
    EXPECT_EQ(python("zlib.decompress(input)", text_of(fifo.unread())), text);
}

TEST(compression, reads_another_zlib_as_its_bytes_arrive) {
    const std::string text = some_text(100000);
    const std::string packed =
        python("(lambda c: c.compress(input) + c.flush(zlib.Z_SYNC_FLUSH))(zlib.compressobj(9))", text);
    byte_fifo_t fifo;
    inflate_stream_t stream(fifo);
    std::string out(text.size() + 1, '?');
    uint32_t size = 0;
    for (size_t start = 0; start < packed.size(); start += 5000) {
        fifo.append(bytes_of(char_view_t(packed).substr(start, 5000)));
        size += stream.read({reinterpret_cast<uint8_t*>(out.data()) + size, out.size() - size});
    }
    EXPECT_EQ(out.substr(0, size), text);
    EXPECT_TRUE(fifo.is_empty());
}

TEST(compression, gives_nothing_for_malformed_input) {
    byte_fifo_t fifo;
    fifo.append(bytes_of("this is no zlib stream"));
    inflate_stream_t stream(fifo);
    uint8_t out[10];
    EXPECT_EQ(stream.read(out), 0u);
    EXPECT_EQ(fifo.size(), 22u);
}

} // namespace
} // namespace base
