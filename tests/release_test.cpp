#include "test_relay.h"

// A computer that nobody sits at gets new releases from its relay, good ones and bad ones.
namespace app {
namespace {

class release : public machines_test_t {
protected:
    // The relay's shelf, and a computer with the program where only root can change it.
    struct network_t {
        network_t() {
            test_machine_t::join(relay, "10.0.0.1", person.machine, "10.0.0.2");
            server.emplace(relay.start(
                {.arguments = {
                     "sh", "-c", "exec relay_server /tmp/relay 10.0.0.1 </dev/null >/tmp/settings"}}));
            const std::string settings = relay.file("/tmp/settings");
            EXPECT_TRUE(eventually([&] { return read_file(settings).ends_with("\n\n"); }));
            relay.output(
                "cd /tmp; for key in key other; do openssl genpkey -algorithm ed25519 -out $key; done");
            std::string key = relay.output("openssl pkey -in /tmp/key -pubout");
            for (size_t end = 0; (end = key.find('\n', end)) != key.npos;)
                key.replace(end, 1, "\\n");
            computer().output("mkdir -p /etc/kelvane /run/program");
            write_file(computer().file("/etc/kelvane/system.conf"),
                       read_file(settings) + "kl.vorlix.update_key=" + key + "\n");
            computer().output("strip -o /run/program/kelvane '" RELEASES
                              "100'; chmod 755 /run/program/kelvane");
            relay.output("strip -o /tmp/good '" RELEASES "200'");
            old = digest();
        }
        const test_machine_t& computer() const { return person.machine; }
        std::string digest(const char* program = "/run/program/kelvane") const {
            return computer().output(std::string("sha256sum <") + program).substr(0, 64);
        }
        // Offers what the command writes to /tmp/relay/files/next.
        void offer(const std::string& command, const char* build = "200", const char* key = "key") const {
            relay.output("cd /tmp; rm -f relay/files/*; " + command +
                         "; printf 'kelvane 2 200 %s' $(sha256sum <relay/files/next | cut -d' ' -f1) >text; "
                         "openssl pkeyutl -sign -rawin -inkey " +
                         key + " -in text -out relay/files/next.sig; echo 6.2.1 " + build +
                         " next >relay/version");
        }
        void start_service(std::vector<std::string> environment = {}) {
            service.emplace(computer().start(
                {.arguments = {"/run/program/kelvane", "--service"}, .environment = std::move(environment)}));
            EXPECT_TRUE(is_online());
        }
        bool is_online() const {
            return eventually(
                [&] { return computer().output("/run/program/kelvane --get-status") == "online"; });
        }
        std::string setting(const std::string& key) const {
            const std::string settings = read_file(computer().file("/etc/kelvane/system.conf"));
            const size_t place = settings.find("\n" + key + "=");
            const size_t text = place + key.size() + 2;
            return place == settings.npos ? "" : settings.substr(text, settings.find('\n', text) - text);
        }
        std::string state() const { return setting("kl.vorlix.update_state"); }
        std::string ask_for_update() const {
            return computer().output("sed -i /update_state/d /etc/kelvane/system.conf; "
                                     "/run/program/kelvane --finish-update 2>&1 && echo asked");
        }

