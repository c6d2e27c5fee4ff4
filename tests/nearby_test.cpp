// Whom an address names, who is nearby, and how a computer is switched on that isn't there.

#include <gtest/gtest.h>

#include "base/files/directories.h"
#include "base/net/host.h"
#include "base/system/platform.h"
#include "net/fragments.h"
#include "net/test_switch.h"
#include "relay/test_relay.h"
#include "roster/addresses.h"
#include "roster/discovery_message.h"
#include "roster/identity_reporter.h"
#include "roster/neighbours.h"
#include "roster/wake_group.h"
#include "session/service/service_records.h"
#include "test_people.h"
#include "test_window.h"

namespace app {
namespace {

using vorlix::connect_target_t;
using vorlix::relay_process_t;

// A window with its service, and the lookup of addresses on top of them. Additional settings are
// appended as they are, so each must bring its own line end.
struct computer_t final : test_window_t {
    explicit computer_t(const relay_process_t& relay, const char* more_settings = "")
        : test_window_t(relay.settings() + "kl.vorlix.listen_socket=0\n" + more_settings) {
        addresses.emplace(service, ui);
    }

    // Asks and waits, and gives the answer as one line of result, number, alias and flags. Where
    // there is no alias two blanks follow each other, as in "vorlix_success 100000001  3". If no
    // answer comes in time, the test fails and the text is "nothing".
    std::string look_up(const string_t& address) {
        std::optional<std::string> found;
        // The handle is kept until the wait is over, and is destroyed before the variable that its
        // callback writes to.
        const auto question = addresses->look_up(address, [&](result_t result, const connect_target_t& who) {
            found = string_format("%S %u %S %u", result.to_string(), who.id, who.alias, who.flags).view();
        });
        EXPECT_TRUE(comes_true([&] { return found.has_value(); }));
        return found.value_or("nothing");
    }

    // Built from the service and the ui of the base class, and as a member of the derived one
    // destroyed before them.
    std::optional<addresses_t> addresses;
};

// The folder is declared first because the relay is constructed with a path in it and must not
// outlive it.
struct nearby : testing::Test {
    nearby() { log_nowhere(); }

