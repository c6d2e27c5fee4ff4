#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <random>
#include <thread>

#include "base/threads/test_support.h"
#include "channels/clipboard.h"
#include "config/resources.h"
#include "feature/test_end.h"

// Several people copy at the same moments, on computers that see each other. What the X server and its
// programs do is played here: so a life takes a fraction of a second.
namespace app {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

class later_t { // what happens after a while, in order
public:
    ~later_t() { stop(); }
    void stop() {
        is_over_ = true;
        if (thread_.joinable())
            thread_.join();
    }
    void post(milliseconds delay, std::function<void()> call) {
        const std::lock_guard guard(mutex_);
        calls_.emplace(steady_clock::now() + delay, std::move(call));
        ++posted;
    }
    std::atomic<uint32_t> posted = 0;

private:
    void run() {
        while (!is_over_) {
            std::function<void()> call;
            {
                const std::lock_guard guard(mutex_);
                if (!calls_.empty() && calls_.begin()->first <= steady_clock::now())
                    call = calls_.extract(calls_.begin()).mapped();
            }
            if (call)
                call();
            else
                std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
    }
    std::mutex mutex_; // guards the next one
    std::multimap<steady_clock::time_point, std::function<void()>> calls_;
    std::atomic<bool> is_over_ = false;
    std::thread thread_{[this] { run(); }};
};

class process_clipboard_t;

// One computer's.
class x_clipboard_t {
public:
    explicit x_clipboard_t(later_t& later) : later_(later) {}
    void set(const copied_t& copied, const process_clipboard_t* owner);
    copied_t held(const process_clipboard_t*& owner) const {
        const std::lock_guard guard(mutex_);
        owner = owner_;
        return held_;
    }
    std::string text() const {
        const process_clipboard_t* owner = nullptr;
        return std::string(text_of(held(owner).bytes));
    }
    std::vector<process_clipboard_t*> processes;
    later_t& later() { return later_; }

private:
    later_t& later_;
    mutable std::mutex mutex_; // guards the next two
    copied_t held_;
    const process_clipboard_t* owner_ = nullptr;
};

// As desktop_clipboard_t does.
class process_clipboard_t final : public local_clipboard_t {
public:
    explicit process_clipboard_t(x_clipboard_t& x) : x_(x) { x_.processes.push_back(this); }

    void add(listener_t& listener) override { listener_ = &listener; }
    void remove(listener_t& /*listener*/) override { listener_ = nullptr; }
    void put(const copied_t& copied) override {
        if (copied.id == known_)
            return;
        ++number_;
        known_ = copied.id;
        x_.set(copied, this);
        if (std::exchange(is_awaited_, false))
            listener_->on_copied({});
    }
    void clear(const copied_t::id_t& /*id*/) override {}
    uint32_t changes() const override { return number_; }

    void on_owner_change() { // on the windows' thread
        const process_clipboard_t* owner = nullptr;
        (void)x_.held(owner);
        if (owner == this || !listener_)
            return;
        known_ = {};
        is_awaited_ = true;
        listener_->on_change();
        x_.later().post(quiet, [this, number = ++number_] {
            const process_clipboard_t* from = nullptr;
            const copied_t held = x_.held(from);
            x_.later().post(milliseconds(1), [this, number, held] {
                ui->post([this, number, held] {
                    if (number != number_)
                        return;
                    known_ = held.id;
                    is_awaited_ = false;
                    if (listener_)
                        listener_->on_copied(held);
                });
            });
        });
    }

    dispatcher_t* ui = nullptr;

private:
    static constexpr milliseconds quiet{3};
    x_clipboard_t& x_;
    listener_t* listener_ = nullptr;
    copied_t::id_t known_;
    bool is_awaited_ = false;
    uint32_t number_ = 0;
};

void x_clipboard_t::set(const copied_t& copied, const process_clipboard_t* owner) {
    {
        const std::lock_guard guard(mutex_);
        held_ = copied;
        owner_ = owner;
    }
    for (process_clipboard_t* const process : processes)
        later_.post(milliseconds(0), [process] {
            process->ui->post({process, &process_clipboard_t::on_owner_change});
        });
}

// One end of a session, which is a process of its own.
class living_end_t final : public feature_end_t<clipboard_t> {
public:
    living_end_t(worker_pool_t& pool, config_store_t& settings, session_side_t side,
                 process_clipboard_t& desktop, const char* other)
        : feature_end_t(pool, settings, side, desktop) {
        desktop.ui = &ui;
        route_->fingerprint = other;
    }
    void send(const peer::record_t& record, uint8_t key) override {
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        record.write_body(writer);
        const auto copy = make_ref<peer::clipboard_payload_t>();
        byte_reader_be_t reader(bytes);
        copy->read_body(reader);
        later->post(delay, [this, copy, key] { feature_end_t::send(*copy, key); });
    }
    peer::feature_state_t permission_state(permission_id_t /*permission*/) const override {
        peer::feature_state_t state;
        state.set_allowed(true);
        state.set_enabled(true);
        return state;
    }
    ref_ptr<local::route_t> route() const override { return route_; }

