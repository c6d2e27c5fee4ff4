#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <csignal>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/threads/msg_loop.h"
#include "channels/sound_receiver.h"
#include "channels/sound_sender.h"
#include "config/resources.h"
#include "desktop/test_bus.h"
#include "feature/quiet_session.h"

// For tests and benchmarks only.
namespace app {

// A sound server of the test's own, which all programs find that this process starts from then on.
//
//   test_sound_server_t server(test_sound_server_t::pipewire);
//   server.start({"speaker", "headphones"});              // the first is the default
//   server.control({"set-default-sink", "headphones"});   // pactl
class test_sound_server_t {
public:
    enum kind_t { pulseaudio, pipewire };
    explicit test_sound_server_t(kind_t kind) : kind_(kind) {
        std::filesystem::create_directory(path("pulse"));
        chmod(path("pulse").c_str(), 0700);
        setenv("XDG_RUNTIME_DIR", path("").c_str(), 1);
        setenv("HOME", path("").c_str(), 1);
        setenv("PULSE_SERVER", ("unix:" + path("pulse/native")).c_str(), 1);
        unsetenv("DISPLAY");
        if (kind == pipewire) {
            bus_.emplace(); // its session manager needs one
            // Looking for headphones, it would end where there has never been a login manager.
            const std::string settings = path(".config/wireplumber/bluetooth.lua.d");
            std::filesystem::create_directories(settings);
            write_file((settings + "/80-none.lua").c_str(), "bluez_monitor.enabled = false\n");
        }
    }
    ~test_sound_server_t() { stop(); }

    void start(const std::vector<std::string>& outputs) {
        const auto run = [&](std::vector<std::string> arguments) {
            programs_.push_back(start_program({.arguments = std::move(arguments), .output = path("log")}));
        };
        if (kind_ == pulseaudio) {
            run({"pulseaudio",
                 "-n",
                 "--daemonize=no",
                 "--exit-idle-time=-1",
                 "--use-pid-file=no",
                 "--disable-shm=yes",
                 "-L",
                 "module-native-protocol-unix auth-anonymous=1",
                 "-L",
                 "module-suspend-on-idle timeout=2"});
        } else {
            run({"pipewire"});
            eventually([&] { // where its socket is, it may not listen yet
                return start_program({.arguments = {"pw-cli", "info", "0"}, .output = "/dev/null"}).wait() ==
                       0;
            });
            run({"wireplumber"});
            run({"pipewire-pulse"});
            // It makes an output of its own where there is none. If that goes again while the session manager
            // is looking at it, nothing is connected for 20 seconds.
            eventually([&] { return control({"info"}).find("Sink: auto_null") != std::string::npos; });
        }
        if (!eventually([&] { return !control({"info"}).empty(); }))
            throw std::runtime_error("The sound server doesn't start: " + read_file(path("log")));
        for (const std::string& output : outputs)
            add_output(output);
        if (!outputs.empty())
            control({"set-default-sink", outputs.front()});
    }
    void stop(int signal = SIGTERM) {
        for (; !programs_.empty(); programs_.pop_back()) {
            ::kill(programs_.back().pid(), signal);
            programs_.back().wait();
        }
        for (const char* const left : {"pulse/native", "pipewire-0", "pipewire-0.lock"})
            std::filesystem::remove(path(left));
    }

    void add_output(const std::string& name) {
        numbers_[name] = control({"load-module",
                                  "module-null-sink",
                                  "sink_name=" + name,
                                  "sink_properties=device.description=" + name,
                                  "rate=48000"});
        EXPECT_TRUE(eventually([&] {
            return control({"list", "short", "sinks"}).find("\t" + name + "\t") != std::string::npos;
        }));
    }
    void remove_output(const std::string& name) { control({"unload-module", numbers_[name]}); }