    const scratch_dir_t folder;
    relay_process_t relay{folder / "relay"};
};

TEST_F(nearby, tells_whom_an_address_names) {
    computer_t office(relay);
    // A known number, an unknown number and an unknown alias come first, each with a result of its
    // own. An IP address and an empty text name nobody here and share one result.
    EXPECT_EQ(office.look_up("100000001"), "vorlix_success 100000001  3");
    EXPECT_EQ(office.look_up("100000009"), "vorlix_invalid_cid 0  0");
    EXPECT_EQ(office.look_up("nobody@kl"), "vorlix_invalid_alias 0  0");
    EXPECT_EQ(office.look_up("10.0.0.1"), "result_invalid_address 0  0");
    EXPECT_EQ(office.look_up(""), "result_invalid_address 0  0");
    bool is_told = false;
    // Holds the answer back, so that the question is still open when the service is killed. Only
    // after the relay has been set to answer again does the service return; a callback then shows
    // that the question has outlived the service it was first put to.
    relay.command("on 7 nothing");
    const auto question = office.addresses->look_up("100000001", [&](auto, const auto&) { is_told = true; });
    office.look_after();
    office.kill_service();
    relay.command("on 7 well");
    office.start_service(); // which is asked again
    EXPECT_TRUE(office.comes_true([&] { return is_told; }));
    relay.kill();
    EXPECT_TRUE(eventually([&] { // who asks before it is noticed has his question cut off
        return office.look_up("100000001") == "result_relay_offline 0  0";
    }));
}

// As when somebody copies a page of one address book into another.
TEST_F(nearby, tells_whom_all_of_a_page_are) {
    computer_t office(relay);
    // One complete lookup comes first, so that the way to the relay is known to work before the
    // many are sent.
    EXPECT_EQ(office.look_up("100000001"), "vorlix_success 100000001  3");
    relay.command("on 6 late 300"); // so that all of them wait at once
    constexpr uint32_t count = 250;
    // Counts successes only: a single refused question keeps the sum below 250, and the test fails
    // with the number reached.
    uint32_t known = 0;
    // Holds all the handles until the end of the test, while their answers are awaited together.
    std::vector<std::unique_ptr<addresses_t::question_t>> questions;
    for (uint32_t i = 0; i < count; ++i)
        questions.push_back(office.addresses->look_up(
            "100000001", [&](result_t result, const auto& /*who*/) { known += result.is_success(); }));
    EXPECT_TRUE(office.comes_true([&] { return known == count; })) << known;
}

// As one that has just been started, and that all computers ask at once.
TEST_F(nearby, goes_on_with_its_search_where_the_relay_refuses_the_key) {
    computer_t office(relay);
    neighbours_t neighbours(office.service, office.ui);
    const auto watch = neighbours.watch([] {});
    // The search must be on before the relay begins to refuse, because the test is about keeping
    // it on, not about starting it.
    EXPECT_TRUE(office.comes_true([&] { return neighbours.is_on(); }));
    // Set before the hangup, so that the refusal meets the question for the key that follows the
    // new connection.
    relay.command("on 44 refuse 27");
    relay.command("to all hangup");
    for (int i = 0; i < 2; ++i) // the second answer comes behind that about the key
        EXPECT_TRUE(eventually([&] { return office.look_up("100000001") == "vorlix_success 100000001  3"; }));
    EXPECT_TRUE(neighbours.is_on());
}

// Through the devices of an account, where wake-on-LAN is switched off.
TEST_F(nearby, wakes_in_the_ways_that_are_on) {
    array_t<network_interface_t> interfaces;
    network_interfaces_enumerate(interfaces);
    // Without a hardware address there is nothing a computer could be woken by. The condition also
    // holds for an empty list, so a machine without interfaces skips the test too.
    if (std::ranges::all_of(interfaces, [](const auto& one) { return one.hardware_address.is_zero(); }))
        GTEST_SKIP() << "needs a network card";
    computer_t home(relay);
    // The service has to have noted how this computer is woken before it is killed; afterwards
    // nobody could tell the relay.
    EXPECT_TRUE(home.comes_true(
        [&] { return home.system_settings().find("kl.wol.mac_hash=") != std::string::npos; }));
    home.kill_service();
    // Starts to wake the computer 100000001, gives the waking a second, runs what is to happen
    // meanwhile and returns the result as text.
    const auto wake = [](computer_t& by, const callable_t<void()>& meanwhile) {
        std::optional<std::string> end;
        const auto waking = by.addresses->wake(
            "100000001", [&](result_t result, const auto& /*who*/) { end = result.to_string().view(); });
        // A hundred turns of at least 10 ms. Without them the computer could be back before the
        // waking has properly begun, and the success would prove little.
        for (int i = 0; i < 100; ++i) {
            by.look_after();
            sleep_ms(10);
        }
        meanwhile();
        EXPECT_TRUE(by.comes_true([&] { return end.has_value(); }));
        return end.value_or("nothing");
    };
    // This one comes first because it leaves the other computer off, as the second case needs it:
    // there the service returns during the waking, which then ends in success.
    computer_t without(relay, "kl.features.wol=false\n");
    EXPECT_EQ(wake(without, [] {}), "result_wol_not_supported");
    computer_t office(relay, "kl.features.wol=false\nkl.features.woa=true\n");
    EXPECT_EQ(wake(office, [&] { home.start_service(); }), "vorlix_success");
}

// Computers with a relay, to which each has a line of its own: so that one is their default route.
struct connected_computers_t {
    explicit connected_computers_t(size_t count) : machines(count) {
        relay.output("ip address add 10.9.9.9 dev lo");
        // Must exist before the server starts, which reads its commands from it; tests write to it
        // later with echo.
        relay.output("mkfifo /tmp/commands");
        server.emplace(relay.start(
            {.arguments = {
                 "sh", "-c", "exec relay_server /tmp/relay 10.9.9.9 <>/tmp/commands >/tmp/settings"}}));
        // The settings end with an empty line. Windows are started with a copy of them, so a
        // half-written file would spoil each of them.
        EXPECT_TRUE(eventually([&] { return settings().ends_with("\n\n"); }));
        for (size_t i = 0; i < count; ++i) {
            const std::string line = "10.9." + std::to_string(i) + ".";
            test_machine_t::join(relay, line + "1", machines[i], line + "2");
            machines[i].output("ip route add default via " + line + "1; hostname " + name(i) + "-pc");
        }
    }
    std::string settings() const { return read_file(relay.file("/tmp/settings")); }
    // One letter for each computer, a for 0, b for 1; shows() builds the expected host names from
    // the same letters.
    static std::string name(size_t i) { return std::string(1, static_cast<char>('a' + i)); }

