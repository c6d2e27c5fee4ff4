#include "input/local_input_monitor.h"

#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>

#include <algorithm>

#include "base/system/clocks.h"
#include "input/input_devices.h"

namespace app {

static constexpr int activities[] = {
    XI_RawMotion, XI_RawButtonPress, XI_RawKeyPress, XI_RawTouchBegin, XI_RawTouchUpdate};

local_input_monitor_t::local_input_monitor_t(x_dispatcher_t& x11) : x11_(x11) {
    x11_.send([this] {
        x11_.add_handler(GenericEvent, {this, &local_input_monitor_t::on_event});
        for (const int event : activities)
            x11_.select_xi_event(event, false);
        x11_.select_xi_event(XI_HierarchyChanged, false);
        find_devices();
        x11_.watch_add(timer_, {this, &local_input_monitor_t::on_timer});
    });
}

local_input_monitor_t::~local_input_monitor_t() {
    x11_.remove_handler(GenericEvent, this);
    x11_.watch_remove(timer_);
}

bool local_input_monitor_t::is_idle() const {
    const uint64_t last = last_ms_;
    return !last || monotonic_ms() - last >= idle_after_ms;
}

void local_input_monitor_t::set_overrides(bool keyboard, bool mouse) {
    override_keyboard_ = keyboard;
    override_mouse_ = mouse;
}

// A blocked device moves nothing: what was found meanwhile, as another one came, lacks it.
void local_input_monitor_t::set_blocked(bool on) {
    is_blocked_ = on;
    if (!on)
        x11_.send({this, &local_input_monitor_t::find_devices});
}

void local_input_monitor_t::add_listener(listener_t listener) {
    x11_.send([&] { listeners_.push_back(std::move(listener)); });
}

void local_input_monitor_t::remove_listener(const void* bound_object) {
    x11_.send([&] {
        std::erase_if(listeners_,
                      [&](const listener_t& other) { return other.bound_object() == bound_object; });
    });
}

void local_input_monitor_t::find_devices() {
    real_devices_.clear();
    for (const input_device_t& device : input_devices(x11_)) {
        if (!device.is_injected)
            real_devices_.insert(device.id);
    }
}

void local_input_monitor_t::on_event(XEvent& event) {
    if (event.xcookie.extension != x11_.xinput_opcode())
        return;
    if (event.xcookie.evtype == XI_HierarchyChanged) {
        find_devices();
        return;
    }
    if (std::ranges::count(activities, event.xcookie.evtype) == 0)
        return;
    const auto* const raw = static_cast<const XIRawEvent*>(event.xcookie.data);
    if (is_blocked_ || !real_devices_.contains(static_cast<uint32_t>(raw->deviceid)))
        return;
    last_ms_ = monotonic_ms();
    if (told_idle_) {
        timer_.schedule(idle_after_ms * 1000);
        tell(false);
    }
}

void local_input_monitor_t::on_timer() {
    const uint64_t silence = monotonic_ms() - last_ms_;
    if (silence < idle_after_ms)
        timer_.schedule((idle_after_ms - silence) * 1000);
    else
        tell(true);
}

void local_input_monitor_t::tell(bool is_idle) {
    told_idle_ = is_idle;
    const auto listeners = listeners_; // one may remove itself
    for (const listener_t& listener : listeners)
        listener(is_idle);
}

} // namespace app
