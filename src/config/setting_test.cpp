#include "config/setting.h"

#include <gtest/gtest.h>

#include <csignal>
#include <thread>

#include "base/errors/exception.h"
#include "base/files/test_support.h"

namespace base {
namespace {

class setting : public testing::Test {
protected:
    setting() {
        store.add_text_layer(layer_id_t::defaults, "kl.key=0\nkl.text=\n");
        store.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
    }

    scratch_dir_t dir;
    config_store_t store;
};

template <class T>
void expect_readings(config_store_t& store, const char* type,
                     const std::vector<std::pair<const char*, std::optional<T>>>& cases) {
    const setting_t<T> key(store, layer_id_t::user, "kl.key");
    for (const auto& [text, expected] : cases) {
        SCOPED_TRACE(string_format("%s as %s", text, type).c_str());
        store.write(layer_id_t::user, "kl.key", text);
        if (expected) {
            EXPECT_EQ(key.get(), *expected);
            continue;
        }
        EXPECT_EQ(key.get(), T{}); // the default, "0", where the type has it
    }
}

TEST_F(setting, reads_the_texts_of_its_type) {
    expect_readings<bool>(
        store,
        "bool",
        {{"t", true}, {"false", false}, {"#1", true}, {"#", false}, {"", {}}, {"2", {}}, {"True", {}}});
    expect_readings<uint16_t>(store, "uint16_t", {{"65535", 65535}, {"65536", {}}, {"-1", {}}});
    expect_readings<uint32_t>(store, "uint32_t", {{"#fF", 255}, {"0042", 42}, {"12a", {}}, {"#1G", {}}});
    expect_readings<uint64_t>(store, "uint64_t", {{"18446744073709551615", UINT64_MAX}, {"0x10", {}}});
    expect_readings<color_t>(
        store, "color_t", {{"#ff000080", color_t{255, 0, 0, 128}}, {"#FF000", {}}, {"FF0000FF", {}}});
}

TEST_F(setting, follows_every_way_in_which_its_value_changes) {
    uint32_t calls = 0;
    setting_t<uint32_t> key(store, layer_id_t::user, "kl.key", [&] { ++calls; });
    EXPECT_EQ(key.source(), layer_id_t::defaults);

    EXPECT_TRUE(key.set(1));
    EXPECT_EQ(key.get(), 1u);
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.key=1\n");
    EXPECT_FALSE(key.set_if_new(1));
    EXPECT_TRUE(key.set_if_new(2));
    EXPECT_EQ(calls, 2u);
    {
        const config_batch_t batch(store);
        key.set(3);
        EXPECT_EQ(key.get(), 3u);
    }
    write_file(dir / "user.conf", "kl.key=4\n");
    store.reload();
    EXPECT_EQ(key.get(), 4u);

    store.apply_overrides({{{9, 0, "kl.key", "5"}}}, {});
    EXPECT_EQ(key.get(), 5u);
    EXPECT_TRUE(key.is_fixed());
    store.replace_overrides({});
    EXPECT_EQ(key.get(), 4u);
    EXPECT_FALSE(key.is_fixed());

    store.erase("kl.key");
    EXPECT_EQ(key.get(), 0u);
    store.put(layer_id_t::defaults, "kl.key", "6");
    EXPECT_EQ(key.get(), 6u);
}

TEST_F(setting, without_a_layer_changes_nothing) {
    setting_t<bool> key(store, layer_id_t::none, "kl.key");
    EXPECT_FALSE(key.set(true));
    EXPECT_FALSE(key.get());
}

TEST_F(setting, that_no_layer_holds_is_a_mistake_of_the_program) {
    const setting_t<string_t> key(store, layer_id_t::user, "kl.forgotten");
    const auto read_it = [&] {
        log_set_file_path(dir / "trace");
        key.get();
    };
    EXPECT_EXIT(read_it(), testing::KilledBySignal(SIGABRT), "");
}

TEST_F(setting, keeps_byte_blocks_as_hexadecimal_text) {
    config_write_blob(store, layer_id_t::user, "kl.blob", blob_t(std::vector<uint8_t>{0, 10, 255}));
    EXPECT_EQ(store.read("kl.blob")->text, "000aff");
    EXPECT_EQ(config_read_blob(store, "kl.blob"), blob_t(std::vector<uint8_t>{0, 10, 255}));
    config_write_blob(store, layer_id_t::user, "kl.blob", {});
    EXPECT_TRUE(config_read_blob(store, "kl.blob").is_set());
    EXPECT_FALSE(config_read_blob(store, "kl.absent").is_set());
}

// A reader gets a whole value and never an older one than before, and sees its own change at once.
TEST_F(setting, is_read_by_any_thread_while_another_changes_it) {
    const setting_t<uint64_t> number(store, layer_id_t::user, "kl.key");
    const setting_t<string_t> text(store, layer_id_t::user, "kl.text");
    std::atomic<bool> is_done = false;
    std::vector<std::thread> readers;
    for (uint32_t i = 0; i < 3; ++i) {
        readers.emplace_back([&] {
            for (uint64_t last = 0; !is_done;) {
                const uint64_t now = number.get();
                EXPECT_GE(now, last);
                const setting_t<uint64_t> another(store, layer_id_t::user, "kl.key");
                last = another.get();
                EXPECT_GE(last, now);
                const string_t letters = text.get();
                EXPECT_EQ(letters, string_t(letters.length(), *letters.c_str()));
            }
        });
    }
    for (uint32_t i = 1; i < 3000; ++i) {
        const string_t letters(i % 100, static_cast<char>('a' + i % 26));
        store.apply_overrides({{{0, 0, "kl.key", string_format("%u", i)}, {0, 0, "kl.text", letters}}}, {});
        EXPECT_EQ(number.get(), i);
        EXPECT_EQ(text.get(), letters);
    }
    is_done = true;
    for (std::thread& reader : readers)
        reader.join();
}

} // namespace
} // namespace base