    // What `pactl` answers; nothing where it fails.
    std::string control(std::vector<std::string> arguments) const {
        arguments.insert(arguments.begin(), {"timeout", "10", "pactl"});
        const std::string output = path("answer");
        std::filesystem::remove(output);
        const int status = start_program({.arguments = arguments, .output = output}).wait();
        std::string answer = read_file(output);
        while (answer.ends_with('\n'))
            answer.pop_back();
        return status != 0 ? "" : answer.empty() ? " " : answer;
    }
    std::string path(const char* name) const { return (folder_ / name).c_str(); }

private:
    const kind_t kind_;
    const scratch_dir_t folder_;
    std::optional<test_bus_t> bus_;
    std::vector<child_process_t> programs_;
    std::map<std::string, std::string> numbers_;
};

// Plays something on an output, again and again, as any program does, and waits where there is none.
class test_player_t {
public:
    test_player_t(const test_sound_server_t& server, const std::string& output,
                  const std::vector<int16_t>& mono)
        : test_player_t(server.path(("sound " + output).c_str()), std::getenv("PULSE_SERVER"), output, mono) {
    }
    // With the file that it needs.
    test_player_t(const string_t& file, const std::string& server, const std::string& output,
                  const std::vector<int16_t>& mono) {
        std::string bytes;
        while (bytes.size() < size_t{60} * 48000 * 4) {
            for (const int16_t value : mono) {
                const int16_t both[] = {value, value};
                bytes.append(reinterpret_cast<const char*>(both), sizeof(both));
            }
        }
        write_file(file, bytes);
        process_.emplace([&] {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            for (;; usleep(100000)) {
                start_program({.arguments = {"pacat",
                                             "--raw",
                                             "--rate=48000",
                                             "--latency-msec=40",
                                             "-s",
                                             server,
                                             "-d",
                                             output,
                                             file.c_str()},
                               .output = "/dev/null"})
                    .wait();
            }
            return 0;
        });
    }

private:
    std::optional<child_process_t> process_;
};

// Listens at a source, and notes when something begins to sound there, and how long it was silent before.
class test_ear_t {
public:
    explicit test_ear_t(const std::string& source) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe");
        process_.emplace(
            start_program({.arguments = {"sh",
                                         "-c",
                                         "exec parec --raw --rate=48000 --channels=1 --latency-msec=10 "
                                         "-d \"$0\" >&3 3>&-",
                                         source},
                           .descriptor = ends[1]}));
        close(ends[1]);
        pipe_ = ends[0];
        thread_.start("ear");
    }
    ~test_ear_t() {
        process_.reset();
        thread_.join();
        close(pipe_);
    }

    struct sound_t {
        int64_t start_us;
        uint32_t silence_ms; // before it
    };
    std::vector<sound_t> sounds() const {
        const std::lock_guard guard(mutex_);
        return sounds_;
    }
    void clear() {
        const std::lock_guard guard(mutex_);
        sounds_.clear();
    }
    uint64_t loud_ms() const { return loud_ / 48; } // in all
    bool hears() const { return !is_silent(100); }
    bool is_silent(int64_t ms) const { return clock().elapsed() - last_loud_us_ >= ms * 1000; }

    static const stopwatch_t& clock() {
        static const stopwatch_t clock;
        return clock;
    }

private:
    void listen() {
        std::array<int16_t, 240> samples;
        uint32_t silent = 48000;
        for (ssize_t count = 0; (count = read(pipe_, samples.data(), sizeof(samples))) > 0;) {
            const int64_t now = clock().elapsed();
            for (size_t i = 0; i < static_cast<size_t>(count) / 2; ++i) {
                if (std::abs(samples[i]) < 1000) {
                    ++silent;
                    continue;
                }
                if (silent > 96) { // 2 ms: no wave of a tone is that long
                    const std::lock_guard guard(mutex_);
                    sounds_.push_back({now, silent / 48});
                }
                silent = 0;
                ++loud_;
                last_loud_us_ = now;
            }
        }
    }

    std::optional<child_process_t> process_;
    int pipe_ = -1;
    mutable std::mutex mutex_; // guards the sounds
    std::vector<sound_t> sounds_;
    std::atomic<uint64_t> loud_ = 0;
    std::atomic<int64_t> last_loud_us_ = -1000000;
    thread_t thread_{callable_t<void()>(this, &test_ear_t::listen)};
};

