/* What is played on another computer, as its viewer sees and hears it. It needs root.

   lips     how far apart a flash and a sound come that have begun together: on the viewer's screen and at his
            loudspeaker, in the session and in its recording. 100 ms are what nobody notices
   speech   how late words arrive that the host plays for a minute, and how often one breaks off, while a
   video and a file share 2 Mbit/s with them. The plain ones have the line to themselves
   control  how soon a click in the settings is heard */

#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "../../tests/test_people.h"
#include "../../tests/test_speaker.h"

// These have short names, which the others use for their own things.
#include "../../tests/test_pair.h"
#include "channels/files/files.h"
#include "thin_road.h"

namespace app {
namespace {

// Plays tones on the host and notes when they are heard there and at the viewer's loudspeaker. For
// lips, a thread on the host turns each new sound into a flash, which is then looked for on the
// viewer's screen, first live and then in the recording; speech compares both loudspeakers, and
// control waits for the tone to stop or return after a click. The samples come at 48 a
// millisecond: tone(300, 700) gives 14,400 of a sine of 1 kHz, then 33,600 of silence.
std::vector<int16_t> tone(uint32_t loud_ms, uint32_t silent_ms) {
    std::vector<int16_t> samples(size_t{loud_ms + silent_ms} * 48);
    for (size_t i = 0; i < size_t{loud_ms} * 48; ++i)
        samples[i] =
            static_cast<int16_t>(8000 * std::sin(2 * std::numbers::pi * static_cast<double>(i) / 48));
    return samples;
}

// A part of somebody's screen, on which something is shown, or seen.
class part_t {
public:
    part_t(const std::string& display, rect_t place)
        : display_(XOpenDisplay(display.c_str())), place_(place) {}
    ~part_t() { XCloseDisplay(display_); }
    // Each part closes its own connection to the display, and a copy would close it a second time.
    part_t(const part_t&) = delete;
    part_t& operator=(const part_t&) = delete;

