#include <opus/opus.h>

#include <cmath>
#include <iostream>
#include <numbers>
#include <random>
#include <set>
#include <sstream>
#include <thread>

#include "channels/test_sound.h"

namespace app {
namespace {

std::vector<int16_t> tone(double loud_ms, double silent_ms = 0) {
    std::vector<int16_t> samples(static_cast<size_t>((loud_ms + silent_ms) * 48));
    for (size_t i = 0; i < static_cast<size_t>(loud_ms * 48); ++i)
        samples[i] = static_cast<int16_t>(
            8000 * std::sin(2 * std::numbers::pi * 1000 * static_cast<double>(i) / 48000));
    return samples;
}

class sound : public testing::TestWithParam<test_sound_server_t::kind_t> {
protected:
    sound() { log_set_file_path("/dev/null"); }

    // Where our stream is: the name of an output; nothing where there is none.
    std::string place(bool is_recording) const {
        const auto row_with = [&](const std::string& kind, size_t column, const std::string& value) {
            std::istringstream lines(server.control({"list", "short", kind}));
            for (std::string line; std::getline(lines, line);) {
                std::vector<std::string> fields;
                std::istringstream words(line);
                for (std::string word; words >> word;)
                    fields.push_back(word);
                if (fields.size() > column && fields[column] == value)
                    return fields;
            }
            return std::vector<std::string>();
        };
        std::istringstream clients(server.control({"list", "short", "clients"}));
        for (std::string line; std::getline(clients, line);) {
            if (line.find("channels_test") == std::string::npos && line.find("Kelvane") == std::string::npos)
                continue;
            const auto stream =
                row_with(is_recording ? "source-outputs" : "sink-inputs", 2, line.substr(0, line.find('\t')));
            if (stream.empty())
                continue;
            const auto device = row_with(is_recording ? "sources" : "sinks", 0, stream[1]);
            stream_ = stream[0];
            return device.empty() ? "?" : device[1].substr(0, device[1].find(".monitor"));
        }
        return "";
    }
    void move(bool is_recording, const std::string& output) {
        if (!place(is_recording).empty())
            server.control({is_recording ? "move-source-output" : "move-sink-input",
                            stream_,
                            output + (is_recording ? ".monitor" : "")});
    }

