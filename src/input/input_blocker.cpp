#include "input/input_blocker.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>

#include <algorithm>
#include <fstream>
#include <string>

#include "base/text/tokenizer.h"
#include "input/input_devices.h"

namespace app {

// None where it can't be read. The kernel's own files don't tell their size.
static string_t text_of(const string_t& path) {
    std::ifstream file(path.c_str());
    return std::string(std::istreambuf_iterator<char>(file), {});
}

// The release file holds lines such as ID_LIKE="ubuntu debian".
bool ubuntu_bionic_with_i915(const string_t& release_file, const string_t& module_file) {
    string_t codename, versions, likes;
    for (tokenizer_t lines(text_of(release_file), "\n", true); lines.has_token(); lines.next()) {
        const string_t line = lines.token();
        const string_t value = string_strip_enclosing(line.substr(line.find("=") + 1), '"');
        if (line.starts_with("UBUNTU_CODENAME="))
            codename = value;
        else if (line.starts_with("VERSION"))
            versions += value + "\n";
        else if (line.starts_with("ID_LIKE="))
            likes = value;
    }
    const bool is_like_it =
        codename == "bionic" || (!codename.is_empty() && (versions.find("18.04") != string_t::not_found ||
                                                          likes.find("ubuntu") != string_t::not_found));
    if (!is_like_it)
        return false;
    return ("\n" + text_of(module_file)).find("\ni915 ") != string_t::not_found;
}

static void set_device_enabled(x_dispatcher_t& x11, uint32_t device, bool on) {
    const Atom enabled = XInternAtom(x11.display(), "Device Enabled", False);
    unsigned char value = on;
    XIChangeProperty(
        x11.display(), static_cast<int>(device), enabled, XA_INTEGER, 8, PropModeReplace, &value, 1);
}

void unblock_devices(x_dispatcher_t& x11, const std::vector<uint32_t>& devices) {
    x11.send([&] {
        for (const uint32_t device : devices)
            set_device_enabled(x11, device, true);
        XSync(x11.display(), False);
    });
}

input_blocker_t::input_blocker_t(x_dispatcher_t& x11, local_input_monitor_t& local_input, listener_t listener,
                                 bool switches_off)
    : x11_(x11), local_input_(local_input), listener_(std::move(listener)), switches_off_(switches_off) {
    x11_.add_handler(GenericEvent, {this, &input_blocker_t::on_event});
    x11_.select_xi_event(XI_HierarchyChanged, false);
}

input_blocker_t::~input_blocker_t() {
    x11_.remove_handler(GenericEvent, this);
    unblock();
}

void input_blocker_t::block() {
    if (!available())
        return;
    x11_.send([this] {
        if (block_count_++ == 0)
            apply();
    });
}

void input_blocker_t::release() {
    x11_.send([this] {
        if (block_count_ == 1)
            unblock();
        else if (block_count_ > 0)
            --block_count_;
    });
}

void input_blocker_t::unblock() {
    x11_.send([this] {
        if (block_count_ == 0)
            return;
        block_count_ = 0;
        for (const uint32_t device : devices_)
            set_blocked(device, false);
        XSync(x11_.display(), False);
        devices_.clear();
        local_input_.set_blocked(false);
        listener_({});
    });
}

// A device that is plugged in or switched on comes to the others, which are blocked.
void input_blocker_t::on_event(XEvent& event) {
    if (event.xcookie.extension == x11_.xinput_opcode() && event.xcookie.evtype == XI_HierarchyChanged &&
        block_count_ > 0)
        apply();
}

// A blocked device moves nothing, so it is none of input_devices().
void input_blocker_t::apply() {
    std::vector<uint32_t> found;
    for (const input_device_t& device : input_devices(x11_)) {
        if (!device.is_injected)
            found.push_back(device.id);
    }
    const size_t known = devices_.size();
    for (const uint32_t device : found) {
        if (std::ranges::find(devices_, device) == devices_.end())
            devices_.push_back(device);
    }
    if (devices_.size() != known)
        listener_(devices_);
    local_input_.set_blocked(true);
    for (const uint32_t device : found)
        set_blocked(device, true);
    XSync(x11_.display(), False);
}

void input_blocker_t::set_blocked(uint32_t device, bool on) {
    Display* const display = x11_.display();
    const int id = static_cast<int>(device);
    if (switches_off_) {
        set_device_enabled(x11_, device, !on);
    } else if (!on) {
        XIUngrabDevice(display, id, CurrentTime);
    } else {
        release_device(x11_, device); // programs won't hear of it when the user does
        unsigned char no_events[4] = {};
        XIEventMask mask = {id, sizeof(no_events), no_events};
        const int status = XIGrabDevice(display,
                                        id,
                                        x11_.root_window(),
                                        CurrentTime,
                                        None,
                                        XIGrabModeAsync,
                                        XIGrabModeAsync,
                                        False,
                                        &mask);
        if (status != Success)
            log_write_l4(log_, "the input device %u can't be blocked (%d)", device, status);
    }
}

} // namespace app
