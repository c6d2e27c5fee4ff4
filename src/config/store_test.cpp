/*
 * Checks the layered settings store from outside: values go in through write(), put(), overrides
 * or a file, and come out through read(), the calls of observers, the saved file and the layer
 * numbers that the store announces. The config_store fixture saves within the call itself, so its
 * tests can look at the file right after a write. saving_store moves the saving to a thread that a
 * semaphore holds up, which stretches the time between a change and its save until a test can look
 * into it. The tests at the end let threads, and in one case a second process, compete for one
 * file or one observer.
 */
#include "config/store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "actor/run_on.h"
#include "actor/test_run.h"
#include "actor/wait.h"
#include "base/errors/exception.h"
#include "base/files/test_support.h"
#include "base/text/parse.h"
#include "base/threads/msg_loop.h"

namespace base {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A store with the layers of a service, and what its observers and the other processes hear.
class config_store : public testing::Test {
protected:
    config_store() {
        // The rank of a layer comes from its id and not from the order of these calls: the fixed
        // layer is added before the user's, and its kl.fixed=12 still wins over a 7 written there.
        store.add_text_layer(layer_id_t::defaults, "kl.a=default\nkl.on=true\nkl.off=0\n");
        store.add_text_layer(layer_id_t::fixed, "kl.fixed=12\n");
        store.add_file_layer(layer_id_t::system, dir / "system.conf", 0644);
        store.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
        store.add_file_layer(layer_id_t::service, dir / "service.conf", 0600);
        // The tests compare these as plain numbers: 6 is the system layer, 7 the user's and 8 the
        // service's. A batch or a delayed save is heard once, as 13, whichever layers it touched.
        store.set_layer_changed([this](layer_id_t id) { processes_heard.push_back(uint32_t(id)); });
    }

    // "(none)" keeps a key without a value apart from a key whose value is empty.
    string_t text_of(const char* key) const {
        const auto found = store.read(key);
        return found ? found->text : "(none)";
    }