    // It has to come before paint(), which draws into this window. is_bright() needs none, as it
    // reads the screen itself.
    void cover() { // with a window of its own
        XSetWindowAttributes attributes{};
        attributes.override_redirect = 1;
        window_ = XCreateWindow(display_,
                                DefaultRootWindow(display_),
                                place_.left,
                                place_.top,
                                static_cast<unsigned>(place_.width()),
                                static_cast<unsigned>(place_.height()),
                                0,
                                CopyFromParent,
                                InputOutput,
                                nullptr,
                                CWOverrideRedirect,
                                &attributes);
        XMapRaised(display_, window_);
        // Waits until the X server has made and shown the window.
        XSync(display_, 0);
    }
    void paint(rect_t area, uint32_t color) {
        GC pen = DefaultGC(display_, DefaultScreen(display_));
        XSetForeground(display_, pen, color);
        // The area counts from the corner of the window, not of the screen.
        XFillRectangle(display_,
                       window_,
                       pen,
                       area.left,
                       area.top,
                       static_cast<unsigned>(area.width()),
                       static_cast<unsigned>(area.height()));
        // It sends the drawing off without waiting for an answer, so that a flash isn't held up.
        XFlush(display_);
    }
    bool is_bright() const {
        // The image of the root window includes the windows that lie over it, hence whatever is to
        // be seen at this place.
        XImage* const image = XGetImage(display_,
                                        DefaultRootWindow(display_),
                                        place_.left,
                                        place_.top,
                                        static_cast<unsigned>(place_.width()),
                                        static_cast<unsigned>(place_.height()),
                                        AllPlanes,
                                        ZPixmap);
        uint64_t sum = 0, count = 0;
        for (int y = 0; y < image->height; ++y) {
            // The lowest byte is enough to tell white, 255, from black, 0.
            for (int x = 0; x < image->width; ++x, ++count)
                sum += XGetPixel(image, x, y) & 255;
        }
        XDestroyImage(image);
        // Bright means more than 128 on average. Of 60 x 60 = 3600 pixels at least 1808 have to be
        // white, as 1808 * 255 is just over 460,800.
        return sum > count * 128;
    }

private:
    Display* const display_;
    const rect_t place_;
    Window window_ = 0;
};

// On the host, whatever begins to sound at his loudspeaker flashes on his screen.
void flash_with(const test_ear_t& ear, const std::string& display, const std::atomic<bool>& is_over) {
    part_t screen(display, {524, 268, 1024, 768});
    screen.cover();
    const auto paint = [&](uint32_t color) { screen.paint({0, 0, 500, 500}, color); };
    // It starts with the sounds known already, so these don't flash. Several new ones between two
    // looks give a single flash.
    for (size_t known = ear.sounds().size(); !is_over; sleep_ms(1)) {
        if (const size_t now = ear.sounds().size(); std::exchange(known, now) != now) {
            paint(0xffffff);
            // The flash is as long as the sound of tone(300, 700), so the screen is dark again
            // well before the next one begins.
            sleep_ms(300);
            paint(0);
        }
    }
}

// How much later each sound comes than its flash, at somebody's screen and loudspeaker. The middle one.
std::optional<double> measure_lips(const test_desktop_t& desktop, const test_ear_t& ear) {
    const part_t seen(desktop.display(), {800, 500, 860, 560});
    std::vector<int64_t> flashes;
    // A flash that is already there at the start doesn't count, since nobody saw it begin.
    bool was_bright = true;
    // In 30 s there are about 30 flashes, as one sound comes each second.
    const int64_t end = test_ear_t::clock().elapsed() + 30'000'000;
    while (test_ear_t::clock().elapsed() < end) {
        const bool is_bright = seen.is_bright();
        if (is_bright && !was_bright)
            flashes.push_back(test_ear_t::clock().elapsed());
        was_bright = is_bright;
        sleep_ms(1);
    }
    if (const char* const file = std::getenv("SCREENSHOT"))
        desktop.save_screenshot(file);
    std::vector<int64_t> late;
    for (const int64_t flash : flashes) {
        for (const test_ear_t::sound_t& sound : ear.sounds()) {
            // Sounds are a second apart, so less than half of that pairs a flash with its own
            // sound. For a flash at 5.00 s a sound at 5.12 s counts as 120,000, and the next at
            // 6.12 s doesn't count. A sound that comes before its flash gives a negative value.
            if (std::abs(sound.start_us - flash) < 450'000)
                late.push_back(sound.start_us - flash);
        }
    }
    std::ranges::sort(late);
    // Fewer than ten pairs are no result, and lips() reports that as an error. Otherwise it is the
    // middle one, in seconds.
    return late.size() < 10 ? std::optional<double>() : static_cast<double>(late[late.size() / 2]) / 1e6;
}

void lips(benchmark::State& state, test_sound_server_t::kind_t kind) {
    setenv("LC_ALL", "C.UTF-8", 1);
    log_set_file_path("/dev/null");
    person_t viewer, host;
    // The host has to permit the recording, and the viewer's own setting below starts it with the
    // call. Both are written before the windows open.
    host.machine.output("mkdir -p ~/.kelvane; echo "
                        "kl.security.permission_profiles._default.permissions.record_session=1 "
                        ">~/.kelvane/system.conf",
                        anna);
    viewer.machine.output("echo kl.recording.auto_start.outgoing=1 >>~/.kelvane/user.conf", anna);
    const test_speaker_t host_speaker(host.machine, kind), viewer_speaker(viewer.machine, kind);
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    host.open_window();
    host.own_address();
    viewer.call("10.0.0.2");
    host.desktop.click("Accept");
    viewer.wait_until_in();

    std::optional<double> now, later;
    {
        const auto here = host_speaker.ear(), there = viewer_speaker.ear();
        const scratch_dir_t folder;
        const test_player_t player(folder / "click", host_speaker.address(), "speaker", tone(300, 700));
        std::atomic<bool> is_over = false;
        std::thread flashes([&] { flash_with(*here, host.desktop.display(), is_over); });
        // Measuring begins only once sound has come through to the viewer.
        eventually([&] { return there->sounds().size() >= 5; });
        now = measure_lips(viewer.desktop, *there);
        // The thread uses the host's ear and is_over by reference, so it has to end before this
        // block does.
        is_over = true;
        flashes.join();
    }
    viewer.close_window();
    const std::string film = viewer.machine.output("find /home/anna -type f -name '*.kelvane'", anna);
    if (film.empty())
        return state.SkipWithError("no recording");
    // Of several recordings, the first that find names is played.
    const child_process_t window = viewer.start({PROGRAM, "--play", film.substr(0, film.find('\n'))});
    // A new ear, so that no sound of the live session is paired with a flash of the film.
    const auto there = viewer_speaker.ear();
    later = measure_lips(viewer.desktop, *there);
    if (!now || !later)
        return state.SkipWithError(now ? "the film isn't seen and heard" : "it isn't seen and heard");
    state.counters["recorded_ms"] = *later * 1000;
    // A time can't be negative, so the sign is dropped here. recorded_ms keeps it: above zero the
    // sound is late.
    for (auto _ : state)
        state.SetIterationTime(std::abs(*now));
}

// 25 pictures a second, each of other squares.
void show_video(const std::string& display) {
    part_t screen(display, {100, 100, 500, 400});
    screen.cover();
    // The seed is fixed, so every run shows the same pictures. The loop has no end of its own and
    // runs until its process is stopped.
    for (std::minstd_rand random(1);; sleep_ms(40)) {
        // 15 rows of 20 squares make 300 new colours for each picture, which leaves little of the
        // one before to build on.
        for (int32_t y = 0; y < 300; y += 20) {
            for (int32_t x = 0; x < 400; x += 20)
                screen.paint({x, y, x + 20, y + 20}, static_cast<uint32_t>(random()) & 0xffffff);
        }
    }
}

// Somebody who listens, and fetches a file meanwhile.
void listen(test_frontend_t& frontend, bool has_file) {
    test_view_t view;
    auto session = frontend.call(view, {.address = thin_road_t::host_address, .password = password});
    EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
    std::atomic<int> opened = 0;
    file_call_t here, there;
    frontend.on_ui([&] {
        files_t& files = *session->find<files_t>();
        // It counts only folders that have opened well, and the wait below needs both. The counter
        // is atomic because it is read outside the UI thread.
        const auto count = [&](io_result_t result, const string_t&) { opened += result == io_ok; };
        here = files.here().open("/tmp", count);
        there = files.there().open("/tmp/from", count);
    });
    EXPECT_TRUE(eventually([&] { return opened == 2; }));
    if (has_file)
        frontend.on_ui([&] { session->find<files_t>()->copy(session->find<files_t>()->there(), {"file"}); });
    while (!pair_t::is_done())
        sleep_ms(50);
    // Both calls hold a callback that refers to the local counter, so they are let go before this
    // function returns, and before the session ends.
    frontend.on_ui([&] { here = there = nullptr; });
    frontend.end(session);
}

void speech(benchmark::State& state, bool has_others) {
    setenv("LC_ALL", "C.UTF-8", 1);
    pair_t pair("kl.security.permission_profiles._default.permissions.file_manager=1\\n");
    const thin_road_t road(pair.viewer.machine, pair.host.machine);
    // 50 MB are 400 Mbit and take at least 200 s at 2 Mbit/s, so the copy outlasts the minute that
    // is measured.
    pair.host.machine.output("mkdir -p /tmp/from && head -c 50000000 /dev/urandom >/tmp/from/file", anna);
    const test_speaker_t host_speaker(pair.host.machine), viewer_speaker(pair.viewer.machine);
    const auto here = host_speaker.ear(), there = viewer_speaker.ear();
    const scratch_dir_t folder;
    // A word of 1000 ms and a pause of 450 ms make about 41 words in the minute.
    const test_player_t player(folder / "speech", host_speaker.address(), "speaker", tone(1000, 450));
    std::optional<child_process_t> video;
    if (has_others)
        video.emplace(pair.host.machine.run([] { show_video(display); }));
    pair.view([&](test_frontend_t& frontend) { listen(frontend, has_others); },
              [&] {
                  // The first words come while the session still settles. Both ears forget them,
                  // so that they count neither as delay nor as gaps.
                  eventually([&] { return there->sounds().size() > 10; });
                  there->clear();
                  here->clear();
                  sleep_ms(60000);
              });
    // Whole words are 450 ms apart, so a shorter silence than 300 ms means that a word was broken
    // off. That leaves 150 ms for a word that comes late.
    const auto gaps = [](const test_ear_t& ear) {
        // The silence between two words is a little shorter where the one before has come late.
        return std::ranges::count_if(ear.sounds(), [](const auto& sound) { return sound.silence_ms < 300; });
    };
    if (there->sounds().empty())
        return state.SkipWithError("nothing is heard");
    state.counters["words"] = static_cast<double>(there->sounds().size());
    state.counters["gaps"] = static_cast<double>(gaps(*there));
    // Gaps that are heard here already can't come from the line.
    state.counters["gaps_there"] = static_cast<double>(gaps(*here)); // where it is played
    for (auto _ : state)
        state.SetIterationTime(static_cast<double>(delay_ms(*here, *there)) / 1000);
}

// How long it takes from a click in the host's settings until the viewer hears nothing more, or something.
void control(benchmark::State& state) {
    setenv("LC_ALL", "C.UTF-8", 1);
    log_set_file_path("/dev/null");
    person_t viewer, host;
    const test_speaker_t host_speaker(host.machine), viewer_speaker(viewer.machine);
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    host.open_window();
    host.own_address();
    viewer.call("10.0.0.2");
    host.desktop.click("Accept");
    viewer.wait_until_in();
    const auto there = viewer_speaker.ear();
    const scratch_dir_t folder;
    // It has no silent part, so silence at the viewer means that a setting has switched it off.
    const test_player_t player(folder / "tone", host_speaker.address(), "speaker", tone(1000, 0));
    // The first click has to find the sound on, since the turns below count from there.
    eventually([&] { return there->hears(); });

    std::vector<int64_t> times;
    for (const auto& [person, name] :
         {std::pair(&host, "Enable audio transmission"), std::pair(&viewer, "Enable playback")}) {
        const child_process_t page = person->start({PROGRAM, "--show-settings"});
        person->desktop.click("Audio");
        // The place is found once and beforehand, so that the search for the text isn't measured.
        const point_t place = person->desktop.wait_for(name).place.center();
        for (int turn = 0; turn < 10; ++turn) {
            sleep_ms(1000);
            const stopwatch_t watch;
            person->desktop.click(place);
            // Even turns switch the sound off and odd ones on again: after turn 0 nothing may be
            // heard, after turn 1 something. Ten turns leave it on, as the other person's turns
            // need it.
            if (!eventually([&] { return there->hears() == (turn % 2 == 1); }))
                return state.SkipWithError(name);
            times.push_back(watch.elapsed());
        }
    }
    std::ranges::sort(times);
    state.counters["worst_ms"] = static_cast<double>(times.back()) / 1000;
    // The middle of the 20 times, from microseconds to seconds.
    for (auto _ : state)
        state.SetIterationTime(static_cast<double>(times[times.size() / 2]) / 1e6);
}

const auto configure = [](benchmark::internal::Benchmark* one) {
    // The work is done once, outside the loop over the state, which only hands over the time
    // measured by hand. More iterations would just repeat the same number.
    one->Iterations(1)->Repetitions(1)->UseManualTime()->Unit(benchmark::kMillisecond);
};
BENCHMARK_CAPTURE(lips, pulseaudio, test_sound_server_t::pulseaudio)
    ->Name("lips/pulseaudio")
    ->Apply(configure);
BENCHMARK_CAPTURE(lips, pipewire, test_sound_server_t::pipewire)->Name("lips/pipewire")->Apply(configure);
BENCHMARK(control)->Apply(configure);
BENCHMARK_CAPTURE(speech, ours, true)->Name("speech/ours")->Apply(configure);
BENCHMARK_CAPTURE(speech, plain, false)->Name("speech/plain")->Apply(configure);

} // namespace
} // namespace app