        test_machine_t relay;
        person_t person;
        std::string old;
        std::optional<child_process_t> server, service;
    };
};

TEST_F(release, takes_the_place_of_the_one_before_in_the_same_process) {
    network_t network;
    network.start_service();
    EXPECT_EQ(network.computer().output("/run/program/kelvane --version"), "6.2.1 (build 100)");
    child_process_t window = network.person.start({"/run/program/kelvane"});
    network.person.desktop.wait_for("Your device can be reached at this address.");
    const child_process_t settings =
        network.computer().start({.arguments = {"/run/program/kelvane", "--admin-settings"},
                                  .environment = network.person.environment()});
    const auto runs_current_settings = [&] {
        return network.computer().output("readlink /proc/$(pgrep -n -f -- '[-]-admin-settings')/exe") ==
               "/run/program/kelvane\n";
    };
    ASSERT_TRUE(eventually(runs_current_settings));
    network.offer("cp good relay/files/next");
    EXPECT_EQ(network.ask_for_update(), "asked\n");
    EXPECT_TRUE(eventually([&] { return network.digest() != network.old; }));
    EXPECT_EQ(network.digest(), network.relay.output("sha256sum </tmp/good").substr(0, 64));
    EXPECT_EQ(network.digest("/run/program/previous-version"), network.old);
    EXPECT_TRUE(network.is_online());
    EXPECT_EQ(network.computer().output("ls /run/kelvane | grep -v lock"), "6.2.1-200\n");
    EXPECT_EQ(kill(network.service->pid(), 0), 0);

    // Or the service would never hear of a password that is changed there.
    EXPECT_TRUE(eventually(runs_current_settings));
    network.computer().output("while pkill -f -- '[-]-admin-settings'; do sleep 0.1; done");
    EXPECT_EQ(window.wait(), 0);
    network.person.call("10.0.0.1"); // in the window that has come for the open one
    network.person.desktop.wait_for("Retry");
    EXPECT_EQ(network.state(), "3");
}

TEST_F(release, is_left_alone_when_it_is_not_good) {
    network_t network;
    const struct {
        const char *what, *command;
        bool is_tried_again = false;
    } offers[] = {
        {"cut", "head -c 1000000 good >relay/files/next"},
        {"no program", "echo nonsense >relay/files/next"},
        {"lacks a library", "(echo '#!/nowhere/sh'; echo exit 0) >relay/files/next"},
        {"ends at its start", "(echo '#!/bin/sh'; echo 'test $1 = --version') >relay/files/next"},
        {"crashes", "(echo '#!/bin/sh'; echo 'test $1 = --version || kill -SEGV $$') >relay/files/next"},
        {.what = "finds no relay",
         .command = "(echo '#!/bin/sh'; echo 'case $1 in --service) sleep 1000;; --get-status) printf "
                    "offline; esac') >relay/files/next",
         .is_tried_again = true},
        {.what = "is late, or hangs",
         .command = "(echo '#!/bin/sh'; echo 'test $1 = --version || sleep 1000') >relay/files/next",
         .is_tried_again = true},
    };
    network.start_service({"TRIAL_MS=8000"});
    for (const auto& [what, command, is_tried_again] : offers) {
        SCOPED_TRACE(what);
        network.offer(command);
        EXPECT_EQ(network.ask_for_update(), "asked\n");
        EXPECT_TRUE(eventually([&] { return network.state() == "6"; }));
        EXPECT_EQ(network.setting("kl.vorlix.last_auto_update_offline").size() > 1, is_tried_again);
        EXPECT_TRUE(network.is_online());
        EXPECT_EQ(network.digest(), network.old);
        EXPECT_EQ(kill(network.service->pid(), 0), 0);
    }
    EXPECT_EQ(network.computer().output("pgrep -f next-[v]ersion"), "");
}

// To whoever asks for one, and to who reads the log. Nothing is fetched for it.
TEST_F(release, tells_why_there_is_none) {
    network_t network;
    const auto expect = [&](const std::string& reason) {
        EXPECT_EQ(network.ask_for_update(), "There is no update: " + reason + ".\n");
        const std::string log = read_file(network.computer().file("/var/log/kelvane.trace"));
        EXPECT_NE(log.find("there is no update: " + reason), std::string::npos);
        EXPECT_EQ(network.computer().output("ls /run/program"), "kelvane\n");
    };
    network.start_service();
    for (const auto& [build, key] : {std::pair("200", "other"), std::pair("201", "key")}) {
        network.offer("cp good relay/files/next", build, key);
        expect("the signature of next isn't that of build " + std::string(build) +
               " by kl.vorlix.update_key");
    }
    network.offer("cp good relay/files/next");
    network.computer().output("chmod o+w /run/program");
    expect("others than root may change /run/program");
    network.computer().output("chmod o-w /run/program; cd /run/program; cp -p kelvane new; mv new kelvane");
    expect("/run/program/kelvane is another program by now, and waits for its start");
    network.service.reset();
    network.computer().output("sed -i /update_key/d /etc/kelvane/system.conf");
    network.start_service();
    expect("kl.vorlix.update_key, by which releases are known, isn't set");
}

TEST_F(release, leaves_a_program_alone_that_somebody_installs_meanwhile) {
    network_t network;
    network.start_service();
    network.offer(
        "(echo '#!/bin/sh'; echo 'case $1 in --service) sleep 1000;; --get-status) touch /run/trial; "
        "test -e /run/go && printf online; esac') >relay/files/next");
    network.ask_for_update();
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(network.computer().file("/run/trial")); }));
    network.computer().output("cd /run/program; cp -p kelvane new; echo >>new; mv new kelvane");
    const std::string installed = network.digest();
    network.computer().output("touch /run/go");
    EXPECT_TRUE(network.is_online());
    EXPECT_EQ(network.digest(), installed);
}

TEST_F(release, needs_room_and_gives_it_back) {
    network_t network;
    network.computer().output("mount -t tmpfs -o mode=755 none /mnt; cp -p /run/program/kelvane /mnt; "
                              "mount -o remount,size=$(($(stat -c %s /mnt/kelvane) + 10000000)) /mnt; "
                              "mount --move /mnt /run/program");
    network.offer("cp good relay/files/next");
    network.start_service();
    network.ask_for_update();
    EXPECT_TRUE(eventually([&] { return network.state() == "6"; }));
    EXPECT_EQ(network.computer().output("ls /run/program"), "kelvane\n");
    EXPECT_EQ(network.digest(), network.old);
    EXPECT_TRUE(network.is_online());
}

TEST_F(release, leaves_a_whole_program_whenever_it_is_killed) {
    network_t network;
    network.offer("cp good relay/files/next");
    for (int delay_ms = 0; network.digest() == network.old; delay_ms += 500 + delay_ms / 4) {
        SCOPED_TRACE(delay_ms);
        ASSERT_LT(delay_ms, 180000);
        network.start_service();
        network.ask_for_update();
        sleep_ms(delay_ms);
        network.computer().output("kill -9 $(pgrep -f -- '[-]-service' | head -1)");
        network.service.reset();
        EXPECT_TRUE(eventually([&] { return network.computer().output("pgrep -f -- '[-]-service'") == ""; }));
        const std::string now = network.digest();
        EXPECT_TRUE(now == network.old || now == network.relay.output("sha256sum </tmp/good").substr(0, 64));
    }
    network.start_service();
}

} // namespace
} // namespace app
