#include <cmath>
#include <numbers>

#include "test_people.h"
#include "test_speaker.h"

namespace app {
namespace {

using sound_between_computers = machines_test_t;

// Through the whole program; how soon, hearing_bench measures.
TEST_F(sound_between_computers, is_heard_where_both_want_it) {
    person_t viewer, host;
    const test_speaker_t viewers(viewer.machine), hosts(host.machine);
    meet(viewer, host);

    const auto there = viewers.ear();
    std::vector<int16_t> tone(48000);
    for (size_t i = 0; i < tone.size(); ++i)
        tone[i] = static_cast<int16_t>(8000 * std::sin(2 * std::numbers::pi * static_cast<double>(i) / 48));
    const scratch_dir_t folder;
    const test_player_t player(folder / "tone", hosts.address(), "speaker", tone);
    EXPECT_TRUE(eventually([&] { return there->hears(); }));

    // Each of them switches it off, and on again, on the page of his settings.
    for (const auto& [person, control] :
         {std::pair(&host, "Enable audio transmission"), std::pair(&viewer, "Enable playback")}) {
        const child_process_t page = person->start({PROGRAM, "--show-settings"});
        person->desktop.click("Audio");
        person->desktop.click(control);
        EXPECT_TRUE(eventually([&] { return there->is_silent(500); })) << control;
        person->desktop.click(control);
        EXPECT_TRUE(eventually([&] { return there->hears(); })) << control;
    }
}

} // namespace
} // namespace app
