/*
 * Runs the host functions against the real kernel, in a network and with a host name made for each
 * test, so that those of the machine stay untouched. The bodies set the scene with the ip command,
 * the tun device or sethostname, then compare what the functions report. Where the namespaces
 * can't be had, a test is skipped and doesn't fail. An ASSERT inside a body leaves only that body,
 * so its failure is recorded and the thread still ends normally.
 */
#include "base/net/host.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <thread>

#include "base/threads/waitable.h"

namespace base {
namespace {

// Runs the body on a thread that has a network and a host name of its own; false where the user may not do
// that.
template <class Body>
bool run_on_a_new_host(Body body) {
    // unshare changes the calling thread alone, so a thread of its own keeps the rest of the test
    // program where it was. Processes started from it inherit the new namespaces, which is how the
    // ip commands of a body land there. `done` is read only after the join.
    bool done = false;
    std::thread([&] {
        done = unshare(CLONE_NEWNET | CLONE_NEWUTS) == 0;
        if (done)
            body();
    }).join();
    return done;
}

TEST(host, lists_each_address_of_its_interfaces_but_the_loopback) {
    const bool done = run_on_a_new_host([] {
        // A veth has a hardware address without any real device. Four addresses are added, but the
        // one of the loopback and the IPv6 one must be left out, and the peer has none to show.
        const char* commands = "ip link set lo up &&"
                               "ip link add lan address 02:00:00:00:0a:ff type veth peer name down &&"
                               "ip address add 192.0.2.10/24 dev lan &&"
                               "ip address add 10.1.2.3/30 dev lan label lan:2 &&"
                               "ip address add 127.0.0.2/8 dev lo &&"
                               "ip address add 2001:db8::1/64 dev lan &&"
                               "ip link set lan up";
        ASSERT_EQ(std::system(commands), 0);

        // Three stale entries, to see that the list is replaced and not added to.
        array_t<network_interface_t> interfaces = {{}, {}, {}};
        ASSERT_TRUE(network_interfaces_enumerate(interfaces));
        ASSERT_EQ(interfaces.count(), 2u);
        const network_interface_t& first = interfaces.first();
        const network_interface_t& second = interfaces.last();
        EXPECT_EQ(first.name, "lan");
        EXPECT_EQ(first.address, ipv4_t(192, 0, 2, 10));
        EXPECT_EQ(first.netmask, ipv4_t(255, 255, 255, 0));
        EXPECT_EQ(second.name, "lan:2");
        EXPECT_EQ(second.address, ipv4_t(10, 1, 2, 3));
        EXPECT_EQ(second.netmask, ipv4_t(255, 255, 255, 252));
        // Both addresses sit on one device, so the label "lan:2" must lead to the same index and
        // hardware address as "lan".
        for (const network_interface_t& one : interfaces) {
            EXPECT_EQ(one.hardware_address.to_string(), "02:00:00:00:0a:ff");
            EXPECT_EQ(one.index, first.index);
            // Index 1 belongs to the loopback, which each new network starts with.
            EXPECT_GT(one.index, 1);
        }
    });
    if (!done)
        GTEST_SKIP() << "needs root";
}

// A company's VPN, or a modem: they have no hardware address.
TEST(host, lists_tunnels_but_those_of_our_own_vpn) {
    if (access("/dev/net/tun", F_OK) != 0)
        GTEST_SKIP() << "needs the tun driver";
    const bool done = run_on_a_new_host([] {
        // Only the name sets the two tunnels apart. Neither is brought up, which must not keep
        // "office" out of the list.
        const char* commands = "ip tuntap add dev office mode tun &&"
                               "ip address add 10.9.0.2/24 dev office &&"
                               "ip tuntap add dev kelvane0 mode tun &&"
                               "ip address add 172.18.0.2/30 dev kelvane0";
        ASSERT_EQ(std::system(commands), 0);

        array_t<network_interface_t> interfaces;
        ASSERT_TRUE(network_interfaces_enumerate(interfaces));
        ASSERT_EQ(interfaces.count(), 1u);
        EXPECT_EQ(interfaces.first().name, "office");
        EXPECT_EQ(interfaces.first().address, ipv4_t(10, 9, 0, 2));
        EXPECT_TRUE(interfaces.first().hardware_address.is_zero());
        EXPECT_GT(interfaces.first().index, 0);
    });
    if (!done)
        GTEST_SKIP() << "needs root";
}

// A VPN takes all traffic, and nobody in the local network knows its address.
TEST(host, is_found_in_the_local_network) {
    if (access("/dev/net/tun", F_OK) != 0)
        GTEST_SKIP() << "needs the tun driver";
    const bool done = run_on_a_new_host([] {
        // Must stay open for the whole body: the interface vanishes when its descriptor is closed.
        const fd_handle_t vpn(open("/dev/net/tun", O_RDWR | O_CLOEXEC));
        ifreq request{}; // the system calls it tun0
        request.ifr_flags = IFF_TUN | IFF_NO_PI;
        ASSERT_EQ(ioctl(vpn.fd(), TUNSETIFF, &request), 0);
        const auto comes_to = [](const char* command, ipv4_t address) {
            EXPECT_EQ(std::system(command), 0);
            // The state of a link may lag behind the command, so this polls every 10 ms, up to
            // 3000 times, which is about 30 seconds.
            for (int i = 0; i < 3000 && own_network_address() != address; ++i)
                usleep(10000);
            return own_network_address() == address;
        };
        // Alone, the tunnel wins even without a hardware address: 1, and 1 more for the default
        // route.
        EXPECT_TRUE(comes_to("ip address add 10.9.0.2/24 dev tun0 && ip link set tun0 up &&"
                             "ip route add default dev tun0",
                             ipv4_t(10, 9, 0, 2)));
        // The default route still leads into the tunnel, worth 2, but "lan" has a hardware address
        // and is worth 3. Its peer is set up too, since a veth counts as running only when both
        // ends are up.
        EXPECT_TRUE(comes_to("ip link add lan type veth peer name far && ip link set far up &&"
                             "ip address add 192.168.0.10/24 dev lan && ip link set lan up",
                             ipv4_t(192, 168, 0, 10)));
    });
    if (!done)
        GTEST_SKIP() << "needs root";
}

TEST(host, tells_its_name) {
    // The name is cut at the first dot before its characters are judged, so the dot in
    // "My-PC.example" does no harm. A space or a byte outside ASCII empties the name in the
    // identity but not in the short name.
    const struct {
        const char *host_name, *short_name, *identity;
    } cases[] = {
        {"My-PC.example", "My-PC", "my-pc@kl"},
        {"a_1", "a_1", "a_1@kl"},
        {"my pc", "my pc", "@kl"},
        {"caf\xC3\xA9.example", "caf\xC3\xA9", "@kl"},
    };
    const bool done = run_on_a_new_host([&] {
        for (const auto& c : cases) {
            ASSERT_EQ(sethostname(c.host_name, std::string(c.host_name).size()), 0);
            EXPECT_EQ(host_name_short(), c.short_name);
            EXPECT_EQ(host_identity(), c.identity);
        }
    });
    if (!done)
        GTEST_SKIP() << "needs root";
}

} // namespace
} // namespace base
