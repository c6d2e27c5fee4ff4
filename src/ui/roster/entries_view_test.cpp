#include "ui/roster/entries_view.h"

#include <gtk/gtk.h>

#include "base/files/directories.h"
#include "base/files/file_system.h"
#include "base/system/clocks.h"
#include "ui/roster/test_roster_window.h"

namespace app {
namespace {

// Two lists of one page, as on the first one.
class entries_view : public roster_window_test_t {
protected:
    entries_view() {
        for (const auto& [name, alias] : {std::pair("Anna", "anna@kl"),
                                          {"Berta", "berta@kl"},
                                          {"Carla", "carla@kl"},
                                          {"Dora", "dora@kl"}}) {
            const auto id = static_cast<uint32_t>(100000001 + items.size());
            items.push_back(test_item(name, id, alias));
            contacts.note_call(alias, id);
            contacts.rename(items.back(), name);
        }
        content.add(grow(scroll_area(column({.spacing = 20}, favorites, recent))));
        contacts.set_favorite({items[0]}, true);
        refresh();
    }
    void refresh() {
        favorites.show(contacts.favorites(), look);
        recent.show(contacts.recent(), look);
    }
    std::string selected() {
        std::string names;
        test_windows().thread.send([&] {
            for (const roster_item_t& item : actions.selected())
                names += std::string(item.name.c_str()) + " ";
        });
        return names;
    }
    roster_items_t items;
    uint32_t look = 1;
    contacts_t contacts{settings, test_windows().thread, [this] { refresh(); }};
    entry_actions_t actions{frame(), contacts, dialogs};
    entries_view_t favorites{entry_place_t::contacts, actions};
    entries_view_t recent{entry_place_t::contacts, actions};
};

// Else "Workshop 12" and "Workshop 13" are both "Worksho...", and he calls the wrong one.
TEST(entry_face, has_room_for_names_below_the_address_field) {
    const entry_face_t face{entry_look_t::rows, entry_place_t::suggestions, {{"arrow_right", 20}}};
    const entry_face_t::parts_t parts = face.parts({380, 38});
    EXPECT_GE(parts.name.width(), 100);
    EXPECT_GE(parts.address.width(), 70); // "123456789"
    EXPECT_LE(parts.address.right, parts.buttons.front().left);
}

TEST(entry_face, tells_only_addresses_that_there_are) {
    roster_item_t near;
    near.address = "192.168.0.20";
    EXPECT_EQ(address_tooltip(near), "192.168.0.20");
    EXPECT_EQ(address_tooltip(test_item("Anna", 123456789)), "123456789");
    EXPECT_EQ(address_tooltip(test_item("Anna", 123456789, "anna@kl")),
              "Kelvane alias: anna@kl\nKelvane ID: 123456789");
}

TEST_F(entries_view, tells_screen_readers_name_address_and_state) {
    relay.states[100000002] = 2;
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Berta, berta@kl, Online");
        desktop.wait_for("Carla, carla@kl, Offline");
        test_windows().thread.send([&] {
            relay.states[100000003] = 2;
            relay.tell_states();
        });
        desktop.wait_for("Carla, carla@kl, Online");
    });
}

TEST_F(entries_view, acts_on_all_that_is_selected_in_several_lists) {
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Berta, berta@kl, Offline");
        desktop.hold_key("ctrl");
        desktop.click("Dora, dora@kl, Offline");
        desktop.release_key("ctrl");
        EXPECT_EQ(selected(), "Dora Berta ");

        desktop.click("Berta, berta@kl, Offline", 3);
        desktop.click("Connect");
        EXPECT_TRUE(eventually([&] { return calls == "+dora@kl berta@kl "; })) << calls;

        // A menu on something else selects that first.
        desktop.click("Carla, carla@kl, Offline", 3);
        desktop.click("Add to Favorites");
        EXPECT_TRUE(eventually([&] { return selected() == "Carla "; }));
        EXPECT_TRUE(contacts.is_favorite(items[2]));
        EXPECT_FALSE(contacts.is_favorite(items[1]));
    });
}

TEST_F(entries_view, stop_waking_a_computer_where_that_has_begun) {
    settings.write(layer_id_t::user, "kl.features.woa", "true");
    const auto wakes = [&](bool on) {
        return eventually([&] {
            bool is_waking = !on;
            test_windows().thread.send([&] { is_waking = actions.is_waking(items[1]); });
            return is_waking == on;
        });
    };
    use_windows([&](test_desktop_t& desktop) {
        for (const auto& [item, on] : {std::pair("Power on", true), {"Cancel", false}}) {
            desktop.click("Berta, berta@kl, Offline", 3);
            desktop.click(item);
            EXPECT_TRUE(wakes(on));
        }
    });
}

// Another window has removed the one that he means, and the next has its place.
TEST_F(entries_view, call_nobody_who_was_not_chosen) {
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Berta, berta@kl, Offline");
        test_windows().thread.send([&] { contacts.remove_recent({items[1]}); });
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Berta, berta@kl, Offline"); }));
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return selected() == "Anna "; })) << selected();
        EXPECT_EQ(calls, "");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return calls == "anna@kl "; })) << calls;
    });
}

