#include "input/input_devices.h"

#include <X11/XKBlib.h>
#include <X11/extensions/XInput2.h>
#include <X11/extensions/XTest.h>

#include <algorithm>
#include <cstring>
#include <span>

namespace app {

std::vector<input_device_t> input_devices(x_dispatcher_t& x11) {
    std::vector<input_device_t> found;
    int count = 0;
    XIDeviceInfo* const devices =
        x11.xinput_opcode() >= 0 ? XIQueryDevice(x11.display(), XIAllDevices, &count) : nullptr;
    for (const XIDeviceInfo& device : std::span(devices, static_cast<size_t>(devices ? count : 0))) {
        if (device.use == XISlaveKeyboard || device.use == XISlavePointer)
            found.push_back({static_cast<uint32_t>(device.deviceid),
                             device.use == XISlaveKeyboard,
                             std::strstr(device.name, "XTEST") != nullptr});
    }
    if (devices)
        XIFreeDeviceInfo(devices);
    return found;
}

uint32_t injected_keyboard(x_dispatcher_t& x11) {
    const std::vector<input_device_t> devices = input_devices(x11);
    const auto found = std::ranges::find_if(
        devices, [](const input_device_t& device) { return device.is_injected && device.is_keyboard; });
    return found != devices.end() ? found->id : XkbUseCoreKbd;
}

uint32_t keyboard_used_last(x_dispatcher_t& x11) {
    int count = 0;
    uint32_t found = 0;
    XIDeviceInfo* const devices =
        x11.xinput_opcode() >= 0 ? XIQueryDevice(x11.display(), XIAllMasterDevices, &count) : nullptr;
    for (const XIDeviceInfo& device : std::span(devices, static_cast<size_t>(devices ? count : 0))) {
        for (int i = 0; device.use == XIMasterKeyboard && !found && i < device.num_classes; ++i) {
            if (device.classes[i]->type == XIKeyClass)
                found = static_cast<uint32_t>(device.classes[i]->sourceid);
        }
    }
    if (devices)
        XIFreeDeviceInfo(devices);
    return found;
}

void use_keyboard(x_dispatcher_t& x11, uint32_t keyboard) {
    constexpr unsigned unused = 8; // the lowest keycode, which no key has
    if (XDevice* const device = XOpenDevice(x11.display(), keyboard)) {
        XTestFakeDeviceKeyEvent(x11.display(), device, unused, False, nullptr, 0, 0);
        XCloseDevice(x11.display(), device);
    }
}

uint32_t key_controls(x_dispatcher_t& x11, uint32_t keyboard) {
    XkbDescPtr description = XkbGetMap(x11.display(), 0, keyboard);
    const bool is_known =
        description && XkbGetControls(x11.display(), XkbControlsEnabledMask, description) == Success;
    const uint32_t controls = is_known ? description->ctrls->enabled_ctrls : 0;
    if (description)
        XkbFreeKeyboard(description, 0, True);
    return controls;
}

void release_device(x_dispatcher_t& x11, uint32_t id) {
    Display* const display = x11.display();
    XDevice* const device = XOpenDevice(display, id);
    if (!device)
        return;
    XDeviceState* const state = XQueryDeviceState(display, device);
    const XInputClass* part = state ? state->data : nullptr;
    const auto is_down = [](const char* bits, unsigned number) { return bits[number / 8] >> number % 8 & 1; };
    for (int i = 0; state && i < state->num_classes; ++i) {
        if (part->c_class == KeyClass) {
            for (unsigned key = 8; key < 256; ++key) {
                if (is_down(reinterpret_cast<const XKeyState*>(part)->keys, key))
                    XTestFakeDeviceKeyEvent(display, device, key, False, nullptr, 0, 0);
            }
        } else if (part->c_class == ButtonClass) {
            for (unsigned button = 1; button < 256; ++button) {
                if (is_down(reinterpret_cast<const XButtonState*>(part)->buttons, button))
                    XTestFakeDeviceButtonEvent(display, device, button, False, nullptr, 0, 0);
            }
        }
        part = reinterpret_cast<const XInputClass*>(reinterpret_cast<const char*>(part) + part->length);
    }
    if (state)
        XFreeDeviceState(state);
    XCloseDevice(display, device);
}

int select_xkb_events(x_dispatcher_t& x11) {
    int opcode = 0, event_base = 0, error_base = 0, major = XkbMajorVersion, minor = XkbMinorVersion;
    XkbQueryExtension(x11.display(), &opcode, &event_base, &error_base, &major, &minor);
    for (const uint32_t keyboard : {uint32_t{XkbUseCoreKbd}, injected_keyboard(x11)}) {
        const unsigned long events = XkbNewKeyboardNotifyMask | XkbMapNotifyMask | XkbNamesNotifyMask;
        XkbSelectEvents(x11.display(), keyboard, events, events);
        XkbSelectEventDetails(
            x11.display(), keyboard, XkbStateNotify, XkbAllStateComponentsMask, XkbGroupStateMask);
        XkbSelectEventDetails(
            x11.display(), keyboard, XkbControlsNotify, XkbAllControlsMask, XkbControlsEnabledMask);
    }
    return event_base + XkbEventCode;
}

} // namespace app