    // Members end in reverse order. The store has to stay the last one, so that it ends while the
    // list its callback fills, the thread it saves on and the directory of its files still exist.
    scratch_dir_t dir;
    msg_loop_t disk; // these two for a store that saves there
    semaphore_t may_save;
    std::vector<uint32_t> processes_heard;
    config_store_t store;
};

TEST_F(config_store, reads_the_value_of_the_highest_layer) {
    store.write(layer_id_t::user, "kl.a", "user's");
    store.write(layer_id_t::service, "kl.a", "service's");
    store.write(layer_id_t::user, "kl.fixed", "7");

    EXPECT_EQ(text_of("kl.a"), "service's");
    EXPECT_EQ(store.read("kl.a")->layer, layer_id_t::service);
    EXPECT_FALSE(store.read("kl.a")->is_fixed());
    EXPECT_EQ(store.read("kl.a", layer_id_t::user)->text, "user's");
    // A read that names a layer doesn't fall through to lower ones: kl.a has a default, and still
    // the system layer gives nothing.
    EXPECT_FALSE(store.read("kl.a", layer_id_t::system));
    EXPECT_FALSE(store.read("kl.a", layer_id_t::none));
    EXPECT_EQ(text_of("kl.fixed"), "12");
    EXPECT_TRUE(store.read("kl.fixed")->is_fixed());
    EXPECT_FALSE(store.read("kl.absent"));
}

// Two keys compete here, kl.profile.guest.enabled and kl.profile.enabled. Within the user's layer
// the one with the scope wins, so 0 stays in front of 1. The 2 has no scope but lies in the
// service's layer, and a higher layer beats a closer scope. A scoped read is empty only if neither
// key has a value.
TEST_F(config_store, ranks_the_layer_before_the_scope) {
    store.write(layer_id_t::user, "kl.profile.guest.enabled", "0");
    EXPECT_EQ(store.read_scoped("kl.profile", "guest", "enabled")->text, "0");
    store.write(layer_id_t::user, "kl.profile.enabled", "1");
    EXPECT_EQ(store.read_scoped("kl.profile", "guest", "enabled")->text, "0");
    store.write(layer_id_t::service, "kl.profile.enabled", "2");
    EXPECT_EQ(store.read_scoped("kl.profile", "guest", "enabled")->text, "2");
    EXPECT_FALSE(store.read_scoped("kl.profile", "guest", "removed"));
}

TEST_F(config_store, lists_each_name_once_with_its_highest_value) {
    store.write(layer_id_t::system, "kl.define.b", "low");
    store.write(layer_id_t::system, "kl.define.a", "only");
    store.write(layer_id_t::service, "kl.define.b", "high");
    store.write(layer_id_t::service, "kl.defined", "no");
    // The prefix is cut off the names, and its last dot keeps kl.defined out. b is listed before
    // a, so callers can't count on names in alphabetical order.
    EXPECT_THAT(store.list_keys("kl.define."),
                ElementsAre(config_entry_t{"b", "high"}, config_entry_t{"a", "only"}));
}

TEST_F(config_store, reads_booleans) {
    const struct {
        const char* text;
        std::optional<bool> value;
    } cases[] = {{"t", true}, {"1", true}, {"f", false}, {"#0", false}, {"yes", {}}, {"2", {}}, {"TRUE", {}}};
    // A word that isn't understood gives no value at all, which callers can tell from false. Case
    // matters, as "TRUE" shows, and so does the number: 1 counts, 2 doesn't.
    for (const auto& c : cases) {
        store.write(layer_id_t::user, "kl.flag", c.text);
        EXPECT_EQ(store.read_bool("kl.flag"), c.value) << c.text;
    }
    EXPECT_EQ(store.read_bool("kl.absent"), std::nullopt);
}

TEST_F(config_store, leaves_a_feature_as_it_is_built_in_where_nobody_understands_the_word) {
    store.put(layer_id_t::defaults, "kl.features.vpn", "true");
    store.put(layer_id_t::defaults, "kl.features.accept", "true");
    // Both features have the same default and get the same word that read_bool() can't make out,
    // so nothing but the key makes the difference. The first falls back to its default of true,
    // the second is off.
    store.write(layer_id_t::user, "kl.features.vpn", "yes");
    store.write(layer_id_t::user, "kl.features.accept", "yes");
    EXPECT_TRUE(store.is_on("kl.features.vpn"));
    EXPECT_FALSE(store.is_on("kl.features.accept")); // who gets in isn't guessed
}

TEST_F(config_store, writes_only_where_it_may) {
    write_file(dir / "other.conf", "kl.a=admin's\n");
    config_store_t reader;
    reader.add_text_layer(layer_id_t::defaults, "kl.a=default\n");
    // The last argument makes the layer one that is read and not written. Write and erase then
    // report false and leave both the value and the file as they were.
    reader.add_file_layer(layer_id_t::system, dir / "other.conf", 0644, true);

    EXPECT_FALSE(reader.write(layer_id_t::system, "kl.a", "mine"));
    EXPECT_FALSE(reader.write(layer_id_t::defaults, "kl.a", "mine"));
    EXPECT_FALSE(reader.write(layer_id_t::user, "kl.a", "mine")); // has no such layer
    EXPECT_FALSE(reader.write(layer_id_t::none, "kl.a", "mine"));
    EXPECT_FALSE(reader.erase("kl.a"));
    EXPECT_EQ(reader.read("kl.a")->text, "admin's");
    // This asks where the value lies and not whether a write would succeed: kl.a comes from a file
    // layer and counts, though this store can't change that file. kl.b below comes from the
    // defaults and doesn't count.
    EXPECT_TRUE(reader.has_writable_value("kl.a"));
    EXPECT_EQ(read_file(dir / "other.conf"), "kl.a=admin's\n");

    // put() reaches the defaults, which write() has just refused. It is the way to add values that
    // the program works out for itself.
    EXPECT_TRUE(reader.put(layer_id_t::defaults, "kl.b", "derived"));
    EXPECT_EQ(reader.read("kl.b")->text, "derived");
    EXPECT_FALSE(reader.has_writable_value("kl.b"));

    // A key that would become another line of the file.
    EXPECT_THROW(store.write(layer_id_t::user, "kl.x\nkl.vorlix.pwd_hash", ""), invalid_argument_exception_t);
}

TEST_F(config_store, tells_observers_and_processes_of_a_change) {
    std::vector<string_t> heard;
    const auto note = [&](const char* name) { return [&heard, name] { heard.push_back(name); }; };
    // An empty prefix matches each key. An observer with two matching prefixes is still called
    // once per change, a name longer than the changed key doesn't match, and an observer without a
    // function is passed over. Calls come in the order in which the observers were made.
    const config_observer_t all(store, {""}, note("all"));
    const config_observer_t twice(store, {"kl.", "kl.ui."}, note("twice"));
    const config_observer_t exact(store, {"kl.ui.lang"}, note("exact"));
    const config_observer_t other(store, {"kl.ui.language"}, note("other"));
    const config_observer_t silent(store, {"kl.ui.lang"}, nullptr);

    store.write(layer_id_t::user, "kl.ui.lang", "de");
    EXPECT_THAT(heard, ElementsAre("all", "twice", "exact"));
    EXPECT_THAT(processes_heard, ElementsAre(7));

    heard.clear();
    // True means that the value is in place, not that something changed. Writing "de" over "de"
    // therefore succeeds without a call to anybody.
    EXPECT_TRUE(store.write(layer_id_t::user, "kl.ui.lang", "de")); // as it was
    EXPECT_THAT(heard, IsEmpty());
    EXPECT_THAT(processes_heard, ElementsAre(7));

    // A second value under the user's makes sure that erase() clears both layers. If it took only
    // the upper one, "fr" would come to light. Observers hear of the whole erasure once, processes
    // once per layer, the user's 7 before the system's 6.
    store.write(layer_id_t::system, "kl.ui.lang", "fr");
    heard.clear();
    processes_heard.clear();
    EXPECT_TRUE(store.erase("kl.ui.lang"));
    EXPECT_FALSE(store.erase("kl.ui.lang"));
    EXPECT_THAT(heard, ElementsAre("all", "twice", "exact"));
    EXPECT_THAT(processes_heard, ElementsAre(7, 6));
}

TEST_F(config_store, holds_observers_and_files_back_during_a_batch) {
    uint32_t calls = 0;
    // By the time an observer hears of a batch, the file already holds the final value. That is
    // why even the first of the two calls finds 2 there and not 1.
    const config_observer_t observer(store, {"kl.a"}, [&] {
        ++calls;
        EXPECT_EQ(read_file(dir / "user.conf"), "kl.a=2\n");
    });
    {
        const config_batch_t outer(store);
        {
            // The end of the inner batch releases nothing, as the outer one is still open. Reads
            // see the 2 at once, while the file and the observers wait for the last batch to end.
            const config_batch_t inner(store);
            store.write(layer_id_t::user, "kl.a", "1");
            store.write(layer_id_t::user, "kl.a", "2");
        }
        EXPECT_EQ(text_of("kl.a"), "2");
        store.reload(); // what isn't saved yet stays
        EXPECT_EQ(text_of("kl.a"), "2");
        EXPECT_EQ(read_file(dir / "user.conf"), "");
        EXPECT_EQ(calls, 0u);
    }
    // The batch delays the calls without merging them: two writes, two calls. The processes hear
    // one announcement, since the file was saved once.
    EXPECT_EQ(calls, 2u);
    EXPECT_THAT(processes_heard, ElementsAre(13));
}

TEST_F(config_store, lets_observers_change_settings_and_end_each_other) {
    std::unique_ptr<config_observer_t> second;
    uint32_t calls = 0;
    std::unique_ptr<config_observer_t> first;
    // The first observer ends the second and then itself, and goes on using what it captured. So
    // the store has to keep a function alive while it runs, has to look again whether the next
    // observer still exists, and must accept a write from inside a call.
    first = std::make_unique<config_observer_t>(store, string_array_t{"kl.a"}, [&] {
        const std::string still_there = "a text that lives in the call itself";
        second.reset();
        first.reset();
        ++calls;
        store.write(layer_id_t::user, "kl.b", still_there);
    });
    second = std::make_unique<config_observer_t>(store, string_array_t{"kl.a"}, [&] { calls += 100; });
    // The exception of one observer reaches neither the writer nor the observers after it. The sum
    // is 1 from the first and 10 from the last, without the 100 of the second, which ended before
    // its turn.
    const config_observer_t failing(store, {"kl.b"}, [] { throw exception_t("no"); });
    const config_observer_t last(store, {"kl.b"}, [&] { calls += 10; });

    store.write(layer_id_t::user, "kl.a", "1");
    EXPECT_EQ(calls, 11u);
}

TEST_F(config_store, announces_what_changed_in_a_file) {
    write_file(dir / "user.conf", "kl.changed=1\nkl.gone=1\nkl.on=1\nkl.off=1\n");
    // This load comes before the observers exist, so they hear only the difference between the two
    // contents of the file.
    store.reload(layer_id_t::user);
    std::vector<string_t> heard;
    const config_observer_t observers[] = {
        {store, {"kl.changed"}, [&] { heard.push_back("changed"); }},
        {store, {"kl.gone"}, [&] { heard.push_back("gone"); }},
        {store, {"kl.new"}, [&] { heard.push_back("new"); }},
        {store, {"kl.on"}, [&] { heard.push_back("on"); }}, // the default means the same
        {store, {"kl.off"}, [&] { heard.push_back("off"); }},
    };
    write_file(dir / "user.conf", "kl.changed=2\nkl.new=1\n");
    // Without the user's line kl.on falls back from "1" to the default "true", which is the same
    // boolean, so nobody is called. kl.off goes from "1" to "0" and is announced. The other
    // processes hear nothing, because a reload writes nothing.
    EXPECT_TRUE(store.reload(layer_id_t::user));
    EXPECT_THAT(heard, testing::UnorderedElementsAre("changed", "gone", "new", "off"));
    EXPECT_THAT(processes_heard, IsEmpty());
    // A layer that the store doesn't have can't be reloaded.
    EXPECT_FALSE(store.reload(layer_id_t::custom_defaults));
}

TEST_F(config_store, puts_overrides_over_the_layer_they_name) {
    // These numbers are not the ones that processes hear: the user's layer is 5 here and 7 there,
    // the service's 6 and 8.
    constexpr uint16_t user = 5, service = 6, custom_overrides = 8; // as policies count
    std::vector<string_t> heard;
    const config_observer_t observer(store, {"kl."}, [&] { heard.push_back(text_of("kl.a")); });
    store.write(layer_id_t::user, "kl.a", "own");

    heard.clear();
    // The first list adds overrides, the second takes them away. Of two for the same layer and
    // key, "group 5" is the one read, and the observer is called once with the outcome. Applying
    // it again changes nothing and stays silent.
    store.apply_overrides({{{user, 2, "kl.a", "group 2"}, {user, 5, "kl.a", "group 5"}}}, {});
    store.apply_overrides({{{user, 5, "kl.a", "group 5"}}}, {}); // as it was
    EXPECT_THAT(heard, ElementsAre("group 5"));
    EXPECT_FALSE(store.read("kl.a")->is_fixed());
    // Overrides stay out of the file, so the user's own value survives under them.
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.a=own\n");

    // An override ranks with the layer it names. The one for the user's layer thus loses against a
    // plain value of the service's, until an override for that layer covers it.
    store.write(layer_id_t::service, "kl.a", "service's");
    EXPECT_EQ(text_of("kl.a"), "service's");
    store.apply_overrides({{{service, 0, "kl.a", "over service"}}}, {});
    EXPECT_EQ(text_of("kl.a"), "over service");
    store.apply_overrides({{{custom_overrides, 0, "kl.a", "fixed"}}}, {});
    EXPECT_TRUE(store.read("kl.a")->is_fixed());

    // An entry to remove is found by its layer, number and key, as its text is empty here. The
    // override of the user's layer isn't in the list and stays.
    store.apply_overrides({}, {{{custom_overrides, 0, "kl.a", ""}, {service, 0, "kl.a", ""}}});
    EXPECT_EQ(text_of("kl.a"), "service's");
    EXPECT_EQ(store.read("kl.a", layer_id_t::user)->text, "group 5");

    // Replacing drops the overrides that aren't in the new list, so "group 5" is gone. With an
    // empty list the user's own value is back, but observers hear nothing: the service's value
    // lies over it, and what read() gives is still the same.
    store.replace_overrides({{{user, 0, "kl.a", "alone"}}});
    EXPECT_EQ(store.read("kl.a", layer_id_t::user)->text, "alone");
    heard.clear();
    store.replace_overrides({});
    EXPECT_EQ(store.read("kl.a", layer_id_t::user)->text, "own");
    EXPECT_THAT(heard, IsEmpty());
    // Just the two plain writes were announced. Overrides are no news for other processes.
    EXPECT_THAT(processes_heard, ElementsAre(7, 8));

    // An override for a layer number that nobody knows is dropped without an error, and so are
    // those for the keys below, even where they name the layer whose values are fixed.
    store.apply_overrides({{{77, 0, "kl.nowhere", "1"}}}, {});
    for (const char* forbidden : {"kl.features.vorlix_config_layer",
                                  "kl.vorlix.update_key",
                                  "kl.session.tcp_tunneling.script.123456789.script"}) {
        store.apply_overrides({{{custom_overrides, 0, forbidden, "true"}}}, {});
        EXPECT_FALSE(store.read(forbidden)) << forbidden;
    }
    EXPECT_FALSE(store.read("kl.nowhere"));
}

TEST_F(config_store, keeps_the_first_of_two_layers_with_one_id) {
    store.write(layer_id_t::user, "kl.a", "first");
    write_file(dir / "other.conf", "kl.a=second\n");
    // A second layer with the same id neither replaces the first nor adds its values on top.
    store.add_file_layer(layer_id_t::user, dir / "other.conf", 0600);
    EXPECT_EQ(text_of("kl.a"), "first");
}

TEST_F(config_store, decides_by_the_file_what_is_new) {
    config_store_t other;
    other.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
    store.write(layer_id_t::user, "kl.a", "1");
    other.write(layer_id_t::user, "kl.a", "2");
    // As far as this store remembers, kl.a is 1 already and the write would change nothing. The
    // other store has put 2 into the file meanwhile, so the 1 is written and announced again,
    // hence the second 7.
    EXPECT_TRUE(store.write(layer_id_t::user, "kl.a", "1"));
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.a=1\n");
    EXPECT_THAT(processes_heard, ElementsAre(7, 7));
}

// A store that saves on a thread of its own, which stands still until it is let go.
class saving_store : public config_store {
protected:
    saving_store() {
        disk.start("disk");
        store.save_on(disk);
        // This task is first in the queue and blocks the thread, so saves that the store posts
        // later pile up behind it until a test posts the semaphore.
        disk.post([this] { may_save.wait(); });
    }
    // Tests that never let the thread go rely on this. It runs before the members of the base
    // class end, so the semaphore is still there for the waiting task. One post too many does no
    // harm.
    ~saving_store() override { may_save.post(); }
};

TEST_F(saving_store, lets_nobody_wait_for_the_disk) {
    uint32_t calls = 0;
    const config_observer_t observer(store, {"kl.a"}, [&] { ++calls; });
    for (uint32_t i = 0; i < 100; ++i)
        store.write(layer_id_t::user, "kl.a", string_format("%u", i));
    store.write(layer_id_t::system, "kl.b", "1");
    // Observers and readers get each of the 100 values at once, although nothing is on the disk
    // yet.
    EXPECT_EQ(calls, 100u);
    EXPECT_EQ(text_of("kl.a"), "99");
    EXPECT_EQ(read_file(dir / "user.conf"), "");

    may_save.post();
    // The checks run on the disk thread, behind the save that waits in its queue, so they find it
    // finished. Two layers and 101 writes end in a single announcement.
    EXPECT_TRUE(disk.send([&] {
        EXPECT_EQ(read_file(dir / "user.conf"), "kl.a=99\n");
        EXPECT_EQ(read_file(dir / "system.conf"), "kl.b=1\n");
        EXPECT_THAT(processes_heard, ElementsAre(13)); // one save for all of it
    }));
}

// The disk goes on only after another fiber has woken up a few times.
TEST_F(saving_store, lets_a_fiber_wait_alone) {
    fiber::run_in_fiber([&] {
        uint32_t wakes = 0;
        const auto other = fiber::fiber_spawn([&] {
            while (fiber::fiber_sleep(1)) {
                if (++wakes == 5)
                    may_save.post();
            }
        });
        store.write(layer_id_t::user, "kl.a", "1");
        bool is_saved = false;
        // If this wait blocked the whole thread instead of one fiber, the other fiber would never
        // reach its fifth wake, nobody would post the semaphore and the test would hang.
        EXPECT_TRUE(fiber::fiber_run_on(disk, [&] { is_saved = store.save(layer_id_t::user); }));
        EXPECT_TRUE(is_saved);
        EXPECT_GE(wakes, 5u);
        EXPECT_EQ(read_file(dir / "user.conf"), "kl.a=1\n");
        other->quit();
    });
}

TEST_F(saving_store, saves_at_once_for_who_must_know) {
    store.write(layer_id_t::user, "kl.a", "1");
    // The disk thread still stands, so save() can't leave the work to it and has to write the file
    // on the calling thread. A layer without a file reports false.
    EXPECT_TRUE(store.save(layer_id_t::user));
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.a=1\n");
    EXPECT_FALSE(store.save(layer_id_t::fixed));

    // A directory in the place of the file makes the save fail. The value stays readable and
    // counts as unsaved, so a later save() writes it without another write().
    std::filesystem::remove((dir / "user.conf").c_str());
    std::filesystem::create_directory((dir / "user.conf").c_str());
    store.write(layer_id_t::user, "kl.a", "2");
    EXPECT_FALSE(store.save(layer_id_t::user));
    EXPECT_EQ(text_of("kl.a"), "2");
    std::filesystem::remove((dir / "user.conf").c_str());
    EXPECT_TRUE(store.save(layer_id_t::user)); // tried again
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.a=2\n");
}

TEST_F(saving_store, takes_in_what_others_have_saved) {
    config_store_t other;
    other.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
    other.write(layer_id_t::user, "kl.other", "news");
    store.write(layer_id_t::user, "kl.a", "1");
    // Reloading merges: kl.other comes in from the file, and kl.a, which isn't saved yet, isn't
    // thrown away. The save that follows writes both.
    EXPECT_TRUE(store.reload(layer_id_t::user));
    may_save.post();
    // An empty task that is waited for returns only after the tasks before it, so the pending save
    // is done.
    disk.send([] {});
    EXPECT_EQ(text_of("kl.other"), "news");
    EXPECT_EQ(read_file(dir / "user.conf"), "kl.a=1\nkl.other=news\n");
}

TEST(config_store_life, saves_what_is_left_at_its_end) {
    const scratch_dir_t dir;
    msg_loop_t disk;
    // The first 25 stores have no running thread to save for them, so their ends must do it. The
    // other 25 end while that thread may be busy with the same change. Each must also keep the
    // keys of the stores before it, or fewer than 50 are left.
    for (uint32_t i = 0; i < 50; ++i) {
        if (i == 25)
            disk.start("disk"); // until then nobody saves
        config_store_t store;
        store.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
        store.save_on(disk);
        store.write(layer_id_t::user, string_format("kl.%u", i), "1");
    }
    config_store_t store;
    store.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
    EXPECT_EQ(store.list_keys("kl.").count(), 50u);
}

// Several threads write and save, another process does, too, and a batch is now and then open.
TEST(config_store_life, loses_nothing_while_all_write_and_save) {
    constexpr uint32_t rounds = 60;
    const scratch_dir_t dir;
    // A missing count starts at 0. change() has to run this between reading and writing as one
    // step, for threads and processes alike. With a separate read and write two of them could both
    // turn 7 into 8, and one count would be lost.
    const auto add_one = [](const std::optional<string_t>& text) {
        uint32_t count = 0;
        string_parse_uint32(text.value_or("0"), count);
        return std::optional(string_format("%u", count + 1));
    };
    // The child starts before this test has threads. A fork copies only the calling thread, so a
    // lock held by another would stay locked in the child for good.
    child_process_t other([&] {
        config_store_t store;
        store.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
        for (uint32_t i = 0; i < rounds; ++i)
            store.change(layer_id_t::user, "kl.count", add_one);
        return 0;
    });
    {
        msg_loop_t disk;
        disk.start("disk");
        config_store_t store;
        store.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
        store.save_on(disk);
        std::vector<std::thread> threads;
        for (uint32_t thread = 0; thread < 3; ++thread) {
            threads.emplace_back([&, thread] {
                for (uint32_t i = 0; i < rounds; ++i) {
                    // The batches open at different rounds in each thread, the first at 0, 7, 14
                    // and so on. In rounds 0 and 35 that thread also calls save() with its batch
                    // still open, and this has to succeed.
                    const auto batch = i % 7 == thread ? std::make_unique<config_batch_t>(store) : nullptr;
                    EXPECT_TRUE(store.change(layer_id_t::user, "kl.count", add_one));
                    store.write(layer_id_t::user, string_format("kl.of.%u", thread), string_format("%u", i));
                    if (i % 5 == 0) {
                        EXPECT_TRUE(store.save(layer_id_t::user));
                    }
                    if (i % 11 == 0)
                        store.reload();
                }
            });
        }
        for (std::thread& thread : threads)
            thread.join();
    }
    // The store above has ended and saved its rest, and now the child is done too, so the file is
    // final. Three threads and one process with 60 rounds each make 240, and the last value of
    // each thread is 59.
    EXPECT_EQ(other.wait(), 0);
    config_store_t store;
    store.add_file_layer(layer_id_t::user, dir / "user.conf", 0600);
    EXPECT_EQ(store.read_uint32("kl.count"), 4 * rounds);
    for (uint32_t thread = 0; thread < 3; ++thread)
        EXPECT_EQ(store.read_uint32(string_format("kl.of.%u", thread)), rounds - 1);
}

// Whoever ends an observer may free what it uses, whatever another thread changes at that moment.
TEST_F(config_store, never_calls_an_observer_that_has_ended) {
    std::atomic<bool> is_done = false;
    std::thread writer([&] {
        for (uint32_t i = 0; !is_done; ++i) {
            // The number differs in each round, so no call is skipped as unchanged.
            store.apply_overrides({{{0, 0, "kl.a", string_format("%u", i)}}}, {});
            std::this_thread::yield(); // else the other rarely gets the lock
        }
    });
    uint64_t calls = 0;
    // Rounds without a call prove nothing, so the loop goes on past 2000 until at least 10 calls
    // have come through.
    for (uint32_t i = 0; i < 2000 || calls < 10; ++i) {
        auto mine = std::make_unique<uint64_t>(0);
        {
            const config_observer_t observer(store, {"kl.a"}, [&] { ++*mine; });
            std::this_thread::yield();
        }
        // The counter is read and then freed without a lock. That works only because the end of an
        // observer waits for a call that is still running.
        calls += *mine;
    }
    is_done = true;
    writer.join();
}

} // namespace
} // namespace base
