#include <gtest/gtest.h>

#include <filesystem>

#include "base/files/directories.h"
#include "recordings/recording_control.h"
#include "recordings/recording_reader.h"
#include "test_pair.h"

// Two computers, as for viewing. What one has seen of the other is seen again later.
namespace app {
namespace {

using recording = machines_test_t;

using color_t = std::array<int, 3>;

struct moment_t {
    uint64_t time_us;
    color_t color;
};

// Of the host's desktop, in a corner where no window lies: the one about his viewer has a clock.
color_t color_of(test_view_t& view) {
    color_t color = {};
    if (const auto picture = view.picture()) {
        picture->read_anew();
        picture->read([&](const surface_t& shown, const block_map_t&) {
            std::copy_n(shown.pixel(5, shown.height() - 5), color.size(), color.begin());
        });
    }
    return color;
}
bool are_alike(const color_t& a, const color_t& b) { // the picture needn't be exact
    return std::ranges::equal(a, b, [](int one, int other) { return std::abs(one - other) < 12; });
}

// Each color that has stayed for a while. That is what the film shows in the middle of that time.
std::vector<moment_t> watch(test_view_t& view) {
    constexpr uint64_t while_us = 1'500'000; // much more than a busy computer needs to show a picture
    std::vector<moment_t> moments;
    uint64_t since_us = wall_clock_us();
    for (color_t last = color_of(view); !pair_t::is_done(); sleep_ms(50)) {
        const color_t now = color_of(view);
        if (!are_alike(std::exchange(last, now), now))
            since_us = wall_clock_us();
        const bool is_known = !moments.empty() && are_alike(moments.back().color, now);
        if (!is_known && wall_clock_us() - since_us > while_us)
            moments.push_back({since_us + while_us / 2, now});
    }
    return moments;
}

string_t only_film(const string_t& folder) {
    string_t film;
    EXPECT_TRUE(eventually([&] {
        int count = 0;
        std::error_code error;
        for (const auto& entry : std::filesystem::directory_iterator(folder.c_str(), error)) {
            film = entry.path().string();
            ++count;
        }
        return count == 1;
    })) << folder.c_str();
    return film;
}

// Each of these moments, in any order.
void expect_film(test_frontend_t& frontend, const string_t& film, std::vector<moment_t> moments) {
    recording_reader_t reader;
    ASSERT_TRUE(reader.open(film).is_success());
    test_view_t view;
    auto session = frontend.call(view, {.address = {}, .password = {}, .recording = film});
    EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
    recording_player_t& player = *session->player();
    player.set_paused(true);
    std::ranges::shuffle(moments, std::mt19937(1));
    for (const moment_t& moment : moments) {
        const uint64_t time_ms = (moment.time_us - reader.header().start_us) / 1000;
        const uint64_t now = player.status().position_ms;
        if (std::max(now, time_ms) - std::min(now, time_ms) < 1000) { // that counts for nothing
            player.seek(now < 2000 ? UINT64_MAX : 0);
            EXPECT_TRUE(eventually([&] { return !player.status().aim_ms; }));
        }
        player.seek(time_ms);
        EXPECT_TRUE(eventually([&] {
            return !player.status().aim_ms && are_alike(color_of(view), moment.color);
        })) << time_ms;
    }
    frontend.end(session);
}

// From now on, until the viewer's user ends it.
recording_control_t& begin(test_frontend_t& frontend, session_t& session) {
    auto& control = *session.find<recording_control_t>();
    EXPECT_TRUE(eventually([&] { return control.can(); }));
    frontend.on_ui([&] { control.set_on(true); });
    EXPECT_TRUE(eventually([&] { return control.state() == local::recording_state_t::on; }));
    write_file("/tmp/records", "");
    return control;
}

// What happens on the host's screen meanwhile.
void show_colors(const pair_t& pair) {
    EXPECT_TRUE(
        eventually([&] { return std::filesystem::exists(pair.viewer.machine.file("/tmp/records")); }));
    for (const char* color : {"red", "white", "#123456", "black", "green", "blue"}) {
        pair.host.machine.output(std::string("DISPLAY=:5 xsetroot -solid '") + color + "'", anna);
        sleep_ms(3000);
    }
}

constexpr char record_right[] = "kl.security.permission_profiles._default.permissions.record_session=1\\n"
                                "kl.recording.auto_start.incoming=1\\n";

TEST_F(recording, shows_again_what_both_have_seen) {
    pair_t pair(record_right);
    const auto look = [&](test_frontend_t& frontend) {
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        recording_control_t& control = begin(frontend, *session);
        const std::vector<moment_t> moments = watch(view);
        EXPECT_GE(moments.size(), 5u);
        frontend.on_ui([&] { control.set_on(false); });
        EXPECT_TRUE(eventually([&] { return control.state() == local::recording_state_t::off; }));
        frontend.end(session);
        expect_film(frontend, only_film(videos_path("Kelvane")), moments);
    };
    pair.view(look, [&] { show_colors(pair); });
    // The host's user has recorded it, too, by his settings.
    const std::string films = pair.host.machine.output("find /home/anna -type f -name '*.kelvane'");
    EXPECT_NE(films.find("/incoming "), films.npos) << films;
}

// All but its last second is there, and in order.
TEST_F(recording, outlives_a_killed_service) {
    pair_t pair(record_right);
    const auto look = [&](test_frontend_t& frontend) {
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        write_file("/tmp/records", "");
        EXPECT_TRUE(eventually([] { return pair_t::is_done(); }));
        frontend.end(session);
    };
    pair.view(look, [&] {
        show_colors(pair);
        pair.host.service->service->kill();
    });
    std::string film = pair.host.machine.output("find /home/anna -type f -name '*.kelvane'");
    film.pop_back(); // the end of the line
    log_nowhere();
    recording_reader_t reader;
    ASSERT_TRUE(reader.open(pair.host.machine.file(film)).is_success()) << film;
    EXPECT_EQ(reader.header().host_records, 0u) << "nobody has completed it";
    EXPECT_GT(reader.header().duration_ms, 8000u);
    while (reader.next()) {
    }
    EXPECT_FALSE(reader.is_damaged());
}

} // namespace
} // namespace app