    // A window there, which tells in /tmp/found whom it shows.
    child_process_t show_neighbours(size_t i) const {
        // The settings are read here, outside the machine, where the path of the relay's file is
        // valid, and are carried in by value.
        return machines[i].run([i, settings = settings()] {
            log_nowhere();
            // Four bytes a pixel make 400 bytes a row. The others get it smaller, as 56x28, which
            // keeps the proportion of two to one.
            const picture_t picture(extent_t{100, 50}, std::vector<uint8_t>(100 * 50 * 4, 200).data(), 400);
            // The folders have to be set before user_config_path() is asked for the picture's
            // place.
            directories_t folders;
            folders.user_config = "/root";
            dirs_setup(folders);
            EXPECT_TRUE(picture.save_png(user_config_path("user.png")));
            test_window_t window(settings);
            // Name and picture are settled before the reporter below is made, so that it finds
            // them from its start.
            window.settings.write(layer_id_t::user, "kl.privacy.name.show", "2");
            window.settings.write(layer_id_t::user, "kl.privacy.name", name(i));
            window.settings.write(layer_id_t::user, "kl.privacy.image.show", "2");
            // Declared before the reporter, which is given its workers, and therefore destroyed
            // after it.
            worker_pool_t pool(1);
            pool.start();
            const identity_reporter_t identity(window.service, window.settings, pool.workers());
            neighbours_t neighbours(window.service, window.ui);
            const auto watch = neighbours.watch([&] {
                // The set sorts the lines, so the file doesn't depend on the order in which the
                // neighbours were found. Equal lines would become one.
                std::set<std::string> lines;
                for (const neighbour_t& one : neighbours.list()) {
                    const extent_t size = one.picture.size();
                    lines.insert(std::string(string_format("%S %S %S %ix%i",
                                                           one.item.name,
                                                           one.computer,
                                                           os_name(one.system),
                                                           size.width,
                                                           size.height)
                                                 .view()));
                }
                std::string text = neighbours.is_on() ? "on\n" : "off\n";
                for (const std::string& line : lines)
                    text += line + "\n";
                // The file is written under another name and then renamed, which replaces the old
                // one in a single step: a reader finds either the old list or the new one, not a
                // part.
                write_file("/tmp/found.new", text);
                std::filesystem::rename("/tmp/found.new", "/tmp/found");
            });
            // Runs until the process is ended from outside; the caller holds the handle for as
            // long as the computer is to be seen.
            while (true) {
                window.look_after();
                sleep_ms(20);
            }
        });
    }
    // Compares the whole file, so a neighbour too many fails as well as a missing one. The letters
    // must be in alphabetical order, as the lines are sorted: "bc" expects "on", then the line of
    // b, then that of c. The result is also returned, so that a test can stop where going on makes
    // no sense.
    bool shows(size_t i, const std::string& names) const {
        std::string expected = "on\n";
        for (const char who : names)
            expected += std::string(1, who) + " " + who + "-pc Linux 56x28\n";
        const std::string file = machines[i].file("/tmp/found");
        const bool is_so = eventually([&] { return read_file(file) == expected; });
        EXPECT_TRUE(is_so) << name(i) << " shows " << read_file(file);
        return is_so;
    }

