#include "input/input_blocker.h"

#include <gtest/gtest.h>

#include <sstream>

#include "base/threads/thread.h"
#include "input/key_codes.h"
#include "input/test_devices.h"
#include "input/test_typing.h"

namespace app {
namespace {

class devices_t : public testing::Test {
protected:
    devices_t() { log_set_file_path(desktop_.path("log")); }

    bool mouse_moves() {
        const point_t before = pointer_state(desktop_).place;
        mouse_.move(before.x > 300 ? -20 : 20, 0);
        return !(pointer_state(desktop_).place == before);
    }
    bool keyboard_works() {
        keyboard_.key(38, true);
        const bool works = std::ranges::count(keys_down(desktop_), 38) > 0;
        keyboard_.key(38, false);
        return works;
    }

    // Until that is so. Two seconds after a move he counts as resting again, on a busy machine before anybody
    // looks.
    template <class Condition>
    bool moves_until(Condition condition) {
        return eventually([&] {
            mouse_.move(5, 5);
            return condition();
        });
    }

    // What a program has read, which has to run.
    std::ptrdiff_t times_typed(char what) {
        return std::ranges::count(read_file(desktop_.path("typed")), what);
    }
    // Whether a key of the real keyboard repeats while it is held.
    bool held_key_repeats() {
        const auto times = [&] { return times_typed('a') + times_typed('A'); }; // others may hold Shift
        const std::ptrdiff_t before = times();
        keyboard_.key(38, true);
        const bool repeats = eventually([&] { return times() > before + 5; });
        keyboard_.key(38, false);
        return repeats;
    }

