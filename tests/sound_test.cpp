#include <cmath>
#include <numbers>

#include "channels/test_sound.h"
#include "test_people.h"

namespace app {
namespace {

using sound_between_computers = machines_test_t;

// A person with a loudspeaker.
struct listener_t {
    listener_t() {
        person.machine.output(
            "mkdir -p ~/.config/pulse; echo default-server = unix:/tmp/pulse >~/.config/pulse/client.conf",
            test_machine_t::anna);
        server.emplace(person.start({"pulseaudio",
                                     "-n",
                                     "--daemonize=no",
                                     "--exit-idle-time=-1",
                                     "--use-pid-file=no",
                                     "--disable-shm=yes",
                                     "-L",
                                     "module-native-protocol-unix auth-anonymous=1 socket=/tmp/pulse",
                                     "-L",
                                     "module-null-sink sink_name=speaker rate=48000"}));
        EXPECT_TRUE(eventually([&] { return std::filesystem::exists(socket()); }));
    }
    std::string socket() const { return person.machine.file("/tmp/pulse"); }
    std::unique_ptr<test_ear_t> ear() const {
        setenv("PULSE_SERVER", ("unix:" + socket()).c_str(), 1);
        return std::make_unique<test_ear_t>("speaker.monitor");
    }

    person_t person;
    std::optional<child_process_t> server;
};

// Soon enough for the lips, through the whole program.
TEST_F(sound_between_computers, is_heard_at_once) {
    listener_t viewer, host;
    test_machine_t::join(viewer.person.machine, "10.0.0.1", host.person.machine, "10.0.0.2");
    viewer.person.open_window();
    host.person.open_window();
    viewer.person.call(host.person.own_address());
    host.person.desktop.click("Accept");
    viewer.person.wait_until_in();

    const auto here = host.ear(), there = viewer.ear();
    std::vector<int16_t> click(48000); // and a pause
    for (size_t i = 0; i < 200 * 48; ++i)
        click[i] = static_cast<int16_t>(8000 * std::sin(2 * std::numbers::pi * static_cast<double>(i) / 48));
    const scratch_dir_t folder;
    const test_player_t player(folder / "click", "unix:" + host.socket(), "speaker", click);
    ASSERT_TRUE(eventually([&] { return there->sounds().size() >= 9; }));
    EXPECT_LT(delay_ms(*here, *there), 2000); // sound_bench measures it
}

} // namespace
} // namespace app
