#include "config/config_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "base/files/test_support.h"
#include "base/system/clocks.h"
#include "config/store.h"

namespace base {
namespace {

using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

const log_source_t test_log{"test"};

uint32_t mode_of(const string_t& path) {
    struct stat state = {};
    stat(path.c_str(), &state);
    return state.st_mode & 07777;
}

TEST(config_text, reads_what_a_user_wrote) {
    EXPECT_THAT(config_parse_text("a.b = x y \t\r\n"
                                  "\n"
                                  "# a comment=1\n"
                                  " # no comment=2\n"
                                  "no value\n"
                                  "empty=\n"
                                  "twice=1\n"
                                  "twice=2\n"
                                  "hash=v#1=w\n"
                                  "path=C:\\server\\\\new\\tend",
                                  test_log),
                UnorderedElementsAre(Pair("a.b", "x y"),
                                     Pair("# no comment", "2"),
                                     Pair("empty", ""),
                                     Pair("twice", "2"),
                                     Pair("hash", "v#1=w"),
                                     Pair("path", "C:\\server\\new\tend")));
    EXPECT_THAT(config_parse_text("", test_log), IsEmpty());
    EXPECT_THAT(config_parse_text("\xEF\xBB\xBFk=1\r\n", test_log), UnorderedElementsAre(Pair("k", "1")));
}

TEST(config_text, is_written_in_byte_order) {
    EXPECT_EQ(config_format_text({{"kl.b", "\t"}, {"kl.a", "1"}, {"kl.B", "a\\nb"}}),
              "kl.B=a\\\\nb\nkl.a=1\nkl.b=\\t\n");
}

TEST(config_file, keeps_a_value_through_saves_and_loads) {
    const scratch_dir_t dir;
    const string_t value = "say \"hi\"\\there\n";
    for (uint32_t i = 0; i < 5; ++i) {
        config_store_t store;
        store.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
        if (i == 0)
            store.write(layer_id_t::user, "kl.greeting", value);
        EXPECT_EQ(store.read("kl.greeting")->text, value);
        store.write(layer_id_t::user, "kl.round", string_format("%u", i));
    }
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.greeting=say \"hi\"\\\\there\\n\nkl.round=4\n");
}

TEST(config_file, hides_secrets_that_others_could_read) {
    const scratch_dir_t dir;
    for (const char* name : {"old.conf", "new.conf"}) {
        SCOPED_TRACE(name);
        if (name[0] == 'o') {
            write_file(dir / name, "kl.vorlix.pkey=secret\n");
            chmod((dir / name).c_str(), 0644);
        }
        config_store_t store;
        store.add_file_layer(layer_id_t::service, dir / name, 0600);
        EXPECT_EQ(mode_of(dir / name), 0600u);
        chmod((dir / name).c_str(), 0644);
        store.write(layer_id_t::service, "kl.vorlix.two_factor_key", "secret");
        EXPECT_EQ(mode_of(dir / name), 0600u);
    }
}

// What can't be saved holds in memory, and is saved with the next change that can be.
TEST(config_file, tries_again_what_could_not_be_saved) {
    const scratch_dir_t dir;
    const string_t folder = dir / "later";
    config_store_t store;
    store.add_file_layer(layer_id_t::user, folder + "/user.conf", 0600);
    EXPECT_TRUE(store.write(layer_id_t::user, "kl.a", "1"));
    store.reload();
    EXPECT_EQ(store.read("kl.a")->text, "1");

    mkdir(folder.c_str(), 0700);
    write_file(folder + "/user.conf", "kl.other=kept\n");
    store.write(layer_id_t::user, "kl.b", "2");
    EXPECT_EQ(read_file(folder + "/user.conf"), "kl.a=1\nkl.b=2\nkl.other=kept\n");
}

TEST(config_file, takes_in_and_announces_what_another_process_saved) {
    const scratch_dir_t dir;
    config_store_t mine, other;
    mine.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
    other.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
    std::string heard;
    const config_observer_t observer(mine, {"kl.other"}, [&] {
        const auto found = mine.read("kl.other");
        heard += found ? found->text.c_str() : ", gone";
    });

    other.write(layer_id_t::user, "kl.other", "news");
    EXPECT_FALSE(mine.read("kl.other"));
    mine.write(layer_id_t::user, "kl.mine", "1");
    EXPECT_EQ(heard, "news");
    other.erase("kl.other");
    other.write(layer_id_t::user, "kl.last", "1");
    mine.write(layer_id_t::user, "kl.mine", "2");
    EXPECT_EQ(heard, "news, gone");
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.last=1\nkl.mine=2\n");
}

TEST(config_file, loses_nothing_to_other_writers_or_to_a_killed_one) {
    constexpr uint32_t rounds = 80;
    const scratch_dir_t dir;
    const string_t path = dir / "service.conf";
    std::string old_keys;
    for (uint32_t i = 100; i < 400; ++i)
        old_keys += "kl.old." + std::to_string(i) + "=" + std::string(50, 'x') + "\n";
    write_file(path, old_keys);

    const auto write_on = [&](const char* name, uint32_t count) {
        config_store_t store;
        store.add_file_layer(layer_id_t::service, path, 0600);
        for (uint32_t i = 0; i < count; ++i) {
            // One key for every round, and one that changes in each.
            store.write(layer_id_t::service, string_format("kl.new.%S.%u", name, i), "1");
            store.write(layer_id_t::service, string_format("kl.last.%S", name), string_format("%u", i));
        }
        return 0;
    };
    child_process_t first([&] { return write_on("first", rounds); });
    child_process_t second([&] { return write_on("second", rounds); });

    const auto is_running = [](const child_process_t& child) {
        siginfo_t state = {};
        waitid(P_PID, child.pid(), &state, WEXITED | WNOHANG | WNOWAIT);
        return state.si_pid == 0;
    };
    uint32_t killed = 0;
    for (; killed <= 10 || is_running(first) || is_running(second); ++killed) {
        child_process_t third([&] { return write_on("third", UINT32_MAX); });
        sleep_ms(std::rand() % 20);
        third.kill();
        const std::string text = read_file(path);
        ASSERT_TRUE(text.ends_with(old_keys)) << text.size() << " bytes after " << killed << " kills";
    }
    EXPECT_EQ(first.wait(), 0);
    EXPECT_EQ(second.wait(), 0);

    const config_table_t table = config_parse_text(read_file(path), test_log);
    for (const char* name : {"first", "second"}) {
        EXPECT_EQ(table.at(string_format("kl.last.%S", name)), string_format("%u", rounds - 1));
        for (uint32_t i = 0; i < rounds; ++i)
            EXPECT_TRUE(table.contains(string_format("kl.new.%S.%u", name, i))) << name << " " << i;
    }
}

} // namespace
} // namespace base
