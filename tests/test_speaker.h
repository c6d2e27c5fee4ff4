#pragma once

#include "channels/test_sound.h"
#include "net/test_network.h"

namespace app {

// For tests only: the sound server of a test machine's user, with a single loudspeaker. All programs that he
// starts find it.
//
//   const test_speaker_t speaker(host.machine, test_sound_server_t::pipewire);
//   const test_player_t player(folder / "tone", speaker.address(), "speaker", tone);
//   speaker.ear()->sounds();
class test_speaker_t {
public:
    explicit test_speaker_t(const vorlix::test_machine_t& machine,
                            test_sound_server_t::kind_t kind = test_sound_server_t::pulseaudio)
        : socket_(machine.file("/run/user/1001/pulse/native")) {
        constexpr uint32_t user = vorlix::test_machine_t::anna;
        machine.output("mkdir -p -m 700 /run/user/1001/pulse ~/.config/pulse; echo default-server = "
                       "unix:/run/user/1001/pulse/native >~/.config/pulse/client.conf",
                       user);
        machine.output("mkdir -p /run/systemd/seats /run/systemd/sessions /run/systemd/users "
                       "/run/systemd/machines"); // or PipeWire's session manager ends
        const char* const command =
            kind == test_sound_server_t::pulseaudio
                ? "exec pulseaudio -n --daemonize=no --exit-idle-time=-1 --use-pid-file=no --disable-shm=yes "
                  "-L 'module-native-protocol-unix auth-anonymous=1'"
                : "exec dbus-run-session -- sh -c 'pipewire & until pw-cli info 0 >/dev/null 2>&1; do "
                  "sleep 0.1; done; wireplumber & exec pipewire-pulse'";
        process_.emplace(machine.start({.arguments = {"sh", "-c", command},
                                        .environment = {"XDG_RUNTIME_DIR=/run/user/1001"},
                                        .user_id = user,
                                        .output = machine.file("/tmp/speaker.log")}));
        EXPECT_TRUE(eventually([&] {
            machine.output("pactl load-module module-null-sink sink_name=speaker rate=48000", user);
            return machine.output("pactl list short sinks", user).find("speaker") != std::string::npos;
        })) << read_file(machine.file("/tmp/speaker.log"));
    }

    std::string address() const { return "unix:" + socket_; } // for the test's own programs
    std::unique_ptr<test_ear_t> ear() const {
        setenv("PULSE_SERVER", address().c_str(), 1);
        auto ear = std::make_unique<test_ear_t>("speaker.monitor");
        unsetenv("PULSE_SERVER"); // the machine's programs don't know that path
        return ear;
    }

private:
    const std::string socket_;
    std::optional<child_process_t> process_;
};

} // namespace app
