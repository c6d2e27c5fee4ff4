#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <random>

#include "actor/test_run.h"
#include "base/bytes/xxh32.h"
#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "channels/sound_receiver.h"
#include "display/screen_receiver.h"
#include "display/screen_sender.h"
#include "display/test_pictures.h"
#include "recordings/recording_reader.h"
#include "recordings/test_film.h"
#include "session/service/test_recorded_session.h"
#include "session/viewer/session.h"

namespace app {
namespace {

uint32_t hash_of(const surface_t& picture) {
    xxh32_t hash(0);
    for (int32_t y = 0; y < picture.height(); ++y)
        hash.update(
            {picture.row(y), static_cast<size_t>(picture.width()) * bytes_per_pixel(picture.format())});
    return hash.value();
}

// Decodes a stream, and notes what each frame looks like.
class viewer_t : screen_receiver_listener_t {
public:
    explicit viewer_t(bool can_reset) : receiver_(nullptr, *this, can_reset) {
        records_.set<peer::monitors_t>();
        records_.set<peer::format_t>();
        records_.set<peer::batch_t>();
        records_.set<peer::stream_control_t>();
    }
    void take(std::span<const uint8_t> bytes) {
        byte_reader_be_t reader(bytes);
        if (!records_.can_read(reader))
            return;
        const ref_ptr<packet_t> record = records_.read(reader);
        const auto give = [&]<class Record>(std::in_place_type_t<Record>) {
            if (const auto its = packet_cast<Record>(record))
                receiver_.handle(its);
        };
        give(std::in_place_type<peer::monitors_t>);
        give(std::in_place_type<peer::format_t>);
        give(std::in_place_type<peer::batch_t>);
        give(std::in_place_type<peer::stream_control_t>);
    }
    std::vector<uint32_t> seen;
    bool is_empty = true; // nothing was seen, or its monitor has gone since
    bool is_broken = false;

private:
    void on_monitors(const peer::monitors_t& /*monitors*/) override {}
    void on_monitor(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) override {
        pictures_[monitor] = picture;
        is_empty |= !picture && monitor == seen_monitor_;
    }
    void on_picture(uint8_t monitor) override {
        seen.push_back(hash_of(pictures_[monitor]->shown()));
        seen_monitor_ = monitor;
        is_empty = false;
    }
    void on_paused(bool /*is_paused*/) override {}
    void on_pointer(const ref_ptr<cursor_shape_t>& /*shape*/) override {}
    void request_reset() override { is_broken = true; }
    void on_broken() override { is_broken = true; }

    prot_registry_t records_;
    std::map<uint8_t, ref_ptr<remote_picture_t>> pictures_;
    uint8_t seen_monitor_ = 0;
    screen_receiver_t receiver_;
};

// The host's screen, with two monitors and a life of its own.
class desktop_t final : public screen_output_t {
public:
    explicit desktop_t(worker_pool_t& pool) : pool_(pool) { restart(); }

    void restart() { // as a new backend
        sender_ = nullptr;
        {
            const std::lock_guard guard(mutex_);
            sent_.clear();
        }
        sender_ = std::make_unique<screen_sender_t>(
            pool_, *this, [this](const string_t& name, callable_t<void()> notify) {
                return producers_[name == "second"].create_consumer(std::move(notify));
            });
        layout();
        sender_->set_enabled(true);
    }
    void live() {
        const auto monitor = random_() % 2;
        surface_t& picture = pictures_[monitor];
        switch (random_() % 20) {
        case 0:
            sizes_[monitor] = {static_cast<int32_t>(100 + random_() % 300), 200};
            picture = {};
            layout();
            break;
        case 1:
            sender_->choose_monitor(random_() % 2);
            break;
        case 2:
            sender_->set_level(random_() % 10, random_() % 2);
            break;
        case 3:
            sender_->set_lossless(random_() % 2);
            break;
        case 4:
            sender_->set_enabled(false);
            sender_->set_enabled(true);
            break;
        case 5:
            sender_->request_reset();
            break;
        default:
            break;
        }
        const extent_t size = sizes_[monitor];
        picture = picture.has_pixels() ? copy_of(picture) : noise_surface(size, pixel_format_t::x8r8g8b8, 1);
        const point_t at = {static_cast<int32_t>(random_() % 100), static_cast<int32_t>(random_() % 100)};
        draw_noise(picture, {at.x, at.y, std::min(at.x + 60, size.width), at.y + 60}, random_);
        producers_[monitor].submit(picture);
    }
    void reset() { sender_->request_reset(); }
    std::vector<std::string> take() {
        const std::lock_guard guard(mutex_);
        return std::exchange(sent_, {});
    }

private:
    void layout() {
        sender_->set_layout(screen_layout_t({{.name = "first", .rect = rect_t(sizes_[0])},
                                             {.name = "second", .rect = rect_t({1000, 0}, sizes_[1])}}));
    }
    void send(const peer::record_t& record) override {
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        prot_write_typed(record, writer);
        const std::lock_guard guard(mutex_);
        sent_.emplace_back(text_of(bytes.unread()));
    }
    uint32_t pending_output() const override { return 0; }

