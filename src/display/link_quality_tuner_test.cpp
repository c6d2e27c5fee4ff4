#include "display/link_quality_tuner.h"

#include <gtest/gtest.h>

#include <vector>

namespace app {
namespace {

TEST(link_quality_tuner, chooses_for_a_route_and_for_each_wish_and_only_rises_then) {
    std::vector<quality_preset_t> applied;
    link_quality_tuner_t tuner([&](const quality_preset_t& preset) { applied.push_back(preset); });
    const auto expect = [&](std::vector<quality_preset_t> presets) {
        EXPECT_EQ(applied, presets);
        applied.clear();
    };

    tuner.set_route(true, true, 1000);
    expect({}); // it is off
    tuner.set_mode(1, 1000);
    expect({{9, 45, 32}}); // a local network is fast
    tuner.measure(2000, 2000);
    expect({});
    tuner.set_mode(1, 2500); // he begins anew, from a quality that he has set himself
    expect({{9, 45, 32}});
    tuner.set_route(true, true, 2600);
    expect({{9, 45, 32}});
    tuner.measure(60, 2700); // unless it isn't
    expect({{5, 5, 8}});
    tuner.measure(70, 2800);
    expect({});
    tuner.measure(300, 2900); // it has only just begun to be used
    expect({{9, 35, 16}});
    tuner.measure(60, 2950);
    expect({});

    tuner.set_route(true, false, 3000);
    expect({});
    tuner.measure(300, 3100);
    expect({{9, 35, 16}});
    tuner.set_mode(3, 4000);
    expect({{4, 15, 8}});

    tuner.set_route(false, false, 10000); // a relay, whose first rates don't count
    tuner.measure(2000, 11000);
    tuner.measure(2000, 12000);
    expect({});
    tuner.measure(89, 13000);
    expect({{2, 0, 2}});

    tuner.set_route(true, false, 13500);
    tuner.set_mode(1, 13500);
    tuner.measure(2000, 13600);
    expect({{9, 45, 32}});
    tuner.measure(200, 13700); // it has carried the first picture at once, and then a film
    expect({{7, 15, 12}});
    tuner.measure(2000, 13800);
    expect({{9, 45, 32}});
    tuner.measure(200, 13900);
    expect({});

    tuner.set_mode(0, 14000);
    tuner.set_route(true, true, 14000);
    expect({});
}

} // namespace
} // namespace app
