#include <atomic>

#include "base/system/clocks.h"
#include "roster/wake_group.h"
#include "ui/settings/test_settings.h"

namespace app {
namespace {

// Keeps the wake group as the service does, or refuses each change.
class test_wake_service_t final : public packet_sender_t {
public:
    explicit test_wake_service_t(config_store_t& settings) : settings_(settings) {}

    void send(const packet_t& record) override {
        if (!record.is<ipc::change_wake_group_t>() || is_dying.exchange(false))
            return;
        const auto& change = static_cast<const ipc::change_wake_group_t&>(record);
        const auto answer = make_ref<ipc::wake_group_changed_t>();
        answer->result = result;
        if (result.is_success()) {
            array_t<uint32_t> ids;
            wake_group_parse(settings_.read("kl.wol.group_sync")->text, ids);
            for (const uint32_t id : change.removed)
                ids.remove(id);
            for (const uint32_t id : change.added)
                ids.push(id);
            settings_.write(layer_id_t::system, "kl.wol.group_sync", wake_group_text(ids));
        }
        handlers_.deliver(answer);
    }
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t handler) override { handlers_.add(std::move(handler)); }
    void remove_handler(uint8_t type) override { handlers_.remove(type); }

    result_t result = result_success;   // for the windows' thread
    std::atomic<bool> is_dying = false; // it gets one more change, and answers nothing

private:
    config_store_t& settings_;
    record_handler_table_t handlers_;
};

using wol_page = settings_test_t;

TEST_F(wol_page, edits_the_computers_that_may_wake_this_one) {
    show(settings_number::wake_on_lan);
    test_wake_service_t wake_service(*store), next_service(*store);
    service_.set_service(&wake_service);
    store->write(layer_id_t::system, "kl.wol.group_sync", "5;6");
    const auto has = [&](const char* ids) {
        return eventually([&] { return store->read("kl.wol.group_sync")->text == ids; });
    };
    const auto answer_with = [&](result_t result) {
        test_windows().thread.send([&] { wake_service.result = result; });
    };
    use_windows([&](test_desktop_t& desktop) {
        const auto write = [&](const char* text) {
            desktop.press("ctrl+a");
            desktop.type(text);
            desktop.press("Return");
        };
        const auto edit = [&](const char* id) {
            desktop.click(id);
            desktop.press("F2");
        };
        desktop.click("Enabled for the following devices only");
        desktop.click("Add an address");
        write("123 456 789");
        EXPECT_TRUE(has("5;6;123456789"));
        edit("6");
        write("#1F"); // in its place
        EXPECT_TRUE(has("5;123456789;31"));
        edit("5");
        write("nobody");
        EXPECT_TRUE(has("123456789;31"));

        store->write(layer_id_t::system, "kl.wol.group_sync", "77"); // by another window
        desktop.wait_for("77");
        desktop.click("77");
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("78"); // half written, when that one has another change
        store->write(layer_id_t::system, "kl.wol.group_sync", "77;80");
        for (int turn = 0; turn < 3; ++turn)
            test_windows().thread.send([] {});
        desktop.press("Return");
        EXPECT_TRUE(has("80;78"));
        store->write(layer_id_t::system, "kl.wol.group_sync", "77");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("78"); }));
        answer_with(result_relay_offline);
        desktop.click("77");
        desktop.click("Remove the selected address");
        desktop.wait_for("Kelvane is not connected to the server.\nPlease check your internet connection.");
        desktop.wait_for("77");
        answer_with(result_proxy_login_failed);
        desktop.click("77");
        desktop.click("Remove the selected address");
        desktop.wait_for("The proxy server of this network wants a valid login.\nPlease enter username and "
                         "password in the settings, under \"Connection\".");
        answer_with(vorlix_client_limit);
        desktop.click("77");
        desktop.click("Remove the selected address");
        desktop.wait_for("There is no room for more entries.\n(vorlix_client_limit)");
        wake_service.is_dying = true;
        desktop.click("77");
        desktop.click("Remove the selected address");
        EXPECT_TRUE(eventually([&] { return !wake_service.is_dying; }));
        EXPECT_TRUE(eventually([&] { return !desktop.shows("There is no room for more entries."); }));
        EXPECT_FALSE(desktop.shows("77"));
        service_.set_service(nullptr);
        service_.set_service(&next_service);
        desktop.wait_for("Kelvane is not connected to the server.\nPlease check your internet connection.");
        desktop.wait_for("77");
    });
    test_windows().thread.send([&] { close(); });
    service_.set_service(nullptr);
}

TEST_F(wol_page, shows_a_user_without_rights_what_holds) {
    show(settings_number::wake_on_lan, installation_t::of_computer);
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Unlock Wake-On-LAN Settings ...");
        desktop.click("Disabled");
        sleep_ms(500);
    });
    EXPECT_EQ(store->read_uint32("kl.wol.mode"), 1u);
}

} // namespace
} // namespace app
