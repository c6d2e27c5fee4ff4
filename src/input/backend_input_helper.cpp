// A backend's input that is killed in the midst of it: backend_input_helper FILE. It holds keys, a button and
// a character that no key has, switches the real devices off, and writes their numbers to the file.

#include <unistd.h>

#include <fstream>

#include "input/input_blocker.h"
#include "input/input_injector.h"
#include "input/key_codes.h"
#include "input/local_input_monitor.h"

using namespace app;

int main(int, char** arguments) {
    x_dispatcher_t x11;
    input_injector_t injector(x11);
    local_input_monitor_t local_input(x11);
    std::vector<uint32_t> devices;
    input_blocker_t blocker(
        x11, local_input, [&](const std::vector<uint32_t>& blocked) { devices = blocked; }, true);
    blocker.block();
    x11.send([&] {
        using op_t = peer::key_t::op_t;
        injector.press_key(&x11, {op_t::character, 0, U'\u4e00'});
        injector.press_key(&x11, {op_t::key, KC_LSHIFT, 0});
        injector.press_key(&x11, {op_t::key, KC_A, 0});
        injector.press_button(&x11, {50, 50}, 1);
    });
    std::ofstream file(arguments[1]);
    for (const uint32_t device : devices)
        file << device << ' ';
    file << "ready" << std::endl;
    pause();
}