    worker_pool_t& pool_;
    std::mt19937 random_{7};
    frame_producer_t producers_[2] = {frame_producer_t("first"), frame_producer_t("second")};
    extent_t sizes_[2] = {{300, 200}, {200, 200}};
    surface_t pictures_[2];
    std::mutex mutex_; // guards the next one
    std::vector<std::string> sent_;
    std::unique_ptr<screen_sender_t> sender_;
};

// What a window shows of a recording.
class screen_window_t final : public session_window_t {
public:
    uint32_t seen = 0;
    std::array<int, 3> middle = {}; // its pixel's blue, green and red
    std::atomic<connection_state_t> state = connection_state_t::connecting;
    std::atomic<uint32_t> reason = 0;
    std::optional<point_t> pointer;

private:
    void show_connection_state(connection_state_t its_state, result_t why) override {
        reason = why.code;
        state = its_state;
    }
    void show_notice(const session_notice_t& /*notice*/) override {}
    void show_password_dialog(bool /*may_remember*/, uint32_t /*flags*/) override {}
    void show_two_factor_dialog() override {}
    void show_monitors(const array_t<peer::monitor_info_t>& /*monitors*/) override {}
    void show_picture(uint8_t /*monitor*/, const ref_ptr<remote_picture_t>& picture) override {
        if (picture)
            picture->read([&](const surface_t& now, const block_map_t&) {
                seen = hash_of(now);
                std::copy_n(now.pixel(now.width() / 2, now.height() / 2), 3, middle.begin());
            });
    }
    void clear_pictures() override {}
    void set_pointer_shape(const ref_ptr<cursor_shape_t>& /*shape*/) override {}
    void set_pointer_place(std::optional<point_t> in_picture, bool /*is_idle*/) override {
        pointer = in_picture;
    }
    void update_status() override {}
    void follow_monitor(uint8_t /*monitor*/) override {}
    void set_fullscreen(bool /*on*/) override {}
    void close() override {}
};

class recording_player : public testing::Test {
protected:
    static void SetUpTestSuite() { log_nowhere(); }
    recording_player() {
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_file_layer(layer_id_t::user, folder / "user.conf", 0600);
        pool.start();
        ui_.start("ui");
    }
    ~recording_player() override {
        ui_.send([this] { session_.reset(); });
    }

    void play(const string_t& path) {
        ui_.send([&] {
            session_ = std::make_unique<session_t>(
                session_t::surroundings_t{.pool = pool,
                                          .ui = ui_,
                                          .x11 = x11_,
                                          .settings = settings,
                                          .features = features,
                                          .open_link = {},
                                          .owner = {}},
                window,
                session_t::call_t{.address = {}, .password = {}, .recording = path});
        });
    }
    session_t& session() { return *session_; }
    recording_player_t& player() { return *session_->player(); }
    void on_ui(const callable_t<void()>& call) { ui_.send(call); }
    uint32_t seen() {
        uint32_t hash = 0;
        ui_.send([&] { hash = window.seen; });
        return hash;
    }
    std::optional<point_t> pointer() {
        std::optional<point_t> place;
        ui_.send([&] { place = window.pointer; });
        return place;
    }

