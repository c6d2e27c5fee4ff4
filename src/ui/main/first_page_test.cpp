#include "ui/main/test_main_window.h"
#include "ui/main/test_nearby.h"

namespace app {
namespace {

using first_page = main_window_test_t;

TEST_F(first_page, tells_how_this_computer_is_reached) {
    using enum vorlix::relay_state_t;
    struct row_t {
        vorlix::relay_state_t state;
        result_t last_result;
        const char* alias;
        const char* shows_id; // kl.ui.alias_or_id
        const char* address;
        const char* help;
    };
    constexpr char reached[] = "Your device can be reached at this address.";
    const row_t rows[] = {
        {connecting, result_success, "", "false", "123 456 789", "Connection in progress. Please wait."},
        {connected, result_success, "", "false", "123 456 789", reached},
        {connected, result_success, "anna@kl", "false", "anna@kl", reached},
        {connected, result_success, "anna@kl", "true", "123 456 789", reached},
        {waiting,
         result_timeout,
         "anna@kl",
         "false",
         "anna@kl",
         "Kelvane is not connected to the server.\nPlease check your internet connection."},
        {waiting,
         result_proxy_login_failed,
         "",
         "false",
         "123 456 789",
         "The proxy server of this network wants a valid login.\nPlease enter username and password in the "
         "settings, under \"Connection\"."},
        {failed,
         vorlix_invalid_ver,
         "",
         "false",
         "123 456 789",
         "This Kelvane version is outdated and no longer supported. Please install the latest version."},
        {failed,
         vorlix_client_limit,
         "",
         "false",
         "123 456 789",
         "Kelvane has been closed.\nStatus: vorlix_client_limit"},
    };
    use_windows([&](test_desktop_t& desktop) {
        settings.put(layer_id_t::system, "kl.vorlix.boot_addrs", "relay.example:443");
        settings.put(layer_id_t::system, "kl.vorlix.id", "123456789");
        for (const row_t& row : rows) {
            settings.put(layer_id_t::system, "kl.vorlix.alias", row.alias);
            settings.put(layer_id_t::system, "kl.ui.alias_or_id", row.shows_id);
            const auto state = make_ref<ipc::network_state_t>();
            state->port = 7070;
            state->relay.state = row.state;
            state->relay.last_result = row.last_result;
            set_network(state);
            EXPECT_TRUE(eventually([&] { return desktop.shows(row.address) && desktop.shows(row.help); }))
                << row.address << ": " << row.help;
            // Who can't say the alias on the phone finds the other address, too.
            EXPECT_EQ(desktop.shows("Alternative Kelvane address: 123456789"),
                      std::string(row.address) == "anna@kl");
        }
    });
}

// Else "Connect" would call whom the field still names.
TEST_F(first_page, calls_the_computer_that_is_selected) {
    settings.write(layer_id_t::user, "kl.roster.items", "office@kl,123456789,Office,fav;10.0.0.7,,Workshop,");
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = make_host();
        desktop.wait_for("Remote Device");
        desktop.type("10.0.0.2");
        desktop.press("Escape"); // without a suggestion
        desktop.click("Office, office@kl, Unknown");
        desktop.click("office@kl"); // the field
        desktop.press("ctrl+a");
        desktop.type("10.0.0.2");
        desktop.press("Escape");
        desktop.click("Office, office@kl, Unknown"); // once more
        desktop.click("Connect");
        EXPECT_TRUE(host.hears("call"));
        test_windows().thread.send([&] { EXPECT_TRUE(window().called() == "office@kl"); });
    });
}

// He would be asked whether he lets himself in.
TEST_F(first_page, tells_whose_address_the_own_one_is) {
    settings.put(layer_id_t::system, "kl.vorlix.boot_addrs", "relay.example:443");
    settings.put(layer_id_t::system, "kl.vorlix.id", "123456789");
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Remote Device");
        desktop.type("123456789");
        desktop.press("Escape"); // without a suggestion
        desktop.click("Connect");
        desktop.wait_for("This is the address of your own device.");
        test_windows().thread.send([&] { EXPECT_TRUE(window().called().is_empty()); });
    });
}

// An update has come while he was away: nobody answers the old program, whose window still tells of the call.
TEST_F(first_page, calls_again_where_no_service_could_wake_the_computer) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& asleep = make_host();
        test_windows().thread.send(
            [&] { window().call(session_t::call_t{.address = "123456789", .password = {}}); });
        ASSERT_TRUE(asleep.hears("call"));
        asleep.tell(local::end_t(result_client_offline_wakeable));
        desktop.wait_for("Power on");
        test_other_host_t& next = make_host();
        desktop.click("Power on");
        EXPECT_TRUE(next.hears("call"));
    });
}

TEST_F(first_page, says_when_nobody_is_nearby) {
    nearby_service_t nearby;
    service_.set_service(&nearby);
    nearby.tell({});
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("No Device Found");
        nearby.tell({300000000});
        EXPECT_TRUE(eventually([&] { return !desktop.shows("No Device Found"); }));
    });
    service_.set_service(nullptr);
}

// In a customised build.
TEST_F(first_page, offers_no_password_without_a_page_for_it) {
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Set password...");
        settings.put(layer_id_t::system, "kl.ui.cfg_enable_security", "false");
        test_windows().thread.send([&] { open_again(); });
        EXPECT_TRUE(
            eventually([&] { return desktop.shows("Remote Device") && !desktop.shows("Set password..."); }));
    });
}

// Whatever the relay network says of versions, and whoever closes what.
TEST_F(first_page, leads_to_all_that_it_offers) {
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Remote Device");
        EXPECT_FALSE(desktop.shows("Kelvane Status")); // nobody has said which version is the newest
        settings.write(layer_id_t::user, "kl.vorlix.cur_version", "25769934849"); // 6.2.1
        desktop.wait_for("Your Kelvane version is up to date.");
        settings.write(layer_id_t::user, "kl.vorlix.cur_version", "25769934850");
        desktop.wait_for("Kelvane 6.2.2 is available. Click here to download it.");

        desktop.click("Set password...");
        desktop.wait_for("Settings/Security");
        test_windows().thread.send([&] { window().close_page(main_page_kind_t::settings); });
        desktop.click("Show the new features");
        desktop.wait_for("Flexible Session Recording");
        desktop.type("10.0.0.9"); // whoever types an address gets through
        EXPECT_TRUE(eventually([&] { return desktop.shows("10.0.0.9"); }));
        test_windows().thread.send([&] { window().close_page(main_page_kind_t::welcome); });
        desktop.wait_for("Remote Device");
    });
}

} // namespace
} // namespace app
