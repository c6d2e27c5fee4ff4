#include "roster/contacts.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <clocale>
#include <random>

#include "base/files/test_support.h"
#include "config/resources.h"
#include "roster/test_ui.h"

namespace app {
namespace {

struct window_t { // a process of that user
    explicit window_t(const string_t& file) {
        if (log_file_path().is_empty())
            log_set_file_path("/dev/null");
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_file_layer(layer_id_t::user, file, 0600);
        contacts.emplace(settings, ui, [this] { ++news; });
    }

    config_store_t settings;
    test_ui_t ui;
    uint32_t news = 0;
    std::optional<contacts_t> contacts;
};

struct contacts : testing::Test {
    std::string names(const roster_items_t& items) {
        std::string text;
        for (const roster_item_t& item : items)
            text += (text.empty() ? "" : " ") + std::string(display_text(item).view());
        return text;
    }
    std::string stored(const char* key) { return std::string(window->settings.read(key)->text.view()); }
    void restart() {
        window.reset();
        window.emplace(file);
    }

    const scratch_dir_t folder;
    const string_t file = folder / "user.conf";
    std::optional<window_t> window{file};
};

TEST_F(contacts, keep_calls_and_favourites) {
    std::setlocale(LC_CTYPE, "C.UTF-8");
    contacts_t& known = *window->contacts;
    known.note_call("10.0.0.1:7070");
    known.note_call("Office@kl", 123456789);
    known.note_call("10.0.0.1:8000");
    known.note_call("5");
    EXPECT_EQ(names(known.recent()), "5 10.0.0.1:8000 office@kl 10.0.0.1");
    known.set_favorite({*known.find("10.0.0.1"), item_for(vorlix::endpoint_t("9"))}, true);
    known.rename(*known.find("office@kl"), "Öffice; 1, %2C");
    known.note_call("123456789"); // the same computer
    EXPECT_EQ(names(known.search("")), "10.0.0.1 9 Öffice; 1, %2C 5 10.0.0.1:8000");
    EXPECT_EQ(stored("kl.roster.items"),
              "office@kl,123456789,Öffice%3B 1%2C %252C,;5,5,,;10.0.0.1:8000,,,;10.0.0.1,,,fav");
    EXPECT_EQ(stored("kl.roster.favorites"), "10.0.0.1,,,fav;9,9,,fav");

    restart();
    contacts_t& again = *window->contacts;
    EXPECT_EQ(names(again.search("")), "10.0.0.1 9 Öffice; 1, %2C 5 10.0.0.1:8000");
    EXPECT_TRUE(again.is_favorite(*again.find("9")));
    EXPECT_EQ(names(again.search("öff")), "Öffice; 1, %2C");
    EXPECT_EQ(names(again.search("0.0.1:")), "10.0.0.1:8000");
    again.note_call("office@kl", 77); // which is another computer's now
    EXPECT_EQ(again.find("77")->name, "Öffice; 1, %2C");
    again.remove_recent({*again.find("10.0.0.1")});
    EXPECT_EQ(names(again.recent()), "Öffice; 1, %2C 5 10.0.0.1:8000");
    EXPECT_TRUE(again.find("10.0.0.1"));
    again.set_favorite({*again.find("10.0.0.1")}, false);
    EXPECT_FALSE(again.find("10.0.0.1"));
    again.remove_recent(again.recent());
    EXPECT_EQ(names(again.search("")), "9");
    EXPECT_TRUE(window->ui.comes_true([&] { return window->news >= 1; }));
}

// She has a new computer, which one has called by its ID before it got her alias.
TEST_F(contacts, follow_an_alias_to_a_computer_that_is_known) {
    contacts_t& known = *window->contacts;
    known.note_call("anna@kl", 5);
    known.rename(*known.find("anna@kl"), "Anna");
    known.set_favorite({*known.find("anna@kl")}, true);
    known.note_call("6");
    known.note_call("anna@kl", 6);
    const auto anna = known.find("anna@kl");
    ASSERT_TRUE(anna);
    EXPECT_EQ(anna->cid, 6u);
    EXPECT_TRUE(known.is_favorite(*anna));
    EXPECT_EQ(known.favorites().at(0).alias, "anna@kl");
    EXPECT_EQ(names(known.recent()), "Anna");
}

TEST_F(contacts, read_what_others_have_stored) {
    const struct {
        const char *items, *favorites, *all;
    } cases[] = {
        {"123456789,123456789,Office,fav;192.168.1.20,,,",
         "123456789,123456789,Office,fav",
         "Office 192.168.1.20"},
        {"alice-pc,123456789,,", "", "alice-pc"},
        {"host,abc,Name,;;two,fields;,5,no address,", "", "Name"},
        {"1,1,A,fav;2,2,B,;1,#1,twice,", "3,3,C,fav;1,1,old,fav", "A C B"},
        {"100% sure,,,;5,5,100%,", "", "100% sure 100%"},
    };
    for (const auto& [items, favorites, all] : cases) {
        window->settings.write(layer_id_t::user, "kl.roster.items", items);
        window->settings.write(layer_id_t::user, "kl.roster.favorites", favorites);
        restart();
        EXPECT_EQ(names(window->contacts->search("")), all) << items;
    }
    EXPECT_EQ(window->contacts->find("123456789"), std::nullopt);
}

TEST_F(contacts, keep_those_that_everybody_gets) {
    window->settings.put(layer_id_t::defaults, "kl.roster.favorites", "5,5,Support,fav");
    window->contacts.emplace(window->settings, window->ui);
    window->contacts->note_call("7");
    EXPECT_EQ(names(window->contacts->search("")), "Support 7");

    window->settings.put(layer_id_t::defaults, "kl.roster.favorites", "6,6,Help,fav");
    window->contacts.emplace(window->settings, window->ui);
    EXPECT_EQ(names(window->contacts->search("")), "Help 7");
    window->contacts->set_favorite({*window->contacts->find("7")}, true);
    EXPECT_EQ(names(window->contacts->favorites()), "7 Help");
}

// Nearly everybody has called them before.
TEST_F(contacts, keep_the_names_that_everybody_gets) {
    const auto give = [&](const char* favorites) {
        window->settings.put(layer_id_t::defaults, "kl.roster.favorites", favorites);
        window->contacts.emplace(window->settings, window->ui);
    };
    window->contacts->note_call("5");
    give("8,8,Sales,fav;5,5,Support,fav");
    for (const char* const address : {"5", "7"})
        window->contacts->note_call(address);
    EXPECT_EQ(names(window->contacts->search("")), "Support Sales 7");
    give("5,5,Support,fav;6,6,Help,fav");
    EXPECT_EQ(names(window->contacts->search("")), "Support Help 7");
}

// By an alias, since another computer may take over. A call tells which one it is now.
TEST_F(contacts, get_the_newest_of_those_also_after_a_call_by_alias) {
    const auto give = [&](const char* favorites) {
        window->settings.put(layer_id_t::defaults, "kl.roster.favorites", favorites);
        window->contacts.emplace(window->settings, window->ui);
    };
    give("help@kl,,Help,fav");
    window->contacts->note_call("help@kl", 5);
    EXPECT_EQ(window->contacts->favorites().at(0).cid, 5u);
    give("help@kl,,Help,fav;6,6,Sales,fav");
    EXPECT_EQ(names(window->contacts->favorites()), "Help Sales");
}

TEST_F(contacts, keep_any_name) {
    std::mt19937 random(1);
    const std::string pieces[] = {
        ",", ";", "%", "2", "C", "3", "B", "5", "\n", "\\", " ", "=", "#", "ö", "\xff", "fav"};
    std::vector<std::string> given;
    roster_items_t items;
    for (uint32_t i = 0; i < 500; ++i) {
        std::string name;
        for (uint32_t length = random() % 8; length > 0; --length)
            name += pieces[random() % std::size(pieces)];
        given.push_back(name);
        roster_item_t item;
        item.cid = i + 1;
        item.name = name;
        items.push_back(item);
    }
    window->contacts->set_favorite(items, true);
    restart();
    ASSERT_EQ(window->contacts->favorites().size(), given.size());
    for (uint32_t i = 0; i < given.size(); ++i)
        EXPECT_EQ(window->contacts->favorites()[i].name, string_t(given[i]));
}

TEST_F(contacts, obey_their_switches) {
    window->contacts->note_call("1");
    window->contacts->set_favorite({*window->contacts->find("1")}, true);
    window->settings.write(layer_id_t::user, "kl.features.favorites", "false");
    window->contacts->note_call("2");
    EXPECT_TRUE(window->contacts->favorites().empty());
    window->settings.write(layer_id_t::user, "kl.features.recent_out", "false");
    window->contacts->note_call("3");
    restart();
    EXPECT_TRUE(window->contacts->search("").empty());
    window->settings.write(layer_id_t::user, "kl.features.favorites", "t");
    window->settings.write(layer_id_t::user, "kl.features.recent_out", "1");
    EXPECT_TRUE(window->ui.comes_true([&] { return names(window->contacts->search("")) == "1 2"; }));
}

// Each window has computers of its own, so that it knows what must be there, and all of them call, rename and
// remove some that they share. They are killed in the midst of it.
TEST_F(contacts, survive_six_windows_at_once) {
    constexpr uint32_t windows = 6, own = 30, rounds = 5;
    struct known_t { // written by the window after each change that has returned
        std::atomic<uint32_t> state[windows][own]; // its number of changes times 4, and how it stands
    };
    window.reset();
    void* const shared =
        mmap(nullptr, sizeof(known_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    auto& known = *new (shared) known_t{};
    enum : uint32_t { absent, called, favorite };
    for (uint32_t round = 0; round < rounds; ++round) {
        std::vector<child_process_t> processes;
        for (uint32_t number = 0; number < windows; ++number) {
            processes.emplace_back([&, number] {
                std::mt19937 random(round * windows + number);
                window_t mine(file);
                for (;;) {
                    const uint32_t i = random() % own;
                    const string_t address = string_format("%u", 1000 * (number + 1) + i);
                    const uint32_t old = known.state[number][i], version = old / 4 + 1;
                    const uint32_t next = (old % 4 + 1 + random() % 2) % 3;
                    known.state[number][i] = version * 4 + 3; // on its way
                    const roster_item_t item = item_for(vorlix::endpoint_t(address));
                    if (next == absent) {
                        mine.contacts->remove_recent({item});
                        mine.contacts->set_favorite({item}, false);
                    } else {
                        mine.contacts->note_call(address);
                        mine.contacts->set_favorite({item}, next == favorite);
                        mine.contacts->rename(item, string_format("%u", version));
                    }
                    known.state[number][i] = version * 4 + next;
                    mine.contacts->note_call(string_format("%u", 1 + random() % 9));
                    mine.contacts->remove_recent(
                        {item_for(vorlix::endpoint_t(string_format("%u", 1 + random() % 9)))});
                }
                return 0;
            });
        }
        usleep(300'000);
        for (child_process_t& process : processes)
            process.kill();
        window.emplace(file);
        contacts_t& left = *window->contacts;
        uint32_t sure = 0;
        for (uint32_t number = 0; number < windows; ++number) {
            for (uint32_t i = 0; i < own; ++i) {
                const auto found = left.find(string_format("%u", 1000 * (number + 1) + i));
                const uint32_t state = known.state[number][i];
                if (state % 4 == 3)
                    continue; // nobody can know
                ++sure;
                EXPECT_EQ(found.has_value(), state % 4 != absent);
                if (found && state % 4 != absent) {
                    EXPECT_EQ(left.is_favorite(*found), state % 4 == favorite);
                    EXPECT_EQ(found->name, string_format("%u", state / 4));
                }
            }
        }
        EXPECT_GE(sure, windows * (own - rounds));
        window.reset();
    }
    munmap(shared, sizeof(known_t));
}

} // namespace
} // namespace app