    test_machine_t relay;
    // Declared after the relay's machine, so that the server ends before the machine it runs in.
    std::optional<child_process_t> server;
    std::vector<test_machine_t> machines;
};

TEST_F(machines_test_t, shows_who_is_in_its_networks) {
    // Computer a is in both networks, b only in the first, c only in the second. So a has to show
    // both, while b and c must not see each other although both are connected to the same relay.
    vorlix::test_switch_t office("10.1.0."), workshop("10.2.0.");
    const connected_computers_t computers(3);
    const auto& [a, b, c] = std::tie(computers.machines[0], computers.machines[1], computers.machines[2]);
    office.join(a);
    workshop.join(a);
    office.join(b);
    workshop.join(c);
    std::vector<child_process_t> windows;
    // The time is only recorded with the test's result; no limit is set for it.
    const auto begin = std::chrono::steady_clock::now();
    for (size_t i = 0; i < 3; ++i)
        windows.push_back(computers.show_neighbours(i));
    EXPECT_TRUE(computers.shows(0, "bc"));
    EXPECT_TRUE(computers.shows(1, "a"));
    EXPECT_TRUE(computers.shows(2, "a"));
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin; // and their start
    RecordProperty("seconds", std::to_string(time.count()));

    office.unplug(b); // into the other one
    workshop.join(b);
    // In the second network b meets c for the first time, and a again, which is there as well.
    EXPECT_TRUE(computers.shows(1, "ac"));

    // Kills the processes of c without giving them a chance to take their leave. Only the hangup,
    // after which the others connect and search again, makes c vanish from the list of b.
    c.output("kill -KILL -1"); // which nobody notices before he looks again
    computers.relay.output("echo to all hangup >/tmp/commands");
    EXPECT_TRUE(computers.shows(1, "a"));
}

// Somebody with the relay network's key invents computers, whose names and pictures change all the time.
// INVENTED tells how many datagrams he sends.
TEST_F(machines_test_t, goes_on_among_invented_computers) {
    vorlix::test_switch_t office("10.1.0.");
    const connected_computers_t computers(2);
    const test_machine_t stranger;
    for (const test_machine_t* const machine : {&computers.machines[0], &computers.machines[1], &stranger})
        office.join(*machine);
    const child_process_t windows[] = {computers.show_neighbours(0), computers.show_neighbours(1)};
    ASSERT_TRUE(computers.shows(0, "b"));
    // With the relay's own key the invented datagrams are sealed as real ones are, so they are not
    // dropped for a wrong seal.
    const std::string key = read_file(computers.relay.file("/tmp/relay/texts/discovery.key"));
    // The identifier of the network is taken from the settings of a running window, without file
    // name and line end. An empty one would make the datagrams belong to no network, and the flood
    // would test nothing.
    const std::string network_id = computers.machines[0].output(
        "grep -h network_id= /tmp/test_*/system.conf | cut -d= -f2 | tr -d '\\n'");
    ASSERT_NE(network_id, "");
    child_process_t flood = stranger.run([&] {
        const scratch_dir_t folder;
        const discovery_seal_t seal(key.c_str());
        const vorlix::fragment_assembler_t fragments(8192);
        const vorlix::test_peer_t socket("0.0.0.0");
        // Noise hardly shrinks when it is packed as PNG, so the picture stays large: 100 x 100
        // pixels of four bytes are 40,000 bytes.
        std::vector<uint8_t> noise(400 * 100);
        for (uint8_t& byte : noise)
            byte = static_cast<uint8_t>(std::rand());
        const picture_t picture(extent_t{100, 100}, noise.data(), 400);
        EXPECT_TRUE(picture.save_png(folder / "user.png"));
        discovery_datagram_t datagram;
        datagram.network_id = network_id.c_str();
        datagram.sender.picture = blob_t(bytes_of(read_file(folder / "user.png")));
        const char* const wanted = std::getenv("INVENTED");
        // 5000 unless the environment says otherwise. More than 3000 are needed for a computer to
        // change its name.
        const int count = wanted ? std::atoi(wanted) : 5000;
        for (int i = 0; i < count; ++i) {
            // Numbers go from 1000 to 3999 and begin again: datagram 3000 comes from computer
            // 1000, like the first, but with the user name "3000" instead of "0".
            datagram.sender.id = 1000 + i % 3000;
            datagram.sender.user = string_format("%u", i);
            for (const blob_t& part : fragments.split(seal.close(datagram)))
                socket.send({ipv4_t(10, 1, 0, 1), 50001},
                            std::string(reinterpret_cast<const char*>(part.data()), part.size()));
        }
    });
    // The flood must be over, and its own expectations met, before anything is counted.
    EXPECT_EQ(flood.wait(), 0);
    const std::string shown = computers.machines[0].file("/tmp/found");
    const auto lines = [&] {
        const std::string text = read_file(shown);
        // Gives 0 as long as the real neighbour b is missing, so a long list doesn't count if it
        // has pushed him out. Otherwise the first line, which says that the search is on, is
        // counted along.
        return text.find("\nb b-pc Linux 56x28\n") == text.npos ? 0 : std::ranges::count(text, '\n');
    };
    EXPECT_TRUE(eventually([&] { return lines() > 100; })) << read_file(shown);
    // The line "on" and at most 1000 neighbours, though 3000 different ones have been invented.
    EXPECT_LE(lines(), 1001);
    EXPECT_TRUE(computers.shows(1, "a"));
}

// A computer in an office, which is off, with another one beside it; and somebody at home.
struct sleeping_host_t {
    sleeping_host_t() {
        relay.output("ip address add 10.9.9.9 dev lo");
        server.emplace(relay.start(
            {.arguments = {"sh", "-c", "exec relay_server /tmp/relay 10.9.9.9 </dev/null >/tmp/settings"}}));
        test_machine_t::join(relay, "10.1.0.1", viewer.machine, "10.1.0.2");
        viewer.machine.output("ip route add default via 10.1.0.1");
        // Joining returns the address that the relay got in the office, through which the other
        // two reach everything else.
        const std::string gateway = office.join(relay);
        EXPECT_TRUE(eventually([&] { return settings().ends_with("\n\n"); }));
        for (const test_machine_t* const machine : {&host.machine, &neighbour}) {
            office.join(*machine);
            machine->output("ip route add default via " + gateway);
        }
        for (const person_t* const person : {&viewer, &host}) {
            write_file(person->machine.file("/tmp/settings"), settings());
            person->machine.output("mkdir ~/.kelvane; cp /tmp/settings ~/.kelvane/system.conf",
                                   test_machine_t::anna);
        }
        host.open_window();
        address = host.own_address();
        // Closing the host earlier would leave the relay without the means to have it woken.
        EXPECT_TRUE(eventually([&] { // the relay knows how it is woken
            return host.machine.output("grep mac_hash= ~/.kelvane/system.conf", test_machine_t::anna) != "";
        }));
        host.close_window();
        // Closing the window is not enough, as the service goes on without it. The machine itself
        // stays up, which lets the listener run in it.
        host.send("KILL", "--local-service");
        set_neighbour(true);
        listener.emplace(host.machine.run([] {
            array_t<network_interface_t> interfaces;
            network_interfaces_enumerate(interfaces);
            const auto mac = interfaces.first().hardware_address.bytes;
            // A wake-on-LAN packet is six bytes of FF and then the hardware address sixteen times:
            // with an address of six bytes, 6 + 16 * 6 = 102 bytes.
            std::string packet(6, '\xFF');
            for (int copy = 0; copy < 16; ++copy)
                packet.append(mac.begin(), mac.end());
            vorlix::test_peer_t port("0.0.0.0", 9);
            while (true) {
                // Only a packet that agrees byte for byte counts. The stream is closed at once, so
                // each x is in the file before the next packet is received.
                if (port.receive() == packet)
                    std::ofstream("/tmp/woken", std::ios::app) << "x";
            }
        }));
    }
    std::string settings() const { return read_file(relay.file("/tmp/settings")); }
    // Any earlier service is ended first, so a call with true starts a new one. It returns only
    // when the new one is connected to the relay.
    void set_neighbour(bool is_there) {
        neighbours_service.reset();
        if (!is_there)
            return;
        neighbours_service.emplace(neighbour.run([settings = settings()] {
            log_nowhere();
            test_window_t window(settings);
            // The connection to the relay is the sign that this computer can be asked to wake
            // another.
            window.service.add_handler(record_handler<ipc::network_state_t>([](const auto& state) {
                if (state->relay.state == vorlix::relay_state_t::connected)
                    write_file("/tmp/online", "yes");
            }));
            while (true) {
                window.look_after();
                sleep_ms(100);
            }
        }));
        const std::string sign = neighbour.file("/tmp/online");
        // remove() returns true only when there was a file, so the same call waits for the sign
        // and clears it for the next time.
        EXPECT_TRUE(eventually([&] { return std::filesystem::remove(sign); }));
    }
    // One byte stands for one packet, so the length of the file is their number.
    size_t packets() const { return read_file(host.machine.file("/tmp/woken")).size(); }

