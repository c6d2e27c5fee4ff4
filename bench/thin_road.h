#pragma once

#include "net/test_network.h"

namespace app {

// A second way between two machines, by a router whose line carries 2 Mbit/s each way. It keeps 100 ms of
// that and drops the rest, as routers do. On a cable of the sender's own, his system would hear of each drop.
class thin_road_t {
public:
    static constexpr char viewer_address[] = "10.3.0.1", host_address[] = "10.4.0.1";

    thin_road_t(const vorlix::test_machine_t& viewer, const vorlix::test_machine_t& host) {
        vorlix::test_machine_t::join(viewer, viewer_address, router_, "10.3.0.2");
        vorlix::test_machine_t::join(host, host_address, router_, "10.4.0.2");
        router_.output(
            "sysctl -wq net.ipv4.ip_forward=1; for cable in $(ip -br link | grep -o '^cable[0-9]*'); do "
            "tc qdisc add dev $cable root tbf rate 2mbit burst 4k latency 100ms; done");
        // A packet leaves as it would through a real card: not many as one.
        const std::string usual =
            "for cable in "
            "$(ip -br link | grep -o '^cable[0-9]*'); do ip link set $cable gso_max_segs 1; done; "
            "ip route add ";
        viewer.output(usual + "10.4.0.0/24 via 10.3.0.2");
        host.output(usual + "10.3.0.0/24 via 10.4.0.2");
    }

private:
    const vorlix::test_machine_t router_;
};

} // namespace app
