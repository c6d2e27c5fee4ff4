#include "config/settings_map.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/test_support.h"

namespace base {
namespace {

using testing::ElementsAre;

class settings_map : public testing::Test {
protected:
    settings_map() { add_layers(store); }
    void add_layers(config_store_t& to) {
        to.add_text_layer(layer_id_t::defaults, "kl.map=\n");
        to.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
    }

    scratch_dir_t dir;
    config_store_t store;
};

TEST_F(settings_map, reads_the_entries_of_a_text) {
    const settings_map_t map(store, layer_id_t::user, "kl.map");
    const struct {
        const char* text;
        std::vector<config_entry_t> entries;
    } cases[] = {
        {"a:1;b:2;a:3", {{"a", "3"}, {"b", "2"}}},
        {";;a:1;", {{"a", "1"}}},
        {":x;y", {}},
        {"c:;d:e:f", {{"c", ""}, {"d", "e:f"}}},
    };
    for (const auto& c : cases) {
        store.write(layer_id_t::user, "kl.map", c.text);
        EXPECT_THAT(map.entries(), testing::ElementsAreArray(c.entries)) << c.text;
    }
}

TEST_F(settings_map, changes_single_entries) {
    uint32_t calls = 0;
    settings_map_t map(store, layer_id_t::user, "kl.map", [&] { ++calls; });
    const auto text = [&] { return store.read("kl.map")->text; };
    map.set("a", "1");
    map.set("b", "2");
    map.set("a", "3");
    EXPECT_EQ(text(), "a:3;b:2");
    EXPECT_EQ(calls, 3u);
    EXPECT_FALSE(map.rename("a", "b"));
    EXPECT_FALSE(map.rename("x", "y"));
    EXPECT_TRUE(map.rename("a", "c"));
    EXPECT_EQ(text(), "c:3;b:2");
    EXPECT_EQ(map.take("c"), "3");
    EXPECT_FALSE(map.remove("c"));
    EXPECT_EQ(map.get("b"), "2");
    map.clear();
    EXPECT_EQ(text(), "");
}

// A peer's name must not bring another peer's entry with it.
TEST_F(settings_map, refuses_what_would_read_back_as_something_else) {
    settings_map_t map(store, layer_id_t::user, "kl.map");
    map.set("a", "1");
    EXPECT_FALSE(map.set("b;admin", "1"));
    EXPECT_FALSE(map.set("b:1", "1"));
    EXPECT_FALSE(map.set("b", "1;admin:1"));
    EXPECT_FALSE(map.rename("a", ""));
    EXPECT_THAT(map.entries(), ElementsAre(config_entry_t{"a", "1"}));
}

TEST_F(settings_map, is_stored_as_hexadecimal_digits) {
    settings_map_t map(store, layer_id_t::user, "kl.map", nullptr, true);
    EXPECT_EQ(map.count(), 0u);
    map.set("a", "1");
    EXPECT_EQ(store.read("kl.map")->text, "613a31");
    EXPECT_EQ(map.get("a"), "1");
}

TEST_F(settings_map, keeps_the_entries_of_another_process) {
    config_store_t other_store;
    add_layers(other_store);
    settings_map_t mine(store, layer_id_t::user, "kl.map"), other(other_store, layer_id_t::user, "kl.map");
    mine.set("a", "1");
    other.set("b", "2");
    mine.set("c", "3");
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.map=a:1;b:2;c:3\n");
}

TEST_F(settings_map, loses_no_entry_when_processes_add_at_once) {
    constexpr uint32_t processes = 3, each = 30;
    std::vector<child_process_t> all;
    for (uint32_t process = 0; process < processes; ++process) {
        all.emplace_back([&, process] {
            config_store_t own;
            add_layers(own);
            settings_map_t map(own, layer_id_t::user, "kl.map");
            bool is_stored = true;
            for (uint32_t i = 0; i < each; ++i)
                is_stored = map.set(string_format("%u.%u", process, i), "1") && is_stored;
            return is_stored ? 0 : 1;
        });
    }
    for (child_process_t& process : all)
        EXPECT_EQ(process.wait(), 0);
    store.reload();
    EXPECT_EQ(settings_map_t(store, layer_id_t::user, "kl.map").count(), processes * each);
}

// As with an invitation that admits one: of two processes only one gets the entry.
TEST_F(settings_map, gives_an_entry_to_one_taker) {
    config_store_t other_store;
    add_layers(other_store);
    settings_map_t mine(store, layer_id_t::user, "kl.map"), other(other_store, layer_id_t::user, "kl.map");
    mine.set("a", "1");
    other_store.reload();
    EXPECT_EQ(mine.take("a"), "1");
    EXPECT_EQ(other.take("a"), std::nullopt);
}

} // namespace
} // namespace base