    worker_pool_t pool;
    screen_window_t window;
    const scratch_dir_t folder;
    config_store_t settings;
    feature_list_t features;

private:
    const test_desktop_t desktop_;
    x_dispatcher_t x11_;
    msg_loop_t ui_;
    std::unique_ptr<session_t> session_;
};

// A session in which something happens all the time. The recorders of both ends may want a reset.
struct life_t : recorded_session_t {
    explicit life_t(worker_pool_t& pool) : desktop(pool) {
        while (viewer.seen.empty())
            live();
    }
    void live() {
        desktop.live();
        fiber::fiber_sleep(5);
        pass();
    }
    void pass() {
        for (const std::string& record : desktop.take()) {
            send_forward(*backend, record, 3);
            viewer.take(bytes_of(receive_forward(*frontend)));
        }
        while (const auto wanted = backend->receive<local::session_forward_t>(1))
            desktop.reset();
    }
    // The window and the new backend tell it before the first record.
    void renew_backend(bool is_viewers_on, bool is_hosts_on) {
        pass();
        order(*frontend, is_viewers_on, true);
        do_there(peer::pointer_t());
        desktop.restart();
        order(*backend, is_hosts_on, true);
        peer::stream_control_t anew; // as the viewer's window does by itself
        anew.flags = peer::stream_control_t::reset;
        anew.number = 255;
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        prot_write_typed(anew, writer);
        viewer.take(bytes.unread());
    }
    void end() {
        pass();
        frontend->send(local::end_t(tramix_user_close));
        EXPECT_EQ(backend->result(), "tramix_user_close");
        for (test_service_t* const service : {&alice, &bob})
            service->end_sessions(); // the films are whole then
        EXPECT_FALSE(viewer.is_broken);
    }