    test_desktop_t desktop_{{640, 480}, test_desktop_t::server_t::devices};
    const real_device_t mouse_{desktop_, "mouse"}, keyboard_{desktop_, "keyboard"};
};

class blocked_devices_t : public devices_t, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(by_grab_or_switch, blocked_devices_t, testing::Bool());

TEST_P(blocked_devices_t, do_nothing_until_the_last_viewer_gives_them_back) {
    x_dispatcher_t x11;
    local_input_monitor_t local_input(x11);
    std::vector<std::vector<uint32_t>> told;
    input_blocker_t blocker(
        x11, local_input, [&](const std::vector<uint32_t>& devices) { told.push_back(devices); }, GetParam());
    EXPECT_TRUE(mouse_moves());
    EXPECT_TRUE(keyboard_works());
    blocker.release();

    for (int round = 0; round < 2; ++round) { // the second is as the first
        told.clear();
        keyboard_.key(50, true); // held all the way
        blocker.block();
        blocker.block();
        blocker.release();
        EXPECT_FALSE(mouse_moves());
        EXPECT_FALSE(keyboard_works());
        x11.send([&] {
            XTestFakeMotionEvent(x11.display(), -1, 100, 100, 0); // as a viewer does
            XSync(x11.display(), 0);
        });
        EXPECT_EQ(pointer_state(desktop_).place, (point_t{100, 100}));

        // Plugged in, or switched on by hand.
        for (const char* const device : {"mouse", "keyboard"}) {
            desktop_.run({"xinput", "disable", device});
            desktop_.run({"xinput", "enable", device});
        }
        EXPECT_TRUE(eventually([&] { return !mouse_moves() && !keyboard_works(); }));

        keyboard_.key(50, false);
        blocker.release();
        EXPECT_TRUE(eventually([&] { return mouse_moves() && keyboard_works(); }));
        EXPECT_EQ(keys_down(desktop_), std::vector<int>());
        x11.send([&] {
            EXPECT_EQ(told.front().size(), 3u);
            EXPECT_TRUE(told.back().empty());
        });
    }

    // Nobody blocks anything now, whatever is plugged in.
    desktop_.run({"xinput", "disable", "mouse"});
    desktop_.run({"xinput", "enable", "mouse"});
    EXPECT_TRUE(eventually([&] { return mouse_moves(); }));
}

TEST_F(devices_t, repeat_keys_whoever_else_types) {
    desktop_.run({"xset", "r", "rate", "100", "50"});
    const child_process_t reader =
        desktop_.start({HELPERS "/text_reader_helper", desktop_.path("typed"), "0"});
    desktop_.wait_for_window("reader");
    x_dispatcher_t x11;
    const int viewer = 0;
    for (const bool has_been_typed_on : {false, true}) { // as "xdotool" does
        SCOPED_TRACE(has_been_typed_on);
        if (has_been_typed_on)
            desktop_.press("x");
        else
            EXPECT_TRUE(held_key_repeats());
        std::optional<input_injector_t> injector(x11);
        EXPECT_TRUE(held_key_repeats());
        if (has_been_typed_on) {
            injector.reset();
            desktop_.press("x");
            injector.emplace(x11);
        }
        // What a viewer holds repeats at his own computer.
        const std::ptrdiff_t before = times_typed('b');
        const input_injector_t::typed_key_t key = {peer::key_t::op_t::key, KC_B, 0};
        x11.send([&] { injector->press_key(&viewer, key); });
        for (int attempt = 0; attempt < 2; ++attempt) {
            sleep_ms(300);
            desktop_.run({"xset", "r", "on"}); // as a desktop's settings do
        }
        x11.send([&] { injector->release_key(&viewer, key); });
        EXPECT_TRUE(held_key_repeats());
        EXPECT_EQ(times_typed('b'), before + 1);
        x11.send([&] {
            injector->press_key(&viewer, key);
            injector->release_key(&viewer, key);
        });
        injector.reset();
        EXPECT_NE(desktop_.run({"xset", "q"}).find("auto repeat:  on"), std::string::npos);
        EXPECT_TRUE(held_key_repeats());
    }
}

TEST_F(devices_t, work_again_after_their_blocker_was_killed) {
    desktop_.run({"xset", "r", "rate", "100", "50"});
    const child_process_t reader =
        desktop_.start({HELPERS "/text_reader_helper", desktop_.path("typed"), "0"});
    desktop_.wait_for_window("reader");
    const std::string file = desktop_.path("ready");
    child_process_t backend = start_program({.arguments = {HELPERS "/backend_input_helper", file}});
    ASSERT_TRUE(eventually([&] { return read_file(file.c_str()).find("ready") != std::string::npos; }));
    EXPECT_EQ(keys_down(desktop_).size(), 3u);
    EXPECT_FALSE(mouse_moves());
    ::kill(backend.pid(), SIGKILL);
    backend.wait();

    std::vector<uint32_t> devices;
    std::istringstream numbers(read_file(file.c_str()));
    for (uint32_t device = 0; numbers >> device;)
        devices.push_back(device);
    EXPECT_EQ(devices.size(), 3u);
    x_dispatcher_t x11;
    unblock_devices(x11, devices);
    EXPECT_TRUE(eventually([&] { return mouse_moves(); }));
    EXPECT_TRUE(held_key_repeats());

    const input_injector_t injector(x11);
    EXPECT_EQ(keys_down(desktop_), std::vector<int>());
    EXPECT_EQ(pointer_state(desktop_).mask, 0u);
    EXPECT_EQ(desktop_.run({"xmodmap", "-pke"}).find("U4E00"), std::string::npos);
    EXPECT_TRUE(keyboard_works());
}

TEST_F(devices_t, tell_when_their_user_is_there) {
    x_dispatcher_t x11;
    local_input_monitor_t local_input(x11);
    std::vector<bool> told;
    local_input.add_listener({&told, [&](bool is_idle) { told.push_back(is_idle); }});
    EXPECT_TRUE(local_input.is_idle());
    desktop_.press("a"); // somebody else's program
    desktop_.move({10, 10});
    x11.send([] {});
    EXPECT_TRUE(local_input.is_idle());

    EXPECT_TRUE(moves_until([&] { return local_input.is_mouse_busy() && local_input.is_keyboard_busy(); }));
    local_input.set_overrides(true, false);
    EXPECT_TRUE(moves_until([&] { return !local_input.is_keyboard_busy() && local_input.is_mouse_busy(); }));
    EXPECT_TRUE(eventually([&] { return local_input.is_idle(); }));
    EXPECT_TRUE(eventually([&] {
        bool is_told = false;
        x11.send([&] { is_told = told.size() > 1 && !told.front() && told.back(); });
        return is_told;
    }));
    local_input.remove_listener(&told);

    const real_device_t screen(desktop_, "touchscreen");
    EXPECT_TRUE(eventually([&] {
        screen.touch({100, 100});
        return !local_input.is_idle();
    }));
}

// Another one comes while they are blocked, such as a keyboard without a cable that has slept.
TEST_F(devices_t, tell_that_their_user_is_there_after_they_were_blocked) {
    x_dispatcher_t x11;
    local_input_monitor_t local_input(x11);
    input_blocker_t blocker(
        x11, local_input, [](const std::vector<uint32_t>&) {}, false);
    blocker.block();
    desktop_.run({"xinput", "disable", "keyboard"});
    desktop_.run({"xinput", "enable", "keyboard"});
    EXPECT_TRUE(eventually([&] { return !keyboard_works(); }));
    blocker.release();
    EXPECT_TRUE(moves_until([&] { return local_input.is_mouse_busy(); }));
}

TEST(ubuntu_bionic_with_i915, reads_the_system_and_its_modules) {
    const scratch_dir_t folder;
    const auto probe = [&](const char* release, const char* modules) {
        write_file(folder / "release", release);
        write_file(folder / "modules", modules);
        return ubuntu_bionic_with_i915(folder / "release", folder / "modules");
    };
    const char* const i915 = "video 1 2\ni915 3 4\n";
    EXPECT_TRUE(probe("UBUNTU_CODENAME=\"bionic\"\n", i915));
    EXPECT_FALSE(probe("UBUNTU_CODENAME=bionic\n", "i915_extra 3 4\nvideo 1 2 i915 \n"));
    EXPECT_TRUE(probe("ID_LIKE=\"ubuntu debian\"\nUBUNTU_CODENAME=jammy\n", i915));
    EXPECT_TRUE(probe("VERSION=\"18.04 LTS\"\nUBUNTU_CODENAME=x\n", i915));
    EXPECT_FALSE(probe("ID_LIKE=ubuntu\nVERSION_ID=18.04\n", i915));
    EXPECT_FALSE(probe("UBUNTU_CODENAME=jammy\n", i915));
    EXPECT_FALSE(ubuntu_bionic_with_i915("/nowhere", "/nowhere"));

    // The real list is a file of the kernel, which has no size.
    write_file(folder / "release", "UBUNTU_CODENAME=bionic\n");
    set_current_thread_name("i915 3 4");
    EXPECT_TRUE(ubuntu_bionic_with_i915(folder / "release", "/proc/thread-self/comm"));
}

} // namespace
} // namespace app
