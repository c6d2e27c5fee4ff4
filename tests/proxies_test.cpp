#include <gtest/gtest.h>

#include "desktop/test_bus.h"
#include "test_people.h"

// The way to the relay from a house whose computers reach nothing but its proxies.
namespace app {
namespace {

struct house_t {
    house_t() {
        test_machine_t::join(gate, "10.1.0.1", person.machine, "10.1.0.2");
        gate.output("ip address add 10.0.0.1 dev lo");
        relay.emplace(gate.start(
            {.arguments = {
                 "sh", "-c", "exec relay_server /tmp/relay 10.0.0.1:443 </dev/null >/tmp/settings"}}));
        EXPECT_TRUE(eventually([&] { return read_file(gate.file("/tmp/settings")).ends_with("\n\n"); }));
        write_file(person.machine.file("/tmp/settings"), read_file(gate.file("/tmp/settings")));
        person.machine.output("cp /tmp/settings ~/.kelvane/system.conf", test_machine_t::anna);
    }
    child_process_t start_proxy(const std::string& port, const std::string& more = "") const {
        const std::string file = "/tmp/proxy" + port;
        write_file(gate.file(file), "Listen 10.1.0.1\nPort " + port + "\n" + more);
        return gate.start({.arguments = {"tinyproxy", "-d", "-c", file}});
    }
    void set_in_gnome(const std::string& proxy) const {
        const std::string folder = "/home/anna/.config/glib-2.0/settings";
        person.machine.output("mkdir -p " + folder, test_machine_t::anna);
        write_file(person.machine.file(folder + "/keyfile"), "[system/proxy]\n" + proxy);
    }
    void name_in_gnome(const std::string& port) const {
        set_in_gnome("mode='manual'\n[system/proxy/http]\nhost='10.1.0.1'\nport=" + port + "\n");
    }
    child_process_t open_window(const std::vector<std::string>& more) const {
        std::vector<std::string> environment = person.environment();
        environment.insert(environment.end(), more.begin(), more.end());
        return person.machine.start(
            {.arguments = {PROGRAM}, .environment = environment, .user_id = test_machine_t::anna});
    }
    bool is_online() const { return person.desktop.shows("Your device can be reached at this address."); }

    test_machine_t gate;
    person_t person;
    std::optional<child_process_t> relay;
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

TEST_F(proxies, are_those_of_a_pac_file) {
    const house_t house;
    const child_process_t proxy = house.start_proxy("3128");
    write_file(house.person.machine.file("/tmp/proxy.pac"),
               "function FindProxyForURL(url, host) { return 'PROXY 10.1.0.1:' + (3000 + 128); }\n");
    house.set_in_gnome("mode='auto'\nautoconfig-url='file:///tmp/proxy.pac'\n");
    const child_process_t window = house.person.start(
        {"env", "XDG_CURRENT_DESKTOP=GNOME", "GSETTINGS_BACKEND=keyfile", "dbus-run-session", PROGRAM});
    EXPECT_TRUE(eventually([&] { return house.is_online(); }));
}

// Nobody has told the computer's own service: it hears of them from who sits there, and keeps them. A login
// is the administrator's.
TEST_F(proxies, lead_also_the_service_of_the_whole_computer) {
    const house_t house;
    const child_process_t proxy = house.start_proxy("3128", "BasicAuth me secret\n");
    const test_machine_t& machine = house.person.machine;
    const child_process_t login_manager =
        machine.run([&] { run_login_manager(house.person.desktop.display()); });
    std::string bus;
    ASSERT_TRUE(eventually([&] { return (bus = read_file(machine.file("/tmp/bus"))) != ""; }));
    machine.output(
        "mkdir /etc/kelvane; cp /tmp/settings /etc/kelvane/system.conf; rm ~anna/.kelvane/system.conf; "
        "printf 'kl.vorlix.proxy.auth=true\nkl.vorlix.proxy.user=me\nkl.vorlix.proxy.pass_plain=secret\n' "
        ">>/etc/kelvane/system.conf");
    const auto is_online = [&] { return machine.output("kelvane --get-status") == "online"; };
    const auto start_service = [&] {
        return machine.start(
            {.arguments = {PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus}});
    };
    std::optional<child_process_t> service(start_service());
    {
        const auto window = house.open_window({"http_proxy=http://10.1.0.1:3128"});
        EXPECT_TRUE(eventually(is_online));
    }
    service.reset();
    service.emplace(start_service());
    EXPECT_TRUE(eventually(is_online)); // before anybody has logged in
}

} // namespace
} // namespace app
