#include "services/relay_files.h"

#include <gtest/gtest.h>

#include <random>
#include <utility>

#include "actor/test_run.h"
#include "base/crypto/digest.h"
#include "base/files/file_system.h"
#include "base/threads/worker_pool.h"
#include "relay/test_computer.h"
#include "relay/test_relay.h"

namespace app {
namespace {

using vorlix::comes_true;

class relay_files : public testing::Test {
protected:
    relay_files() {
        std::mt19937 random(1);
        for (char& byte : content_)
            byte = static_cast<char>(random());
        write_file(relay_folder_ / "files/program", content_);
        pool_.start();
    }
    void run(const callable_t<void(vorlix::vorlix_client&)>& test) {
        fiber::run_in_fiber([&] {
            const auto client = computer_.make_client();
            client->start();
            EXPECT_TRUE(
                comes_true([&] { return client->state() == vorlix::vorlix_client::state_t::connected; }));
            test(*client);
            client->stop();
        });
    }
    result_t fetch(vorlix::vorlix_client& client, const callable_t<void(uint32_t)>& progress = {}) {
        relay_file_t file;
        const result_t result = relay_file_find(client, "program", size, file);
        return result.is_success() ? relay_file_fetch(client, pool_.workers(), file, path_, progress)
                                   : result;
    }
    bool has_whole() const { return read_file(path_) == content_ && !path_exists(path_ + ".part"); }

    static constexpr uint32_t size = 4'000'004;
    const scratch_dir_t folder_, relay_folder_;
    const string_t path_ = folder_ / "next";
    vorlix::relay_process_t relay_{relay_folder_.path()};
    vorlix::test_computer_t computer_{folder_, relay_.settings()};
    worker_pool_t pool_{1};
    std::string content_ = std::string(size, ' ');
};

TEST_F(relay_files, arrive_whole_over_a_line_that_is_cut) {
    run([&](vorlix::vorlix_client& client) {
        uint32_t cuts = 0, last = 0;
        EXPECT_EQ(fetch(client,
                        [&](uint32_t percent) {
                            EXPECT_GE(percent, last); // it doesn't begin anew
                            EXPECT_LT(percent, 100u);
                            last = percent;
                            if (percent / 30 > cuts && ++cuts <= 3)
                                relay_.command("to all hangup");
                        }),
                  result_success);
        EXPECT_EQ(cuts, 3u);
        EXPECT_TRUE(has_whole());
        EXPECT_EQ(fetch(client, [](uint32_t) { ADD_FAILURE() << "it is there already"; }), result_success);
    });
}

// All others who fetch it would do the same, and it couldn't get up again.
TEST_F(relay_files, leave_a_relay_in_peace_that_is_away) {
    run([&](vorlix::vorlix_client& client) {
        bool has_begun = false;
        const auto begin = [&](uint32_t) {
            if (!std::exchange(has_begun, true))
                relay_.kill();
        };
        const auto fetching = fiber::fiber_spawn([&] { EXPECT_FALSE(fetch(client, begin).is_success()); });
        EXPECT_TRUE(comes_true([&] { return has_begun; }));
        fiber::fiber_sleep(8000);
        EXPECT_LE(client.status().waits, 4u);
        fetching->quit();
    });
}

TEST_F(relay_files, go_on_after_a_restart_unless_it_is_another_one) {
    run([&](vorlix::vorlix_client& client) {
        write_file(path_, "the one before");
        write_file(path_ + ".part", content_.substr(0, size / 2));
        uint32_t first = 100;
        EXPECT_EQ(fetch(client, [&](uint32_t percent) { first = std::min(first, percent); }), result_success);
        EXPECT_GT(first, 40u);
        EXPECT_TRUE(has_whole());

        write_file(path_, "the one before");
        write_file(path_ + ".part", std::string(size / 2, 'x'));
        EXPECT_EQ(fetch(client), result_success);
        EXPECT_TRUE(has_whole());
    });
}

TEST_F(relay_files, leave_the_old_one_when_they_are_not_good) {
    run([&](vorlix::vorlix_client& client) {
        write_file(path_, "the one before");
        relay_file_t file;
        blob_t content;
        EXPECT_EQ(relay_file_find(client, "program", size - 1, file), result_limit_exceeded);
        EXPECT_EQ(relay_file_find(client, "nothing", size, file), vorlix_not_found);
        EXPECT_EQ(relay_file_find(client, "program", size, file), result_success);
        file.sha256 = sha256_blob(bytes_of("something else"));
        EXPECT_EQ(relay_file_fetch(client, pool_.workers(), file, path_), result_hash_mismatch);
        file.size += 100000; // it ends too early
        EXPECT_FALSE(relay_file_fetch(client, pool_.workers(), file, path_).is_success());
        EXPECT_EQ(relay_file_fetch(client, pool_.workers(), file, folder_ / "no/folder"),
                  errno_to_result(ENOENT));
        EXPECT_EQ(read_file(path_), "the one before");

        EXPECT_EQ(relay_file_read(client, "program", size, content), result_success);
        EXPECT_TRUE(text_of(content) == content_);
    });
}

} // namespace
} // namespace app
