#pragma once

#include "net/test_network.h"

// For tests only.
namespace vorlix {

// A local network for any number of computers, whose addresses begin alike: "10.0.0.".
class test_switch_t {
public:
    explicit test_switch_t(std::string start) : start_(std::move(start)) {
        machine_.output("ip link add plug type bridge && ip link set plug up");
    }
    // By its next address, which this returns.
    std::string join(const test_machine_t& machine) {
        const std::string address = start_ + std::to_string(++count_);
        test_machine_t::join(machine_, start_ + "254", machine, address);
        machine_.output("cable=$(ip -o link | grep -o 'cable[0-9]*' | sort -V | tail -1); "
                        "ip address flush dev $cable; ip link set $cable master plug");
        return address;
    }
    void unplug(const test_machine_t& machine) const {
        machine.output("ip link delete $(ip -o address | grep ' " + start_ + "' | cut -d' ' -f2)");
    }

private:
    const test_machine_t machine_;
    const std::string start_;
    int count_ = 0;
};

} // namespace vorlix
