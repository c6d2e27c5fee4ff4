#pragma once

#include <fcntl.h>
#include <linux/if.h>
#include <linux/if_tun.h>
#include <poll.h>
#include <sys/ioctl.h>

#include <cstring>
#include <deque>
#include <optional>

#include "base/system/clocks.h"
#include "net/test_network.h"

namespace app {

// A second way between two machines, by a router whose line carries 2 Mbit/s each way, or as much as it is
// told. It keeps 100 ms of that and drops the rest, as routers do. On a cable of the sender's own, his system
// would hear of each drop.
class thin_road_t {
public:
    static constexpr char viewer_address[] = "10.3.0.1", host_address[] = "10.4.0.1";

    thin_road_t(const vorlix::test_machine_t& viewer, const vorlix::test_machine_t& host,
                const std::string& rate = "2mbit", uint32_t delay_ms = 0) {
        vorlix::test_machine_t::join(viewer, viewer_address, router_, "10.3.0.2");
        vorlix::test_machine_t::join(host, host_address, router_, "10.4.0.2");
        router_.output(
            "sysctl -wq net.ipv4.ip_forward=1; for cable in $(ip -br link | grep -o '^cable[0-9]*'); "
            "do tc qdisc add dev $cable root tbf rate " +
            rate + " burst 4k latency 100ms; done");
        // A packet leaves as it would through a real card: not many as one.
        const std::string usual =
            "for cable in "
            "$(ip -br link | grep -o '^cable[0-9]*'); do ip link set $cable gso_max_segs 1; done; "
            "ip route add ";
        viewer.output(usual + "10.4.0.0/24 via 10.3.0.2");
        host.output(usual + "10.3.0.0/24 via 10.4.0.2");
        if (delay_ms > 0)
            delay(delay_ms);
    }

private:
    // What comes from either side goes through this process.
    void delay(uint32_t ms) {
        router_.output("sysctl -wq net.ipv4.conf.all.rp_filter=0 net.ipv4.conf.default.rp_filter=0; "
                       "for side in 3 4; do "
                       "cable=$(ip route get 10.$side.0.1 | grep -o 'cable[0-9]*'); "
                       "ip tuntap add late$side mode tun; ip link set late$side up; "
                       "ip rule add iif $cable lookup $side; ip route add default dev late$side table $side; "
                       "sysctl -wq net.ipv4.conf.$cable.rp_filter=0; done");
        late_.emplace(router_.run([ms] {
            struct packet_t {
                uint64_t due_ms;
                std::string bytes;
            };
            const fd_handle_t ends[] = {open_tun("late3"), open_tun("late4")};
            std::deque<packet_t> on_the_way[2];
            for (;;) {
                pollfd waiting[] = {{ends[0].fd(), POLLIN, 0}, {ends[1].fd(), POLLIN, 0}};
                poll(waiting, 2, on_the_way[0].empty() && on_the_way[1].empty() ? -1 : 1);
                for (int side = 0; side < 2; ++side) {
                    std::string bytes(2000, 0);
                    for (ssize_t n; (n = read(ends[side].fd(), bytes.data(), bytes.size())) > 0;)
                        on_the_way[side].push_back(
                            {monotonic_ms() + ms, bytes.substr(0, static_cast<size_t>(n))});
                    for (auto& queue = on_the_way[side];
                         !queue.empty() && queue.front().due_ms <= monotonic_ms();
                         queue.pop_front())
                        (void)!write(
                            ends[1 - side].fd(), queue.front().bytes.data(), queue.front().bytes.size());
                }
            }
        }));
    }
    static fd_handle_t open_tun(const char* name) {
        fd_handle_t device(::open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
        ifreq request{};
        request.ifr_flags = IFF_TUN | IFF_NO_PI;
        std::strcpy(request.ifr_name, name);
        EXPECT_EQ(ioctl(device.fd(), TUNSETIFF, &request), 0);
        return device;
    }

    const vorlix::test_machine_t router_;
    std::optional<base::child_process_t> late_;
};

} // namespace app
