/*
 * Takes pictures of the first page in its forms: new, full of known and nearby devices, with a
 * column, and with one feature at a time switched off. Settings and a made-up service for nearby
 * devices supply the content, and the fixture repeats most scenes at several widths. The single
 * test goes on with the suggestions and with two other pages, and it relies on the devices that
 * were entered near its start.
 */
#include "ui/main/test_nearby.h"
#include "ui/toolkit/scale.h"
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

// The first page in each of its forms, as wide as the screen allows.
class home_windows : public viewer_windows {
protected:
    home_windows() {
        service_.set_service(&nearby);
        settings.put(layer_id_t::system, "kl.vorlix.boot_addrs", "relay.example:443");
        settings.put(layer_id_t::system, "kl.vorlix.id", "123456789");
    }
    // The body of a destructor runs before the members go, so the service lets go of nearby while
    // it still exists.
    ~home_windows() override { service_.set_service(nullptr); }

    void take_pictures(const std::string& name) {
        for (const int32_t width : {700, 1024, 1920}) {
            // Widths beyond the screen are left out, except for 700, so there is at least one
            // picture. A screen 1280 wide gets those for 700 and 1024.
            if (width > test_screen.width && width > 700)
                continue;
            // The window belongs to the windows' thread, so it is resized there.
            test_windows().thread.send([&] {
                static_cast<page_frame_t&>(window()).window().resize({width - 10, test_screen.height - 40});
            });
            take_picture(name + " " + std::to_string(width));
        }
    }
    void know(uint32_t count) {
        string_t calls, favorites;
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t id = 200000000 + i * 7;
            const char* const name = i % 3 ? "Workshop" : "A computer with quite a long name";
            // The first item reads "200000000,200000000,A computer with quite a long name 0,fav"
            // and the second "200000007,200000007,Workshop 1,". Every third name is long and every
            // fourth item is a favorite, so 40 items make 10 favorites.
            const string_t item = string_format("%u,%u,%s %u,%s", id, id, name, i, i % 4 ? "" : "fav");
            calls.append_separated(item, ";");
            if (i % 4 == 0)
                favorites.append_separated(item, ";");
        }
        settings.write(layer_id_t::user, "kl.roster.items", calls);
        settings.write(layer_id_t::user, "kl.roster.favorites", favorites);
    }

    nearby_service_t nearby;
};

TEST_F(home_windows, forms) {
    use_windows([&](test_desktop_t& desktop) {
        set_relay(vorlix::relay_state_t::connected);
        desktop.wait_for("123 456 789");
        take_pictures("home, new");
        know(40);
        nearby.user = "student";
        nearby.tell({300000001, 300000002, 300000003});
        // The number is 6 * 2^32 + 3 * 2^16, with the parts of the version in bits of their own.
        settings.write(layer_id_t::user, "kl.vorlix.cur_version", "25770000384");      // 6.3.0
        const char* const last = "student, 300000002, pc-300000002, Unknown, Unknown"; // in a narrow window
        scroll_to(desktop, last, "Your Address");
        desktop.wait_for(last);
        take_pictures("home, full");
        for (const std::string look : {"List", "Small Tiles"}) {
            desktop.click(look); // the first one is for those nearby
            take_picture("nearby, " + look);
        }
        settings.write(layer_id_t::user, "kl.roster.adv_view", "false");
        take_pictures("home, with a column");
        // Set back at once, as are the features below, so that a picture differs from the full
        // page in one respect only.
        settings.write(layer_id_t::user, "kl.roster.adv_view", "true");
        for (const char* const feature :
             {"accept", "connect", "unattended", "vpn", "discovery", "favorites"}) {
            const std::string key = "kl.features." + std::string(feature);
            settings.write(layer_id_t::user, key, "false");
            take_pictures("home, without " + std::string(feature));
            settings.write(layer_id_t::user, key, "true");
        }
        const point_t page = desktop.wait_for_window("Kelvane").center();
        for (int i = 0; i < 20; ++i)
            desktop.click(page, 4); // the wheel, back to the top
        const rect_t above = desktop.wait_for("Please enter the address of the remote device.").place;
        // The field is found by its distance from the text above it, scaled like the window
        // itself.
        desktop.click(above.top_left() + point_t{scaled(20), scaled(30)}); // into the field
        // Apart from case this is how "Workshop" begins, the name of 26 of the 40 items entered
        // above.
        desktop.type("wor");
        take_picture("suggestions");
        desktop.press("Escape");
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::welcome); });
        take_pictures("welcome");
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::alias); });
        take_pictures("alias");
    });
}

} // namespace
} // namespace app