    test_sound_server_t server{GetParam()};

private:
    mutable std::string stream_; // that place() has found
};
INSTANTIATE_TEST_SUITE_P(servers, sound,
                         testing::Values(test_sound_server_t::pulseaudio, test_sound_server_t::pipewire),
                         [](const auto& kind) { return kind.param ? "pipewire" : "pulseaudio"; });

TEST_P(sound, arrives_whole) {
    server.start({"speaker", "headphones"});
    test_sound_session_t session({"0a", "speaker"}, {"0b", "headphones"});
    session.begin();
    const test_ear_t here("speaker.monitor"), there("headphones.monitor");
    const test_player_t player(server, "speaker", tone(200, 200));
    EXPECT_TRUE(eventually([&] {
        return there.loud_ms() > 1000 && there.loud_ms() * 10 > here.loud_ms() * 7;
    })) << there.loud_ms()
        << " ms of " << here.loud_ms();
}

// How late it is, sound_bench measures. Most of that lies in the server: with its own values, two seconds.
TEST_P(sound, keeps_little_in_the_server) {
    server.start({"speaker"});
    pulse_t pulse;
    std::atomic<size_t> asked = 0, most_heard = 0;
    std::unique_ptr<pulse_stream_t> player, recorder;
    pulse.send([&] {
        const auto play = [&](std::span<sound_sample_t> samples) {
            size_t none = 0;
            asked.compare_exchange_strong(none, samples.size()); // at first, all that it keeps
            std::ranges::fill(samples, sound_sample_t{8000, 8000});
        };
        const auto hear = [&](pulse_stream_t::samples_t samples) {
            most_heard = std::max<size_t>(most_heard, samples.size());
        };
        const auto output = [](const auto&) { return string_t("speaker"); };
        const auto monitor = [](const auto&) { return string_t("speaker.monitor"); };
        player =
            std::make_unique<pulse_stream_t>(pulse, pulse_stream_t::way_t{.device = output, .play = play});
        recorder =
            std::make_unique<pulse_stream_t>(pulse, pulse_stream_t::way_t{.device = monitor, .hear = hear});
        player->set_open(true);
        recorder->set_open(true);
    });
    EXPECT_TRUE(eventually([&] { return asked > 0 && most_heard > 0; }));
    EXPECT_LE(asked, 100 * 48u);
    EXPECT_LE(most_heard, 50 * 48u);
    pulse.send([&] {
        player.reset();
        recorder.reset();
    });
}

// A recording that goes on is a microphone that listens.
TEST_P(sound, leaves_no_recording_behind) {
    server.start({"speaker"});
    pulse_t pulse;
    std::atomic<bool> is_heard = false;
    const pulse_stream_t::way_t way = {.device = [](const auto&) { return string_t("speaker.monitor"); },
                                       .hear = [&](auto) { is_heard = true; }};
    std::unique_ptr<pulse_stream_t> one;
    pulse.send([&] { one = std::make_unique<pulse_stream_t>(pulse, way); });
    ASSERT_TRUE(eventually([&] {
        bool is_known = false;
        pulse.send([&] { is_known = pulse.known().sources.find("speaker.monitor"); });
        return is_known;
    }));
    pulse.send([&] { // closed before the server has answered
        one->set_open(true);
        one->set_open(false);
        one->set_open(true);
    });
    EXPECT_TRUE(eventually([&] { return is_heard.load(); }));
    pulse.send([&] { one->set_open(false); });
    EXPECT_TRUE(eventually([&] { return server.control({"list", "short", "source-outputs"}) == " "; }));
    pulse.send([&] { one.reset(); });
}

// The server lets a device sleep that nobody uses.
TEST(pulse_stream, keeps_its_microphone_awake) {
    log_set_file_path("/dev/null");
    test_sound_server_t server(test_sound_server_t::pulseaudio);
    server.start({"speaker"});
    server.control({"load-module", "module-sine-source", "source_name=microphone", "rate=48000"});
    pulse_t pulse;
    std::atomic<uint32_t> heard = 0;
    const pulse_stream_t::way_t way = {.device = [](const auto&) { return string_t("microphone"); },
                                       .hear = [&](auto) { ++heard; }};
    std::unique_ptr<pulse_stream_t> stream;
    pulse.send([&] {
        stream = std::make_unique<pulse_stream_t>(pulse, way);
        stream->set_open(true);
    });
    EXPECT_TRUE(eventually([&] { return heard > 0; }));
    sleep_ms(4000); // twice as long as the server waits
    const uint32_t before = heard;
    EXPECT_TRUE(eventually([&] { return heard > before + 10; }));
    pulse.send([&] { stream.reset(); });
}

// SEED and TURNS in the environment make it go other ways, and longer.
TEST_P(sound, finds_its_devices_whatever_happens) {
    const char* const seed = std::getenv("SEED");
    const char* const turns = std::getenv("TURNS");
    std::mt19937 random(seed ? static_cast<uint32_t>(std::atoi(seed)) : 1);
    const std::string names[] = {"a", "b", "c"};

    std::set<std::string> plugged = {"a", "b"};
    struct stream_t {
        std::string chosen, moved_to;
    } streams[2];
    bool runs = true;
    server.start({"a", "b"});
    test_sound_session_t session({"0a", ""}, {"0b", ""});
    session.begin();
    const auto wanted = [&](const stream_t& stream) {
        if (plugged.contains(stream.chosen))
            return stream.chosen;
        const std::string info = server.control({"info"}), title = "Default Sink: ";
        const size_t start = info.find(title) + title.size();
        return info.substr(start, info.find('\n', start) - start);
    };

    for (int turn = 0, end = turns ? std::atoi(turns) : 4; turn < end; ++turn) {
        std::string story = std::to_string(turn) + ": ";
        for (uint32_t count = 1 + random() % 2; count > 0; --count) {
            const std::string name = names[random() % std::size(names)];
            const bool is_host = random() % 2;
            const std::string who = is_host ? "host " : "viewer ";
            stream_t& stream = streams[is_host];
            const uint32_t action = random() % 12;
            if (!runs || action == 0) {
                if (runs)
                    server.stop(random() % 2 ? SIGTERM : SIGKILL);
                else
                    server.start({"a", "b"});
                story += runs ? "the server stops; " : "it starts; ";
                runs = !runs;
                plugged = {"a", "b"};
            } else if (action < 4 && !plugged.contains(name)) {
                story += name + " is plugged in; ";
                server.add_output(name);
                plugged.insert(name);
            } else if (action < 4 && plugged.size() > 1) {
                story += name + " is unplugged; ";
                server.remove_output(name);
                plugged.erase(name);
            } else if (action < 6 && plugged.contains(name)) {
                story += name + " is the default; ";
                server.control({"set-default-sink", name});
            } else if (action < 9) {
                const std::string chosen = random() % 3 ? name : "";
                story += who + "chooses '" + chosen + "'; ";
                if (stream.chosen != chosen)
                    stream = {.chosen = chosen, .moved_to = ""};
                is_host ? session.set_host("kl.audio.playback_device", chosen)
                        : session.set_viewer("kl.audio.playback_device", chosen);
            } else if (plugged.contains(name)) {
                // Who has moved it can't be told if the server moves streams at the same moment.
                sleep_ms(2500);
                const std::string before = place(is_host);
                if (before.empty() || before == name)
                    continue;
                story += who + "moves to " + name + "; ";
                move(is_host, name);
                sleep_ms(300);
                if (GetParam() == test_sound_server_t::pipewire && place(is_host) != name)
                    continue; // it doesn't always obey
                stream.moved_to = name == wanted(stream) ? "" : name;
            }
        }
        if (!runs)
            continue;
        const stopwatch_t watch;
        std::vector<std::unique_ptr<test_player_t>> players; // new ones: the server moves them, too
        for (const std::string& name : plugged)
            players.push_back(std::make_unique<test_player_t>(server, name, tone(1000)));
        for (const bool is_host : {false, true}) {
            const stream_t& stream = streams[is_host];
            std::string expected, found;
            EXPECT_TRUE(eventually([&] {
                expected = plugged.contains(stream.moved_to) ? stream.moved_to : wanted(stream);
                found = place(is_host);
                return found == expected;
            })) << (is_host ? "host, " : "viewer, ")
                << story << "on " << found << ", not on " << expected;
        }
        if (seed)
            std::cerr << story << watch.elapsed() / 1000 << " ms\n";
    }
}

// How often the threads with that name have waited.
uint64_t waits(int pid, const std::string& name) {
    uint64_t count = 0;
    for (const auto& task : std::filesystem::directory_iterator("/proc/" + std::to_string(pid) + "/task")) {
        const std::string status = read_file((task.path() / "status").string());
        if (status.starts_with("Name:\t" + name + "\n"))
            count +=
                std::strtoull(status.c_str() + status.find("voluntary_ctxt_switches:") + 24, nullptr, 10);
    }
    return count;
}

TEST_P(sound, costs_nothing_while_it_is_silent) {
    server.start({"speaker", "headphones"});
    test_sound_session_t session({"0a", "speaker"}, {"0b", "headphones"});
    session.begin();
    {
        const test_player_t player(server, "speaker", tone(1000));
        ASSERT_TRUE(eventually([&] { return session.records() > 50; }));
    }
    EXPECT_GT(waits(session.host_pid(), "sound"), 0u);
    const auto cost = [&] {
        std::vector<uint64_t> counts = {session.records()};
        if (GetParam() != test_sound_server_t::pipewire) // which delivers silence for ever
            counts.insert(counts.end(), {waits(session.host_pid(), "sound"), waits(getpid(), "sound")});
        return counts;
    };
    EXPECT_TRUE(eventually([&] { // once the server lets its devices sleep, too
        const auto before = cost();
        sleep_ms(2000);
        return cost() == before;
    }));
}

TEST_P(sound, needs_no_loudspeaker_for_a_host_that_sends_silence) {
    server.start({"speaker"});
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
    const test_sound_end_t viewer(session_side_t::viewer, ends[1], "0b", "0a");
    std::atomic<bool> is_heard = false, is_over = false;
    std::thread host([&] {
        const std::unique_ptr<OpusEncoder, decltype(&opus_encoder_destroy)> encoder(
            opus_encoder_create(48000, 1, OPUS_APPLICATION_AUDIO, nullptr), &opus_encoder_destroy);
        for (uint32_t number = 0; !is_over; ++number) {
            const std::vector<int16_t> samples = is_heard ? tone(0, 20) : tone(20);
            peer::sound_t record;
            record.number = static_cast<uint8_t>(number);
            record.frame = blob_alloc(1275);
            record.frame.truncate(static_cast<uint32_t>(
                opus_encode(encoder.get(), samples.data(), 960, record.frame.writable(), 1275)));
            byte_fifo_t bytes;
            byte_writer_be_t writer(bytes);
            prot_write_typed(record, writer);
            send(ends[0], bytes.unread().data(), bytes.size(), MSG_NOSIGNAL);
            sleep_ms(20);
        }
    });
    const auto streams = [&] { return server.control({"list", "short", "sink-inputs"}); };
    EXPECT_TRUE(eventually([&] { return streams().size() > 1; }));
    is_heard = true;
    EXPECT_TRUE(eventually([&] { return streams() == " "; }));
    for (int i = 0; i < 50; ++i)
        EXPECT_EQ(streams(), " ");
    is_over = true;
    host.join();
    close(ends[0]);
}

TEST_P(sound, follows_each_switch) {
    server.start({"speaker", "headphones"});
    test_sound_session_t session({"0a", "speaker"}, {"0b", "headphones"});
    session.begin();
    const test_player_t player(server, "speaker", tone(1000));
    const test_ear_t ear("headphones.monitor");
    ASSERT_TRUE(eventually([&] { return ear.hears(); }));
    const struct {
        bool is_host;
        const char *key, *off, *on;
    } switches[] = {
        {true, "kl.audio.transmit", "false", "true"},
        {true, "kl.audio.transmit_mode", "0", "3"},
        {true, "kl.audio.transmit_use_monitor", "false", "true"}, // the source is one that doesn't exist
        {false, "kl.audio.playback", "false", "true"},
        {false, "kl.audio.playback_mode", "0", "1"},
        {true, "test.line_is_full", "true", "false"}, // nothing waits for it, to be heard much later
    };
    session.set_host("kl.audio.transmit_source", "nowhere");
    for (const auto& [is_host, key, off, on] : switches) {
        for (const bool is_on : {false, true}) {
            is_host ? session.set_host(key, is_on ? on : off) : session.set_viewer(key, is_on ? on : off);
            EXPECT_TRUE(eventually([&] { return is_on ? ear.hears() : ear.is_silent(500); })) << key;
            EXPECT_TRUE(eventually([&] {
                const uint32_t records = session.records();
                sleep_ms(100);
                return (session.records() > records) == is_on;
            })) << key;
        }
    }
}

// Each computer's user sees the other one.
TEST_P(sound, never_goes_in_circles) {
    server.start({"a", "b"});
    test_sound_session_t to_b({"0a", "a"}, {"0b", "b"});
    test_sound_session_t to_a({"0b", "b"}, {"0a", "a"});
    to_a.begin();
    to_b.begin();
    const test_ear_t at_a("a.monitor"), at_b("b.monitor");
    const auto is_silent_soon = [&] {
        return eventually([&] { return at_a.is_silent(1500) && at_b.is_silent(1500); });
    };
    for (const std::string from : {"a", "b"}) {
        const test_ear_t& there = from == "a" ? at_b : at_a;
        {
            const test_player_t player(server, from, tone(1000));
            EXPECT_TRUE(eventually([&] { return there.hears(); })) << from;
            const uint64_t before = there.loud_ms(); // and it goes on
            EXPECT_TRUE(eventually([&] { return there.loud_ms() > before + 2000; })) << from;
        }
        EXPECT_TRUE(is_silent_soon()) << from;
    }
    {
        const test_player_t one(server, "a", tone(1000)), other(server, "b", tone(1000));
        sleep_ms(3000);
    }
    EXPECT_TRUE(is_silent_soon());
}

// A recording begins with that command, and relies on the answer. No server is needed for it.
TEST(sound_sender, tells_where_its_stream_begins_anew) {
    log_set_file_path("/dev/null");
    setenv("PULSE_SERVER", "unix:/nowhere", 1);
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
    const test_sound_end_t host(session_side_t::host, ends[1], "0a", "0b");
    const uint8_t reset[] = {7, 18, 0, 0, 0, 0};
    ASSERT_EQ(send(ends[0], reset, sizeof(reset), 0), ssize_t{sizeof(reset)});
    std::vector<uint8_t> answer(100);
    answer.resize(static_cast<size_t>(recv(ends[0], answer.data(), answer.size(), 0)));
    EXPECT_EQ(answer, (std::vector<uint8_t>{67, 2, 0, 0, 0, 0, 0, 0, 0, 0, 1}));
    close(ends[0]);
}

// As where somebody switches the sound off at once.
TEST(pulse, tells_nothing_to_who_has_gone) {
    log_set_file_path("/dev/null");
    setenv("PULSE_SERVER", "unix:/nowhere", 1);
    struct listener_t final : pulse_t::user_t {
        void on_devices() override { ++calls; }
        std::atomic<uint32_t> calls = 0;
    };
    pulse_t pulse;
    listener_t first, second;
    pulse.add(first);
    EXPECT_TRUE(eventually([&] { return first.calls > 0; })); // it has tried to find a server
    pulse.send([&] {
        pulse.add(second);
        pulse.remove(second);
    });
    pulse.send([] {});
    EXPECT_EQ(second.calls, 0u);
    pulse.remove(first);
}

// Its window may stay open for months after the last viewer has gone. No server is needed for that.
TEST(sound_sender, leaves_the_server_alone_after_the_last_session) {
    log_set_file_path("/dev/null");
    setenv("PULSE_SERVER", "unix:/nowhere", 1);
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends), 0);
    test_sound_end_t host(session_side_t::host, ends[1], "0a", "0b");
    EXPECT_TRUE(eventually([] { return threads_named("sound") == 1; }));
    host.end();
    EXPECT_TRUE(eventually([] { return threads_named("sound") == 0; }));
    close(ends[0]);
}

} // namespace
} // namespace app