    test_machine_t relay, neighbour;
    vorlix::test_switch_t office{"10.2.0."};
    person_t viewer, host;
    // Declared last, so that these processes end before the machines and the switch they use are
    // destroyed.
    std::optional<child_process_t> server, neighbours_service, listener;
    std::string address;
};

TEST_F(machines_test_t, switches_on_a_computer_and_shows_it) {
    sleeping_host_t trial;
    const auto& [viewer, host] = std::tie(trial.viewer, trial.host);
    trial.viewer.open_window();
    // Waits until the viewer has an address itself, before it calls anybody.
    trial.viewer.own_address();
    trial.viewer.call(trial.address);
    viewer.desktop.click("Power on");
    viewer.desktop.wait_for("Please wait while the remote device is being switched on.");
    EXPECT_TRUE(eventually([&] { return trial.packets() > 0; }));
    viewer.desktop.click("Cancel");
    // Keeps the number of packets at rest, against which the last attempt is measured.
    size_t before = 0;
    EXPECT_TRUE(eventually([&] { // but for those that are on their way
        before = trial.packets();
        // Six seconds without another packet show that cancelling has stopped the sending. If one
        // still came, the next try compares with the new number.
        sleep_ms(6000);
        return trial.packets() == before;
    }));

    // Without a running computer beside the host nobody can send the packet into its network, and
    // the viewer has to be told so.
    trial.set_neighbour(false);
    trial.viewer.call(trial.address);
    viewer.desktop.click("Power on");
    viewer.desktop.wait_for("Could not find a device to start Wake-On-LAN.");
    viewer.desktop.click("OK");

    trial.set_neighbour(true);
    trial.viewer.call(trial.address);
    viewer.desktop.click("Power on");
    // Earlier packets are still in the file, so it has to grow beyond the number noted above.
    EXPECT_TRUE(eventually([&] { return trial.packets() > before; }));
    // Opening the window stands for the computer starting up. The viewer doesn't call again: the
    // waiting call has to go on by itself.
    trial.host.open_window();
    host.desktop.click("Accept");
    viewer.wait_until_in();
}

// The relay hears how this computer is woken, whenever it can be reached.
TEST_F(machines_test_t, tells_a_late_relay_how_it_is_woken) {
    const test_machine_t machine;
    vorlix::test_switch_t office("10.0.0.");
    office.join(machine);
    child_process_t test = machine.run([] {
        log_nowhere();
        // Started once only to learn its address and settings, then stopped. The later start takes
        // the same folder and the same address, so the settings given to the window still hold.
        std::optional<relay_process_t> relay(std::in_place, "/tmp/relay");
        const std::string address = relay->address();
        const std::string settings = relay->settings() + "kl.wol.mode=2\nkl.wol.group_sync=7;#1F\n";
        relay.reset();
        test_window_t window(settings);
        // Gives the service a second in which it finds no relay, so that its report has to be made
        // later.
        sleep_ms(1000);
        relay.emplace("/tmp/relay", std::vector{address});
        const auto has = [&](const char* line) {
            return window.comes_true(
                [&] { return window.system_settings().find(line) != std::string::npos; });
        };
        EXPECT_TRUE(has("kl.wol.mac_hash="));

        // Two windows change the group, each without knowing of the other's change.
        std::vector<std::string> answers;
        // Only failures are collected, in the order in which they come; successes are seen from
        // the settings instead.
        wake_group_t group(window.service, window.settings, window.ui, [&](result_t result) {
            if (!result.is_success())
                answers.emplace_back(result.to_string().view());
        });
        window.look_after(); // it hears of the service that there is
        // The group begins as 7 and #1F, which is 31 in hexadecimal. Adding 5 gives 7, 31, 5;
        // replacing 7 by 8 takes it out and puts 8 at the end, which leaves 31;5;8.
        group.add(5);
        group.replace(7, 8);
        EXPECT_TRUE(has("kl.wol.group_sync=31;5;8\n"));
        EXPECT_TRUE(window.comes_true([&] { return wake_group_text(group.ids()) == "31;5;8"; }));
        // These 22 and the three from before make 25, the most a group takes; 122 would be the
        // twenty-sixth and is refused.
        for (uint32_t id = 100; id < 122; ++id)
            group.add(id);
        EXPECT_TRUE(has(";121\n"));
        group.add(122);
        EXPECT_TRUE(window.comes_true([&] { return !answers.empty(); }));
        // Each failure is awaited before the next is provoked, as the list of answers is compared
        // in order.
        relay->command("on 50 refuse 26");
        group.remove(121);
        EXPECT_TRUE(window.comes_true([&] { return answers.size() == 2; }));
        relay.reset();
        group.remove(121);
        EXPECT_TRUE(window.comes_true([&] { return answers.size() == 3; }));
        EXPECT_EQ(testing::PrintToString(answers),
                  R"({ "result_limit_exceeded", "vorlix_roster_limit", "result_relay_offline" })");
        // Both removals have failed, so 121 must still be there and the number stays 25.
        EXPECT_TRUE(window.comes_true([&] { return group.ids().count() == 25; })); // answers can overtake it
    });
    EXPECT_EQ(test.wait(), 0);
}

// By which it may have to be woken, while its line to the relay is another one, and stays.
TEST_F(machines_test_t, tells_the_relay_of_a_cable_that_comes_later) {
    const test_machine_t machine;
    vorlix::test_switch_t wireless("10.0.0."), office("10.1.0.");
    wireless.join(machine);
    // This process and the test outside take turns through /tmp/known: it is written once the
    // first network has been reported, and only then is the second one plugged in.
    child_process_t test = machine.run([] {
        log_nowhere();
        const relay_process_t relay("/tmp/relay");
        test_window_t window(relay.settings());
        // The whole line with the hash, or an empty text while there is none. Comparing lines is
        // enough, since only a change is looked for.
        const auto known = [&] {
            const std::string settings = window.system_settings();
            const size_t place = settings.find("kl.wol.mac_hash=");
            return place == settings.npos ? "" : settings.substr(place, settings.find('\n', place) - place);
        };
        EXPECT_TRUE(window.comes_true([&] { return !known().empty(); }));
        const std::string before = known();
        write_file("/tmp/known", "");
        EXPECT_TRUE(window.comes_true([&] { return known() != before; }));
    });
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(machine.file("/tmp/known")); }));
    // The second network is added while the first stays, so the connection to the relay gives no
    // occasion for a new report.
    office.join(machine);
    EXPECT_EQ(test.wait(), 0);
}

} // namespace
} // namespace app
