/*
 * Runs copies and deletions while two threads create, rename, replace and remove things in the
 * same two folders. Files carry a checksum, so one that was copied only in part gives itself away.
 * Links lead from the folders to a "victim" outside, whose tree must stay as it was after each
 * turn. At the end the threads are joined, and a last copy without disturbance has to match its
 * source.
 */
#include <fcntl.h>
#include <unistd.h>

#include <thread>

#include "base/bytes/xxh32.h"
#include "channels/files/test_files.h"

namespace app {

namespace {

namespace fs = std::filesystem;
using random_t = std::minstd_rand;

// Files that tell whether they are whole.
std::string sealed(size_t size, uint32_t seed) {
    // The content is followed by the eight hex digits of its hash, so a file is 8 bytes longer
    // than `size`.
    std::string text(size, 0);
    random_t random(seed);
    for (char& byte : text)
        byte = static_cast<char>(random());
    char seal[9];
    std::snprintf(seal, sizeof(seal), "%08x", xxh32(bytes_of(text), 0));
    return text + seal;
}
bool is_whole(const std::string& text) {
    char seal[9];
    // Anything under 8 bytes can't hold a seal, so an empty file isn't whole. The comma fills
    // `seal` before it is compared.
    return text.size() >= 8 &&
           (std::snprintf(seal, sizeof(seal), "%08x", xxh32(bytes_of(text).first(text.size() - 8), 0)),
            text.ends_with(seal));
}

class lives_of_files : public files_test_t {
protected:
    // What other programs do in such a folder, of two levels.
    void meddle(const fs::path& folder, random_t& random) const {
        // Four names on two levels make just 20 paths, so the threads and the transfers often meet
        // at the same one.
        const auto name = [&] { return std::string(1, static_cast<char>('a' + random() % 4)); };
        const auto place = [&] {
            const fs::path first = folder / name();
            // It never goes below a link it sees: through one to "victim", the test itself would
            // change what it guards.
            return random() % 2 || fs::is_symlink(first) ? first : first / name();
        };
        std::error_code ignored;
        const fs::path path = place();
        switch (random() % 8) {
        case 0:
            fs::create_directory(path, ignored);
            break;
        case 1:
            fs::rename(path, place(), ignored);
            break;
        case 2:
            fs::remove(path, ignored);
            break;
        case 3:
            fs::create_symlink(outside() / "victim", path, ignored);
            break;
        case 4:
            fs::create_symlink(outside() / "victim/a", path, ignored);
            break;
        default: { // replaces it whole
            // Written outside and then renamed into place, so nobody sees it half written, and a
            // broken file found later isn't the test's own doing. Where the rename fails, as onto
            // a folder, the fresh file is removed.
            const fs::path fresh = outside() / ("new" + std::to_string(random()));
            write(
                fresh,
                sealed(random() % 4 ? random() % 1000 : random() % 300'000, static_cast<uint32_t>(random())));
            fs::rename(fresh, path, ignored);
            fs::remove(fresh, ignored);
        }
        }
    }

    void expect_whole(const fs::path& folder) {
        for (const auto& entry : fs::recursive_directory_iterator(folder)) {
            // A ".part" file may be left by a cut and needn't be whole. A link to "victim/a"
            // counts as a regular file here, and passes as that one is sealed.
            if (entry.is_regular_file() && !entry.path().string().ends_with(".part")) {
                EXPECT_TRUE(is_whole(read(entry))) << entry.path();
            }
        }
    }
};

// They copy and delete while others work in the same folders, and the line is cut now and then.
TEST_F(lives_of_files, harm_nothing_and_leave_nothing_half) {
    const uint32_t seed = std::random_device()();
    // With the seed, the same choices can be drawn again, though not the same timing of the
    // threads.
    SCOPED_TRACE(seed);
    random_t random(seed);
    for (const char* const name : {"a", "b", "c/a", "c/b"})
        write(outside() / "victim" / name, sealed(1000, 7));
    const std::string victim = tree(outside() / "victim");
    for (int i = 0; i < 100; ++i)
        meddle(there(), random);

    std::atomic<bool> ends = false;
    std::vector<std::thread> others;
    for (const fs::path& folder : {here(), there()}) {
        // Each thread has its own generator and its own copy of the folder, since the loop's
        // variable is gone by the time it runs.
        others.emplace_back([&, folder, its = random_t(random())]() mutable {
            while (!ends) {
                meddle(folder, its);
                std::this_thread::sleep_for(std::chrono::microseconds(its() % 500));
            }
        });
    }
    const names_t all = {"a", "b", "c", "d"};
    for (int turn = 0; turn < 60; ++turn) {
        const bool is_cut = random() % 5 == 0;
        const uint32_t what = random() % 4;
        begin_transfer(
            [&, what](files_t& files) {
                if (what == 0)
                    files.remove(files.there(), {"a", "b"});
                else if (what == 1)
                    files.remove(files.here(), {"c", "d"});
                else if (what == 2)
                    files.copy(files.here(), all);
                else
                    files.copy(files.there(), all);
            },
            random() % 4 ? file_choice_t::go_on : file_choice_t::skip);
        if (is_cut) {
            // Up to 19 ms, so the cut may hit any stage of the transfer, or come after its end.
            sleep_ms(random() % 20);
            cut();
            connect();
            ASSERT_EQ(open(viewer->files->there(), there()), io_ok);
        } else {
            wait_for_end();
        }
        ASSERT_TRUE(tree(outside() / "victim") == victim);
    }
    ends = true;
    for (std::thread& other : others)
        other.join();
    EXPECT_TRUE(eventually([] { return threads_named("files") == 0; }));
    expect_whole(here());
    expect_whole(there());

    // In peace, a copy completes all.
    for (const char* const name : {"a", "b", "c", "d"})
        fs::remove_all(here() / name);
    download(all);
    EXPECT_TRUE(tree(outside() / "victim") == victim);
    // Links to folders are followed, because the copy should hold what they lead to and not the
    // links.
    for (const auto& entry :
         fs::recursive_directory_iterator(there(), fs::directory_options::follow_directory_symlink)) {
        if (entry.is_regular_file() && !entry.path().string().ends_with(".part")) {
            EXPECT_TRUE(read(here() / entry.path().lexically_relative(there())) == read(entry))
                << entry.path();
        }
    }
}

} // namespace

} // namespace app
