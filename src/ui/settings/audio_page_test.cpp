#include "channels/test_sound.h"
#include "ui/settings/test_settings.h"

namespace app {
namespace {

class audio_page : public settings_test_t {};

TEST_F(audio_page, follows_the_devices_that_are_plugged_in) {
    test_sound_server_t server(test_sound_server_t::pulseaudio);
    server.start({"speaker", "headphones"});
    show(settings_number::audio);
    use_windows([&](test_desktop_t& desktop) {
        const auto choose = [&](const char* from, const char* to) {
            desktop.click(from);
            desktop.click(to);
        };
        choose("speaker", "headphones");
        EXPECT_TRUE(becomes("user.conf", "kl.audio.playback_device=headphones"));
        desktop.wait_for("headphones");

        server.remove_output("headphones"); // it stays stored, and is chosen again once it is back
        EXPECT_TRUE(eventually([&] { return !desktop.shows("headphones"); }));
        server.add_output("headphones");
        desktop.wait_for("headphones");
        EXPECT_TRUE(becomes("user.conf", "kl.audio.playback_device=headphones"));

        choose("headphones", "speaker"); // whatever the server chooses
        desktop.wait_for("speaker");
        EXPECT_TRUE(becomes("user.conf", "!kl.audio.playback_device=headphones"));
        EXPECT_TRUE(becomes("user.conf", "!kl.audio.playback_device=speaker"));
        server.control({"set-default-sink", "headphones"});
        desktop.wait_for("headphones");

        desktop.click("Specify device");
        choose("Monitor of headphones", "Monitor of speaker");
        EXPECT_TRUE(becomes("user.conf", "kl.audio.transmit_source=speaker.monitor"));
    });
}

} // namespace
} // namespace app