// How much later the same sounds are heard there: the middle one of the delays.
inline int64_t delay_ms(const test_ear_t& here, const test_ear_t& there) {
    const std::vector<test_ear_t::sound_t> played = here.sounds();
    std::vector<int64_t> delays;
    for (const test_ear_t::sound_t& heard : there.sounds()) {
        int64_t delay = INT64_MAX;
        for (const test_ear_t::sound_t& each : played)
            delay = each.start_us < heard.start_us ? heard.start_us - each.start_us : delay;
        delays.push_back(delay / 1000);
    }
    std::ranges::sort(delays);
    return delays.empty() ? INT64_MAX : delays[delays.size() / 2];
}

// One end of a session in which there is only sound. The other one is in another process, as it is in life: a
// PipeWire client that plays and records gets its recording in bursts.
class test_sound_end_t final : public quiet_session_t {
public:
    test_sound_end_t(session_side_t side, int line, const std::string& fingerprint, const std::string& other)
        : side_(side), line_(line), strand_(pool_.workers()), port_(strand_) {
        settings_.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings_.add_file_layer(layer_id_t::user, folder_ / "user.conf", 0600);
        settings_.add_text_layer(layer_id_t::fixed, "kl.vorlix.fpr=" + fingerprint + "\n");
        route_ = make_ref<local::route_t>();
        route_->is_direct = route_->is_near = true;
        route_->fingerprint = other;
        pool_.start();
        ui_.start("ui");
        port_.open();
        make_ = side == session_side_t::host ? sound_for_viewers(settings_) : sound_of_hosts();
        strand_.send([&] { feature_ = make_(*this); }); // there, since it may ask for settle() at once
        handlers_ = feature_->peer_handlers();
        if (side == session_side_t::host)
            handlers_.push_back(record_handler<peer::command_t>([this](const auto& command) {
                if (session_command_t{command->command} == session_command_t::audio)
                    is_wanted_ = command->argument != 0;
                else
                    feature_->on_command(session_command_t{command->command}, command->argument);
                settle();
            }));
        for (const record_handler_t& handler : handlers_)
            handler.add_reader(records_);
        strand_.send([&] {
            for (const record_handler_t& handler : feature_->service_handlers())
                handler.call(route_);
            settle();
        });
        reader_.start("reader");
    }
    ~test_sound_end_t() {
        end();
        make_ = {};
        close(line_);
    }

    void end() { // the process goes on
        if (!feature_)
            return;
        shutdown(line_, SHUT_RDWR);
        reader_.join();
        strand_.send([&] {
            if (is_active_)
                feature_->set_active(false);
        });
        port_.close();
        feature_.reset();
    }

    config_store_t& settings() { return settings_; }
    session_feature_t& feature() { return *feature_; }
    uint32_t records() const { return records_seen_; } // that have come or gone

    session_side_t side() const override { return side_; }
    const process_t& process() const override { return process_; }
    peer_choices_t& choices() override { return choices_; }
    ref_ptr<local::route_t> route() const override { return route_; }
    void send(const peer::record_t& record, uint8_t /*key*/) override {
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        prot_write_typed(record, writer);
        ++records_seen_;
        ::send(line_, bytes.unread().data(), bytes.size(), MSG_NOSIGNAL);
    }
    bool has_room(uint32_t /*channel*/) const override { return !settings_.is_on("test.line_is_full"); }
    void check_settings() override { port_.post({this, &test_sound_end_t::settle}); }
    strand_t& strand() override { return strand_; }

private:
    // As the real sessions do: what one of them wants and the other one can becomes active at both.
    void settle() {
        const bool choice = feature_->choice(permission_id_t::audio).value_or(true);
        if (side_ == session_side_t::viewer && std::exchange(is_wanted_, choice) != choice)
            command(session_command_t::audio, choice);
        const bool is_active =
            side_ == session_side_t::viewer || (is_wanted_ && feature_->offers(permission_id_t::audio));
        if (std::exchange(is_active_, is_active) != is_active)
            feature_->set_active(is_active);
    }
    void read() {
        std::vector<uint8_t> bytes(65536);
        for (ssize_t count = 0; (count = recv(line_, bytes.data(), bytes.size(), 0)) > 0;) {
            byte_fifo_t fifo;
            fifo.append({bytes.data(), static_cast<size_t>(count)});
            byte_reader_be_t reader(fifo);
            const auto record = records_.read(reader);
            ++records_seen_;
            port_.post([this, record] {
                for (const record_handler_t& handler : handlers_)
                    handler.call(record);
            });
        }
    }

