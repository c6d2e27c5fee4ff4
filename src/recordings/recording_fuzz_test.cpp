// Whatever stands in a file that is said to be a recording: the test tries random changes of a real one for a
// moment. The preset "fuzz" makes a fuzzer of this file.

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <random>

#include "base/files/file.h"
#include "base/files/test_support.h"
#include "recordings/recording_reader.h"
#include "recordings/test_film.h"

namespace app {
namespace {

size_t play(std::span<const uint8_t> bytes) {
    if (log_file_path().is_empty())
        log_set_file_path("/dev/null");
    const fd_handle_t file(memfd_create("film", MFD_CLOEXEC));
    EXPECT_EQ(write_fully(file.fd(), bytes), bytes.size());
    recording_reader_t reader;
    if (!reader.open(string_format("/proc/self/fd/%i", file.fd())).is_success())
        return 0;
    size_t records = 0, size = 0;
    while (const auto record = reader.next()) {
        ++records;
        size += record->bytes.size();
    }
    EXPECT_LE(size, bytes.size());
    reader.rewind();
    while (records > 0 && reader.next())
        --records;
    EXPECT_EQ(records, 0u) << "another film the second time";
    return size;
}

TEST(recording_reader, survives_any_file) {
    const scratch_dir_t folder;
    {
        film_writer_t film(folder.path());
        for (uint32_t i = 0; i < 20; ++i) {
            peer::command_result_t record;
            film.add(i * 100, record, i % 2);
        }
    }
    const std::string whole = read_file(folder / "film 0.kelvane");
    ASSERT_GT(play(bytes_of(whole)), 100u);
    std::mt19937 random(1);
    for (int life = 0; life < 3000; ++life) {
        std::string changed = whole.substr(0, 1 + random() % whole.size());
        for (uint32_t changes = random() % 4; changes > 0; --changes)
            changed[random() % changed.size()] = static_cast<char>(random());
        play(bytes_of(changed));
    }
}

} // namespace
} // namespace app

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    app::play({data, size});
    return 0;
}
