#pragma once

#include <cstdint>
#include <vector>

#include "display/x_dispatcher.h"

namespace app {

// The keyboards and pointers that move the desktop's own. Each real one has a device, and so have XTEST's
// events, which programs make. All of this is called on "x11".
struct input_device_t {
    uint32_t id;
    bool is_keyboard;
    bool is_injected; // XTEST's
};
std::vector<input_device_t> input_devices(x_dispatcher_t& x11);

uint32_t injected_keyboard(x_dispatcher_t& x11); // XKB's core keyboard where the server doesn't tell

// The desktop's own keyboard is a copy of the one used last: of its keymap, and of whether its keys repeat.
uint32_t keyboard_used_last(x_dispatcher_t& x11);              // 0 where the server doesn't tell
void use_keyboard(x_dispatcher_t& x11, uint32_t keyboard);     // copies this one, and presses nothing
uint32_t key_controls(x_dispatcher_t& x11, uint32_t keyboard); // XKB's, that are on

void release_device(x_dispatcher_t& x11, uint32_t device); // lets go of all keys and buttons that it holds

// Has the events of all keyboards sent that tell of other keymaps, names, layouts and of repetition. Their
// type.
int select_xkb_events(x_dispatcher_t& x11);

} // namespace app
