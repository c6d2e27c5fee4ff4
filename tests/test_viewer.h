#pragma once

#include <grp.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/stat.h>

#include <condition_variable>
#include <csignal>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "app/frontend_runner.h"
#include "app/program.h"
#include "base/threads/msg_loop.h"
#include "display/pixel_kernels.h"
#include "input/test_typing.h"
#include "net/test_network.h"
#include "security/permission_profiles.h"
#include "session/viewer/viewer_features.h"

// For tests only: what a viewer's process is but for its windows, so that whole sessions run without any.
namespace app {

using vorlix::machines_test_t;
using vorlix::test_machine_t;

// What stands in for a session's window.
class test_view_t final : public session_window_t {
public:
    // Waits until the session has said this: "state 4", "password 1", "event 3", "close".
    [[nodiscard]] bool has_heard(const std::string& text, uint32_t ms = 180000) {
        std::unique_lock lock(mutex_);
        return changed_.wait_for(lock, std::chrono::milliseconds(ms), [&] {
            for (size_t i = seen_; i < heard_.size(); ++i) {
                if (heard_[i] == text) {
                    seen_ = i + 1;
                    return true;
                }
            }
            return false;
        });
    }
    std::string heard() {
        const std::lock_guard lock(mutex_);
        std::string all;
        for (const std::string& text : heard_)
            all += text + "\n";
        return all;
    }
    ref_ptr<remote_picture_t> picture(uint8_t monitor = 0) {
        const std::lock_guard lock(mutex_);
        return pictures_[monitor];
    }
    // The next picture after the `count` first ones.
    [[nodiscard]] uint64_t wait_for_picture(uint64_t count, uint32_t ms = 180000) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, std::chrono::milliseconds(ms), [&] { return shown_ > count; });
        return shown_;
    }
    uint64_t shown() {
        const std::lock_guard lock(mutex_);
        return shown_;
    }

    void show_connection_state(connection_state_t state, result_t reason) override {
        const std::string number = std::to_string(static_cast<uint32_t>(state));
        hear("state " + number +
             (state == connection_state_t::closed ? " " + std::string(reason.to_string().view()) : ""));
    }
    void show_notice(const session_notice_t& notice) override { hear(std::string("notice ") + notice.title); }
    void show_password_dialog(bool /*may_remember*/, uint32_t flags) override {
        hear("password " + std::to_string(flags));
    }
    void show_two_factor_dialog() override { hear("code"); }
    void show_monitors(const array_t<peer::monitor_info_t>& monitors) override {
        hear("monitors " + std::to_string(monitors.count()));
    }
    void show_picture(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) override {
        const std::lock_guard lock(mutex_);
        pictures_[monitor] = picture;
        ++shown_;
        changed_.notify_all();
    }
    void clear_pictures() override {
        hear("cleared");
        const std::lock_guard lock(mutex_);
        pictures_.clear();
    }
    void set_pointer_shape(const ref_ptr<cursor_shape_t>& /*shape*/) override {}
    void set_pointer_place(std::optional<point_t> /*in_picture*/, bool /*is_idle*/) override {}
    void update_status() override {
        const std::lock_guard lock(mutex_);
        changed_.notify_all();
    }
    void follow_monitor(uint8_t monitor) override { hear("monitor " + std::to_string(monitor)); }
    void set_fullscreen(bool on) override { hear(on ? "fullscreen" : "window"); }
    void close() override { hear("close"); }

private:
    void hear(const std::string& text) {
        const std::lock_guard lock(mutex_);
        heard_.push_back(text);
        changed_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> heard_;
    size_t seen_ = 0;
    std::map<uint8_t, ref_ptr<remote_picture_t>> pictures_;
    uint64_t shown_ = 0;
};

// The picture as rows of red, green and blue, as "import rgb:" has them.
inline std::string pixels_of(const ref_ptr<remote_picture_t>& picture) {
    std::string pixels;
    if (!picture)
        return pixels;
    picture->read_anew();
    picture->read([&](const surface_t& shown, const block_map_t&) {
        for (int32_t y = 0; y < shown.height(); ++y) {
            for (int32_t x = 0; x < shown.width(); ++x) {
                const uint8_t* const pixel = shown.pixel(x, y); // blue comes first
                pixels.append(
                    {static_cast<char>(pixel[2]), static_cast<char>(pixel[1]), static_cast<char>(pixel[0])});
            }
        }
    });
    return pixels;
}