    const session_side_t side_;
    const int line_;
    const scratch_dir_t folder_;
    config_store_t settings_;
    worker_pool_t pool_{2};
    msg_loop_t ui_;
    union { // no X server is there, and sound needs none
        x_dispatcher_t x11_;
    };
    const process_t process_{.settings = settings_, .pool = pool_, .ui = ui_, .x11 = x11_};
    peer_choices_t choices_{settings_, [this] { check_settings(); }};
    strand_t strand_;
    msg_port_t port_;
    ref_ptr<local::route_t> route_;
    feature_maker_t make_;
    std::unique_ptr<session_feature_t> feature_;
    std::vector<record_handler_t> handlers_;
    prot_registry_t records_;
    std::atomic<uint32_t> records_seen_ = 0;
    bool is_wanted_ = true, is_active_ = false; // only for the strand
    thread_t reader_{callable_t<void()>(this, &test_sound_end_t::read)};
};

// A session of two computers, whose loudspeakers belong to one server.
class test_sound_session_t {
public:
    struct computer_t {
        std::string fingerprint, output;
    };
    test_sound_session_t(const computer_t& host, const computer_t& viewer) {
        int ends[2], control[2];
        if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0 ||
            socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, control) != 0)
            throw std::runtime_error("no socket");
        host_.emplace([&] {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            close(ends[0]);
            close(control[0]);
            test_sound_end_t end(session_side_t::host, ends[1], host.fingerprint, viewer.fingerprint);
            char text[256];
            for (ssize_t count = 0; (count = recv(control[1], text, sizeof(text), 0)) > 0;) {
                const std::string setting(text, static_cast<size_t>(count));
                const size_t middle = setting.find('=');
                end.settings().write(layer_id_t::user, setting.substr(0, middle), setting.substr(middle + 1));
            }
            return 0;
        });
        close(ends[1]);
        close(control[1]);
        control_ = control[0];
        viewer_line_ = ends[0];
        set_host("kl.audio.playback_device", host.output);
        host_fingerprint_ = host.fingerprint;
        computer_ = viewer;
    }
    // Once all hosts have begun: the copy of a process that has used the library can't use it.
    void begin() {
        const computer_t& viewer = computer_;
        viewer_ = std::make_unique<test_sound_end_t>(
            session_side_t::viewer, viewer_line_, viewer.fingerprint, host_fingerprint_);
        set_viewer("kl.audio.playback_device", viewer.output);
    }
    ~test_sound_session_t() {
        shutdown(control_, SHUT_RDWR); // others may have copies of it
        close(control_);
        host_->wait();
    }

    void set_host(const std::string& key, const std::string& value) {
        const std::string text = key + "=" + value;
        EXPECT_GT(send(control_, text.data(), text.size(), 0), 0);
    }
    void set_viewer(const std::string& key, const std::string& value) {
        viewer_->settings().write(layer_id_t::user, key, value);
    }
    uint32_t records() const { return viewer_->records(); }
    int host_pid() const { return host_->pid(); }

private:
    int control_ = -1, viewer_line_ = -1;
    std::string host_fingerprint_;
    computer_t computer_;
    std::optional<child_process_t> host_;
    std::unique_ptr<test_sound_end_t> viewer_;
};

} // namespace app