// There is room for three, and another window calls somebody new.
TEST_F(entries_view, keeps_a_name_half_typed_below_those_who_come) {
    recent.limit_lines(3);
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Berta, berta@kl, Offline");
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("Ro");
        test_windows().thread.send([&] { contacts.note_call("eva@kl", 100000005); });
        desktop.wait_for("eva@kl, Offline");
        desktop.type("sa");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] {
            string_t name;
            test_windows().thread.send([&] { name = contacts.find("berta@kl")->name; });
            return name == "Rosa";
        }));
    });
}

// Else "Remove selected items" there would mean the one that he has used last.
TEST_F(entries_view, have_no_menu_between_them) {
    use_windows([&](test_desktop_t& desktop) {
        const rect_t row = desktop.wait_for("Berta, berta@kl, Offline").place;
        desktop.click(row.center());
        desktop.click(point_t{row.center().x, row.bottom + 2}, 3);
        sleep_ms(500); // a menu would be there by now
        EXPECT_FALSE(desktop.shows("Copy"));
        EXPECT_EQ(selected(), "Berta ");
    });
}

// "Connect" goes down, and he pulls the pointer away, over "Browse files".
TEST_F(entries_view, do_nothing_where_a_button_is_left) {
    use_windows([&](test_desktop_t& desktop) {
        const rect_t row = desktop.wait_for("Berta, berta@kl, Offline").place;
        const point_t connect = {row.right - 102, row.center().y};
        desktop.move(connect);
        desktop.hold();
        desktop.move(connect + point_t{40, 0});
        desktop.release();
        desktop.click(connect);
        EXPECT_TRUE(eventually([&] { return calls.ends_with("berta@kl "); })) << calls;
        EXPECT_EQ(calls, "berta@kl ");
    });
}

TEST_F(entries_view, reach_more_than_the_screen) {
    use_windows([&](test_desktop_t& desktop) {
        for (const char* const way : {"Browse files", "VPN"}) {
            desktop.click("Berta, berta@kl, Offline", 3);
            desktop.click(way);
        }
        EXPECT_TRUE(eventually([&] { return calls == "berta@kl:10 berta@kl:200 "; })) << calls;
        desktop.click("Berta, berta@kl, Offline", 3);
        desktop.click("Setup TCP-Tunneling");
        desktop.wait_for("Tunnels for berta@kl"); // as a session with her finds them
        desktop.press("Tab");                     // from "Save"
        desktop.press("Return");
    });
}

// A session brings one, in this window or another, and the lists may stay as they are.
TEST_F(entries_view, shows_pictures_that_come_later) {
    const scratch_dir_t home;
    directories_t places;
    places.user_config = home.path();
    dirs_setup(places);
    use_windows([&](test_desktop_t& desktop) {
        const rect_t row = desktop.wait_for("Berta, berta@kl, Offline").place;
        const point_t picture = {row.left + 25, row.center().y};
        EXPECT_NE(desktop.pixel(picture), "#FFFFFF");
        constexpr extent_t size = {50, 36};
        const std::vector<uint8_t> white_pixels(size_t{4} * size.width * size.height, 255);
        EXPECT_TRUE(picture_t(size, white_pixels.data(), 4 * size.width)
                        .save_png(user_config_path("thumbnails", "100000002.png")));
        EXPECT_TRUE(eventually([&] {
            test_windows().thread.send([&] { gtk_widget_queue_draw(recent.gtk()); }); // as when he comes back
            return desktop.pixel(picture) == "#FFFFFF";
        }));
    });
    dirs_setup({});
}

// Else the address field would get that computer, in place of what he has typed.
TEST_F(entries_view, select_nothing_by_a_star) {
    use_windows([&](test_desktop_t& desktop) {
        test_windows().thread.send([&] {
            look = 0; // only big tiles have one
            refresh();
        });
        rect_t tile;
        EXPECT_TRUE(eventually([&] {
            tile = desktop.wait_for("Dora, dora@kl, Offline").place;
            return tile.height() > 100;
        }));
        desktop.click(point_t{tile.right - 17, tile.top + 17});
        EXPECT_TRUE(eventually([&] {
            bool is_favorite = false;
            test_windows().thread.send([&] { is_favorite = contacts.is_favorite(items[3]); });
            return is_favorite;
        }));
        EXPECT_EQ(selected(), "");
    });
}

TEST_F(entries_view, puts_computers_on_the_desktop) {
    const scratch_dir_t desktop_folder;
    directories_t found;
    found.desktop = desktop_folder.path();
    dirs_setup(found);
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Berta, berta@kl, Offline");
        desktop.hold_key("ctrl");
        desktop.click("Dora, dora@kl, Offline");
        desktop.release_key("ctrl");
        desktop.click("Berta, berta@kl, Offline", 3);
        desktop.click("Drop to Desktop");
        for (const char* const file : {"100000002.desktop", "100000004.desktop"})
            EXPECT_TRUE(eventually([&] { return path_exists(desktop_folder / file); })) << file;
    });
    dirs_setup({});
}

} // namespace
} // namespace app
