#include <gtest/gtest.h>

#include "test_people.h"

// The way to the relay from a house whose computers reach nothing but its proxies.
namespace app {
namespace {

struct house_t {
    house_t() {
        test_machine_t::join(gate_, "10.1.0.1", person_.machine, "10.1.0.2");
        gate_.output("ip address add 10.0.0.1 dev lo");
        relay_.emplace(gate_.start(
            {.arguments = {
                 "sh", "-c", "exec " RELAY_SERVER " /tmp/relay 10.0.0.1:443 </dev/null >/tmp/settings"}}));
        EXPECT_TRUE(eventually([&] { return read_file(gate_.file("/tmp/settings")).ends_with("\n\n"); }));
        write_file(person_.machine.file("/tmp/settings"), read_file(gate_.file("/tmp/settings")));
        person_.machine.output("cp /tmp/settings ~/.kelvane/system.conf", test_machine_t::anna);
    }
    child_process_t start_proxy(const std::string& port, const std::string& more = "") const {
        const std::string file = "/tmp/proxy" + port;
        write_file(gate_.file(file), "Listen 10.1.0.1\nPort " + port + "\n" + more);
        return gate_.start({.arguments = {"tinyproxy", "-d", "-c", file}});
    }
    void name_in_gnome(const std::string& port) const {
        person_.machine.output("mkdir -p ~/.config/glib-2.0/settings; printf '"
                               "[system/proxy]\\nmode='\"'manual'\"'\\n"
                               "[system/proxy/http]\\nhost='\"'10.1.0.1'\"'\\nport=" +
                                   port + "\\n' >~/.config/glib-2.0/settings/keyfile",
                               test_machine_t::anna);
    }
    child_process_t open_window(const std::vector<std::string>& more) const {
        std::vector<std::string> environment = person_.environment();
        environment.insert(environment.end(), more.begin(), more.end());
        return person_.machine.start(
            {.arguments = {PROGRAM}, .environment = environment, .user_id = test_machine_t::anna});
    }
    bool is_online() const { return person_.desktop.shows("Your device can be reached at this address."); }

    test_machine_t gate_;
    person_t person_;
    std::optional<child_process_t> relay_;
};

using proxies = machines_test_t;

TEST_F(proxies, are_those_of_the_desktop_and_of_the_environment) {
    const house_t house;
    std::optional<child_process_t> proxy(house.start_proxy("3128"));
    house.name_in_gnome("3128");
    const auto window = house.open_window({"XDG_CURRENT_DESKTOP=GNOME", "GSETTINGS_BACKEND=keyfile"});
    EXPECT_TRUE(eventually([&] { return house.is_online(); }));

    proxy.reset();
    EXPECT_TRUE(eventually([&] { return !house.is_online(); }));
    proxy.emplace(house.start_proxy("3129"));
    house.name_in_gnome("3129");
    EXPECT_TRUE(eventually([&] { return house.is_online(); }));
}

TEST_F(proxies, get_the_login_that_the_environment_has) {
    const house_t house;
    const child_process_t proxy = house.start_proxy("3128", "BasicAuth me secret\n");
    const auto window = house.open_window({"http_proxy=http://me:secret@10.1.0.1:3128"});
    EXPECT_TRUE(eventually([&] { return house.is_online(); }));
}

} // namespace
} // namespace app