// The key events of somebody who writes this on an American keyboard.
inline std::vector<view_key_event_t> key_events(const std::string& text) {
    constexpr uint8_t shift = 50, enter = 36;
    const typist_t typist({"us", ""});
    std::vector<view_key_event_t> events;
    for (const char c : text) {
        const auto character = static_cast<uint8_t>(c);
        const stroke_t stroke = c == '\n' ? stroke_t{enter, {}} : typist.strokes(character).at(0);
        const uint32_t keysym = c == '\n' ? XKB_KEY_Return : character;
        const uint32_t state = stroke.modifiers.empty() ? 0 : ShiftMask;
        if (state)
            events.push_back({shift, XKB_KEY_Shift_L, 0, true});
        events.push_back({stroke.keycode, keysym, state, true});
        events.push_back({stroke.keycode, keysym, state, false});
        if (state)
            events.push_back({shift, XKB_KEY_Shift_L, state, false});
    }
    return events;
}

// A line to another computer that takes its time: whoever connects to `port` here is connected there. Like
// TCP over a bad line it brings everything, in order, but late and unevenly.
class slow_line_t {
public:
    struct quality_t {
        uint32_t delay_ms; // each way
        uint32_t jitter_ms = 0;
        double loss = 0;           // the part of all packets that has to be sent again
        uint32_t bytes_per_ms = 0; // that it carries each way, behind a router that keeps 100 ms of them
    };
    slow_line_t(uint16_t port, const char* address, quality_t quality) : quality_(quality) {
        const int on = 1;
        setsockopt(listener_.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
        limit_buffer(listener_);
        const sockaddr_in here = address_of("127.0.0.1", port);
        EXPECT_EQ(bind(listener_.fd(), reinterpret_cast<const sockaddr*>(&here), sizeof(here)), 0);
        EXPECT_EQ(listen(listener_.fd(), 8), 0); // from now on, it can be called
        thread_ = std::thread([this, there = address_of(address, 7070)] { accept(there); });
    }
    ~slow_line_t() {
        ends_ = true;
        thread_.join();
        for (std::thread& thread : pumps_)
            thread.join();
    }

private:
    static sockaddr_in address_of(const char* text, uint16_t port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        inet_pton(AF_INET, text, &address.sin_addr);
        return address;
    }
    static bool is_readable(int socket) {
        pollfd waiting{socket, POLLIN, 0};
        return poll(&waiting, 1, 5) > 0;
    }

    // The kernel's own would hold seconds of a thin line.
    void limit_buffer(const fd_handle_t& socket) const {
        const int bytes = 8192;
        if (quality_.bytes_per_ms)
            setsockopt(socket.fd(), SOL_SOCKET, SO_RCVBUF, &bytes, sizeof(bytes));
    }

    void accept(const sockaddr_in& there) {
        const int on = 1;
        while (!ends_) {
            if (!is_readable(listener_.fd()))
                continue;
            const auto near =
                std::make_shared<fd_handle_t>(::accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC));
            const auto far = std::make_shared<fd_handle_t>(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
            limit_buffer(*far);
            for (const auto& end : {near, far})
                setsockopt(end->fd(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
            if (connect(far->fd(), reinterpret_cast<const sockaddr*>(&there), sizeof(there)) != 0)
                continue;
            pumps_.emplace_back([this, near, far] { pump(*near, *far); });
            pumps_.emplace_back([this, near, far] { pump(*far, *near); });
        }
    }

    void pump(const fd_handle_t& from, const fd_handle_t& to) {
        struct piece_t {
            uint64_t due;
            std::string bytes;
        };
        std::deque<piece_t> on_the_way;
        std::minstd_rand random(1);
        uint64_t last_due = 0;
        const stopwatch_t time;
        int64_t free_us = 0; // when all has left that has come
        bool is_open = true;
        while (!ends_ && (is_open || !on_the_way.empty())) {
            pollfd waiting{from.fd(), POLLIN, 0};
            const bool is_full = free_us > time.elapsed() + 100'000;
            if (is_open && !is_full && poll(&waiting, 1, 1) > 0) {
                std::string bytes(quality_.bytes_per_ms ? 1460 : 65536, 0);
                const ssize_t size = read(from.fd(), bytes.data(), bytes.size());
                is_open = size > 0;
                bytes.resize(is_open ? static_cast<size_t>(size) : 0);
                const bool is_lost = random() % 1000 < quality_.loss * 1000;
                if (quality_.bytes_per_ms)
                    free_us = std::max(free_us, time.elapsed()) +
                              static_cast<int64_t>(bytes.size() * 1000 / quality_.bytes_per_ms);
                const int64_t queued_ms = std::max<int64_t>(free_us - time.elapsed(), 0) / 1000;
                last_due = std::max(last_due,
                                    monotonic_ms() + static_cast<uint64_t>(queued_ms) + quality_.delay_ms +
                                        random() % (quality_.jitter_ms + 1) +
                                        (is_lost ? 200 + 2 * quality_.delay_ms : 0));
                on_the_way.push_back({last_due, std::move(bytes)});
            } else if (!is_open || is_full) {
                sleep_ms(1);
            }
            while (!on_the_way.empty() && on_the_way.front().due <= monotonic_ms()) {
                const std::string& bytes = on_the_way.front().bytes;
                if (bytes.empty())
                    shutdown(to.fd(), SHUT_WR);
                else if (send(to.fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL) !=
                         static_cast<ssize_t>(bytes.size()))
                    return;
                on_the_way.pop_front();
            }
        }
        shutdown(from.fd(), SHUT_RDWR);
        shutdown(to.fd(), SHUT_RDWR);
    }

    const quality_t quality_;
    const fd_handle_t listener_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    std::atomic<bool> ends_ = false;
    std::vector<std::thread> pumps_; // only for the thread, until it has ended
    std::thread thread_;
};

// The calling process becomes one of the program's, of an ordinary user with the display of this machine.
inline void become(uint32_t user, const std::string& name, const std::string& display) {
    EXPECT_EQ(setgroups(0, nullptr), 0);
    EXPECT_EQ(setresgid(user, user, user), 0);
    EXPECT_EQ(setresuid(user, user, user), 0);
    prctl(PR_SET_PDEATHSIG, SIGKILL); // becoming somebody else has ended that
    setenv("HOME", ("/home/" + name).c_str(), 1);
    setenv("USER", name.c_str(), 1);
    setenv("DISPLAY", display.c_str(), 1);
    umask(0);
    set_own_version();
    log_set_file_path(string_format("/tmp/%s.trace", name.c_str()));
    pixel_kernels_init();
}

// Of this user's own installation, before its service starts.
inline void set_password(char_view_t password) {
    const installation_t installation;
    config_store_t store;
    ASSERT_TRUE(installation.load_settings(
        mode::local_service, {.written = {layer_id_t::system, layer_id_t::service}}, store));
    EXPECT_TRUE(permission_profiles_t(store).set_password(profile_default, password));
}

// A frontend without windows, in the calling process. Its service runs.
class test_frontend_t final : public service_listener_t {
public:
    explicit test_frontend_t(installation_t installation = installation_t(),
                             char_view_t fixed_settings = embedded_resource("fixed.txt"))
        : role_{mode::frontend,
                "frontend",
                {.written = {layer_id_t::user},
                 .only_read = {layer_id_t::system},
                 .fixed_settings = fixed_settings},
                true,
                nullptr},
          installation_(std::move(installation)) {
        ui_.start("ui");
        runner_.emplace(process_start_t{arguments_, installation_}, role_, ui_, *this);
        runner_->start();
    }
    ~test_frontend_t() override {
        runner_.reset();
        ui_.stop();
    }

    frontend_runner_t& runner() { return *runner_; }
    // On the thread of the windows, as all that a session is asked.
    template <class Call>
    void on_ui(Call call) {
        ui_.send([&] { call(); });
    }
    std::unique_ptr<session_t> call(session_window_t& view, const session_t::call_t& call) {
        std::unique_ptr<session_t> session;
        on_ui([&] { session = std::make_unique<session_t>(runner_->surroundings(), view, call); });
        return session;
    }
    void end(std::unique_ptr<session_t>& session) {
        on_ui([&] { session.reset(); });
    }

    void on_service(bool is_there) override { has_service = is_there; }
    void on_other_installation(bool /*is_called*/) override {
        ADD_FAILURE() << "another installation's service";
    }
    void on_network(const ref_ptr<ipc::network_state_t>& /*state*/) override {}
    void on_session(link_end_t link) override { offered = std::make_shared<link_end_t>(std::move(link)); }

    std::atomic<bool> has_service = false;
    std::shared_ptr<link_end_t> offered;

private:
    const command_line_args_t arguments_{{}, mode::frontend};
    const role_t role_;
    installation_t installation_;
    msg_loop_t ui_;
    std::optional<frontend_runner_t> runner_;
};

} // namespace app
