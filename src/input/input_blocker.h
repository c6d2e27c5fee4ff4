#pragma once

#include <cstdint>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "display/x_dispatcher.h"
#include "input/local_input_monitor.h"

namespace app {

// Whether grabbing the devices would lock up the system's graphics.
bool ubuntu_bionic_with_i915(const string_t& release_file = "/etc/os-release",
                             const string_t& module_file = "/proc/modules");

// Shuts the local user out while a viewer wants it so: his keyboards and mice do nothing any more, nor do
// those that he plugs in meanwhile. What viewers do arrives.
//
// A grab ends with the process that made it. Where grabs aren't safe, the devices are switched off
// instead, and stay so when this process is killed: then somebody else calls unblock_devices().
//
// All operations may be called on any thread, without a lock.
class input_blocker_t {
public:
    // Gets the devices that are blocked, on "x11": before they are, and an empty list when all are free
    // again.
    using listener_t = callable_t<void(const std::vector<uint32_t>& devices)>;

    input_blocker_t(x_dispatcher_t& x11, local_input_monitor_t& local_input, listener_t listener,
                    bool switches_off = ubuntu_bionic_with_i915());
    ~input_blocker_t(); // gives them back

    bool available() const { return x11_.xinput_opcode() >= 0; }
    void block(); // each needs one release(). Nothing happens where it isn't available.
    void release();

private:
    void unblock(); // however many have blocked them
    void on_event(_XEvent& event);
    void apply();
    void set_blocked(uint32_t device, bool on);

    const log_source_t log_{"input blocker"};
    x_dispatcher_t& x11_;
    local_input_monitor_t& local_input_;
    const listener_t listener_;
    const bool switches_off_;

    // Only "x11" touches what follows.
    uint32_t block_count_ = 0;
    std::vector<uint32_t> devices_;
};

void unblock_devices(x_dispatcher_t& x11, const std::vector<uint32_t>& devices);

} // namespace app