    static inline later_t* later = nullptr;
    static inline milliseconds delay{5};

private:
    const ref_ptr<local::route_t> route_ = make_ref<local::route_t>();
};

int number_of(const char* variable, int usual) {
    const char* const chosen = std::getenv(variable);
    return chosen ? std::atoi(chosen) : usual;
}

struct clipboard_lives : testing::Test {
    static void SetUpTestSuite() { log_set_file_path("/dev/null"); }

    clipboard_lives() {
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_text_layer(layer_id_t::user, "");
        pool.start();
        living_end_t::later = &later;
    }
    ~clipboard_lives() override {
        for (auto& end : ends)
            end.set_other(nullptr);
        later.stop();
        ends.clear();
    }

    void connect(size_t viewer, size_t host) {
        static constexpr const char* names[] = {"anna", "bert", "carl", "dora"};
        for (const auto& [at, other, side] : {std::tuple(viewer, host, session_side_t::viewer),
                                              std::tuple(host, viewer, session_side_t::host)}) {
            while (computers.size() <= at)
                computers.emplace_back(later);
            processes.emplace_back(computers[at]);
            ends.emplace_back(pool, settings, side, processes.back(), names[other]);
        }
        living_end_t& a = ends[ends.size() - 2];
        living_end_t& b = ends.back();
        a.set_other(&b);
        b.set_other(&a);
        a.set_active(true);
        b.set_active(true);
    }

    void live() {
        const int first = number_of("SEED", 1), lives = number_of("LIVES", 10);
        std::this_thread::sleep_for(milliseconds(20));
        int copies = 0;
        for (int seed = first; seed < first + lives && !HasFailure(); ++seed) {
            std::mt19937 random(static_cast<uint32_t>(seed));
            std::string story;
            for (uint32_t count = 2 + random() % 6; count > 0; --count) {
                const uint32_t pause = std::array{0U, 1U, 3U, 6U, 12U, 30U}[random() % 6];
                std::this_thread::sleep_for(milliseconds(pause));
                const size_t who = random() % computers.size();
                const std::string text = "copy " + std::to_string(++copies);
                computers[who].set(copied_t(copied_t::text, blob_t(bytes_of(text))), nullptr);
                story += " +" + std::to_string(pause) + " " + std::to_string(who) + ":" + text;
            }
            // All have the same, and nothing is said any more.
            const auto are_same = [&] {
                return std::ranges::all_of(computers, [&](const auto& computer) {
                    return computer.text() == computers.front().text();
                });
            };
            const auto end = steady_clock::now() + std::chrono::minutes(3);
            for (uint32_t before = 0; (before != later.posted || !are_same()) && steady_clock::now() < end;) {
                before = later.posted;
                std::this_thread::sleep_for(milliseconds(30));
            }
            for (const x_clipboard_t& computer : computers)
                story += "\n  " + computer.text();
            for (const x_clipboard_t& computer : computers)
                EXPECT_EQ(computer.text(), computers.front().text()) << "seed " << seed << story;
        }
    }

    config_store_t settings;
    worker_pool_t pool{2};
    later_t later;
    std::deque<x_clipboard_t> computers;
    std::deque<process_clipboard_t> processes;
    std::deque<living_end_t> ends;
};

TEST_F(clipboard_lives, end_with_one_text_at_two_computers) {
    connect(0, 1);
    live();
}

TEST_F(clipboard_lives, end_with_one_text_where_two_see_each_other) {
    connect(0, 1);
    connect(1, 0);
    live();
}

TEST_F(clipboard_lives, end_with_one_text_in_a_session_in_a_session) {
    connect(0, 1);
    connect(1, 2);
    live();
}

} // namespace
} // namespace app