    desktop_t desktop;
    viewer_t viewer{true};
};

// SEED and STEPS in the environment make it another life, and a longer one.
TEST_F(recording_player, finds_each_film_whole_wherever_it_begins) {
    const char* const seed = std::getenv("SEED");
    const char* const wanted_steps = std::getenv("STEPS");
    const int steps = wanted_steps ? std::atoi(wanted_steps) : 300;
    fiber::run_in_fiber([&] {
        life_t life(pool);
        std::mt19937 random(seed ? static_cast<uint32_t>(std::atoi(seed)) : 5);
        bool is_viewers_on = false, is_hosts_on = false;
        for (int step = 0; step < steps; ++step) {
            switch (random() % 30) {
            case 0:
            case 1:
                is_viewers_on = random() % 3 > 0;
                life.order(*life.frontend, is_viewers_on);
                break;
            case 2:
                is_hosts_on = random() % 3 > 0;
                life.order(*life.backend, is_hosts_on);
                break;
            case 3:
            case 4:
                life.allow(random() % 3 > 0);
                break;
            case 5:
                life.renew_backend(is_viewers_on, is_hosts_on);
                break;
            default:
                break;
            }
            life.live();
        }
        life.end();
        int films = 0;
        for (const auto& entry : std::filesystem::directory_iterator(life.folder.path().c_str())) {
            recording_reader_t reader;
            ASSERT_TRUE(reader.open(entry.path().string()).is_success());
            viewer_t replay(true);
            while (const auto record = reader.next())
                replay.take(record->bytes);
            EXPECT_FALSE(replay.is_broken) << entry.path();
            // All in that order. But what the viewer had seen of a monitor before the film may still show
            // through his first pictures of it.
            constexpr int most_strange = 2 * 5;
            int strange = 0;
            auto rest = std::span(life.viewer.seen);
            for (const uint32_t picture : replay.seen) {
                const auto found = std::ranges::find(rest, picture);
                if (found == rest.end())
                    ++strange;
                else
                    rest = rest.subspan(static_cast<size_t>(found - rest.begin()) + 1);
            }
            EXPECT_LE(strange, most_strange) << entry.path() << " of " << replay.seen.size();
            ++films;
        }
        EXPECT_GT(films, 5);
    });
}

// All that can happen to a screen, and then any moment of it in any order.
TEST_F(recording_player, shows_what_the_viewer_has_seen) {
    const string_t film = folder / "film.kelvane";
    fiber::run_in_fiber([&] {
        life_t life(pool);
        life.allow(true);
        life.order(*life.frontend, true);
        // A busy computer leaves out most pictures.
        for (int step = 0; step < 400 || life.viewer.seen.size() < 150; ++step) {
            if (step == 200)
                life.renew_backend(true, false);
            life.live();
        }
        life.end();
        for (const auto& entry : std::filesystem::directory_iterator(life.folder.path().c_str()))
            std::filesystem::copy(entry.path(), film.c_str());
    });

    std::map<uint64_t, std::optional<uint32_t>> moments; // what there was to see from then on
    viewer_t replay(false);
    recording_reader_t reader;
    ASSERT_TRUE(reader.open(film).is_success());
    while (const auto record = reader.next()) {
        replay.take(record->bytes);
        moments[record->head.time_ms] = replay.is_empty ? std::nullopt : std::optional(replay.seen.back());
    }
    EXPECT_GT(replay.seen.size(), 100u);
    play(film);
    ASSERT_TRUE(eventually([&] { return window.state == connection_state_t::running; }));
    player().set_paused(true);
    const uint64_t length = player().status().length_ms;
    EXPECT_EQ(length, reader.header().duration_ms);
    std::mt19937 random(3);
    for (int i = 0; i < 50; ++i) {
        const uint64_t now = player().status().position_ms;
        const uint64_t to = random() % length;
        const std::optional<uint32_t> expected = std::prev(moments.upper_bound(to))->second;
        if (!expected || std::max(now, to) - std::min(now, to) < 1000)
            continue;
        player().seek(to);
        EXPECT_TRUE(eventually([&] { return !player().status().aim_ms && seen() == expected; })) << to;
        EXPECT_EQ(player().status().position_ms, to);
        EXPECT_TRUE(player().status().is_paused);
    }
}

// --- A film of a few records, whose time is what matters

TEST_F(recording_player, plays_at_its_speed) {
    {
        film_writer_t film(folder.path());
        for (int32_t second = 0; second <= 60; ++second) { // the pointer is the clock
            peer::pointer_place_t place;
            place.x = second;
            film.add(static_cast<uint64_t>(second) * 1000, place);
        }
    }
    play(folder / "film 0.kelvane");
    const auto second = [&] { return pointer().value_or(point_t{-1, 0}).x; };
    const auto is_between = [&](int32_t first, int32_t last) { // a busy machine misses some of them
        return eventually([&] {
            const int32_t now = second();
            return first <= now && now <= last;
        });
    };
    ASSERT_TRUE(eventually([&] { return player().status().length_ms == 60000; }));
    player().restart();
    player().set_paused(true);
    ASSERT_TRUE(eventually([&] { return second() == 0; }));

    player().seek(999); // too near
    EXPECT_FALSE(player().status().aim_ms);
    for (const double nonsense : {0.0, -1.0, double(NAN), double(INFINITY)})
        player().set_speed(nonsense);
    player().set_speed(20);
    const stopwatch_t clock;
    player().set_paused(false);
    ASSERT_TRUE(eventually([&] { return second() >= 20; }));
    EXPECT_GT(clock.elapsed(), 500000) << "twenty seconds are one now";
    player().set_speed(1);
    player().set_paused(true);
    player().seek(55500);
    ASSERT_TRUE(eventually([&] { return second() == 55; }));
    player().seek(30000); // back
    ASSERT_TRUE(eventually([&] { return second() == 30; }));
    EXPECT_TRUE(player().status().is_paused);

    player().restart(); // out of the pause
    ASSERT_TRUE(is_between(1, 29));
    EXPECT_FALSE(player().status().is_paused);
    player().seek(59500);
    ASSERT_TRUE(eventually([&] { return player().status().position_ms == 60000 && second() == 60; }));
    player().seek(10000); // also from the end
    ASSERT_TRUE(is_between(11, 59)) << "and it goes on";
}

// Where little happens, a part that is read at once is long, and goes beyond what the user chooses meanwhile.
TEST_F(recording_player, stops_at_a_place_that_is_chosen_on_the_way) {
    {
        film_writer_t film(folder.path());
        for (int32_t second = 0; second <= 600; ++second) {
            peer::pointer_place_t place;
            place.x = second;
            film.add(static_cast<uint64_t>(second) * 1000, place);
        }
    }
    std::atomic<int32_t> seen = -1;
    std::atomic<bool> goes_on = false;
    msg_loop_t screen;
    screen.start("screen");
    recording_player_t film(folder / "film 0.kelvane",
                            screen,
                            {.on_open = [](const recording_header_t&) {},
                             .on_end = [](result_t) {},
                             .on_rewind = [] {},
                             .hold = [](bool) {}});
    film.add_handler(record_handler<local::session_forward_t>([&](const auto& forward) {
        peer::pointer_place_t place;
        byte_reader_be_t reader(forward->record.bytes().subspan(1));
        place.read_body(reader);
        if (place.x == 100)
            goes_on.wait(false);
        seen = place.x;
    }));
    film.start();
    EXPECT_TRUE(eventually([&] { return seen >= 0; }));
    film.set_paused(true);
    film.seek(600'000);
    EXPECT_TRUE(eventually([&] { return film.status().position_ms > 100'000; })); // it reads the next part
    const uint64_t place = film.status().position_ms + 1000;
    film.seek(place);
    goes_on = true;
    goes_on.notify_all();
    EXPECT_TRUE(eventually([&] { return !film.status().aim_ms; }));
    screen.send([] {});
    EXPECT_EQ(seen, static_cast<int32_t>(place / 1000));
}

// Those that people have, from all versions: red, then green, then blue, and the pointer on its way.
TEST_F(recording_player, plays_old_films) {
    for (const char* const name : {"version_1", "version_2"}) {
        play(string_format("%s/%s.kelvane", FILMS, name));
        ASSERT_TRUE(eventually([&] { return player().status().length_ms == 3060; }));
        player().restart(); // it may have gone on meanwhile, and what is near counts for nothing
        player().set_paused(true);
        const auto shows = [&](size_t color, point_t place) {
            return eventually([&] {
                bool is_so = false;
                on_ui([&] {
                    is_so = window.pointer == place;
                    for (size_t i = 0; i < window.middle.size(); ++i)
                        is_so &= std::abs(window.middle[i] - (i == color ? 255 : 0)) < 5;
                });
                return is_so;
            });
        };
        player().seek(1600);
        EXPECT_TRUE(shows(1, {15, 7})) << name;
        player().seek(3050);
        EXPECT_TRUE(shows(0, {20, 5})) << name;
        player().seek(100);
        EXPECT_TRUE(shows(2, {5, 7})) << name;
    }
}

// Who wants to hear no computer hears no film either, until he switches its sound on.
TEST_F(recording_player, sounds_where_its_user_wants_that) {
    setenv("PULSE_SERVER", "unix:/nowhere", 1); // what he has chosen is enough to know
    features.push_back(sound_of_hosts());
    settings.write(layer_id_t::user, "kl.audio.playback_mode", "0");
    film_writer_t(folder.path()).add(0, peer::pointer_place_t());
    play(folder / "film 0.kelvane");
    const auto is_sound = [&](bool on) {
        return eventually([&] {
            const peer::feature_state_t state = session().permission_state(permission_id_t::audio);
            return state.is_allowed() && state.is_enabled() == on;
        });
    };
    EXPECT_TRUE(is_sound(false));
    on_ui([&] { session().request_permission(permission_id_t::audio, true); });
    EXPECT_TRUE(is_sound(true));
    EXPECT_EQ(settings.read_text("kl.session.audio.playback"), "0:1");
}

TEST_F(recording_player, says_what_is_wrong_with_a_file) {
    write_file(folder / "text", "Dear diary, this is no recording");
    film_writer_t(folder.path()).add(0, peer::pointer_place_t());
    std::string film = read_file(folder / "film 0.kelvane");
    constexpr size_t length_at = 14, length_size = 16; // which a film gets when it ends, in ms and in bytes
    write_file(folder / "first second", film.replace(length_at, length_size, length_size, '\0'));
    const std::pair<string_t, result_t> files[] = {{folder / "first second", playback_file_damaged},
                                                   {folder / "none", playback_file_not_found},
                                                   {folder / "text", playback_file_invalid}};
    for (const auto& [path, result] : files) {
        play(path);
        EXPECT_TRUE(eventually([&] { return window.state == connection_state_t::closed; }));
        EXPECT_EQ(window.reason, result.code);
        window.state = connection_state_t::connecting;
    }
}

} // namespace
} // namespace app
