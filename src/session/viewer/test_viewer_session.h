/*
 * Runs a real session_t against a test_other_host_t, with a window that merely writes down what it
 * is told. The fixture brings its own pool, windows' thread and settings, and opens the session in
 * its constructor; the test then lets it in through `host`. Calls to the session go through
 * on_ui() to the thread where they belong, while the window's texts are kept under a mutex, so
 * that the test can wait for them from its own thread.
 */
#pragma once

#include <atomic>

#include "base/files/test_support.h"
#include "base/test_desktop.h"
#include "base/threads/msg_loop.h"
#include "config/resources.h"
#include "session/viewer/test_other_host.h"
#include "session/viewer/viewer_features.h"

// For tests only.
namespace app {

// What the session tells its window.
class told_window_t final : public session_window_t {
public:
    // Unlike the host's hears(), this looks at the latest text only. It suits a state that lasts;
    // one that the next text replaces quickly may be missed, but is still in all().
    [[nodiscard]] bool hears(const std::string& text) {
        return eventually([&] {
            const std::lock_guard guard(mutex_);
            return last_ == text;
        });
    }

    std::string all() {
        const std::lock_guard guard(mutex_);
        return all_;
    }

    // The number is that of connection_state_t, so a running session reads "state 4". The reason
    // is left out.
    void show_connection_state(connection_state_t state, result_t /*reason*/) override {
        tell("state " + std::to_string(static_cast<uint32_t>(state)));
    }
    void show_notice(const session_notice_t& notice) override { tell(std::string("notice ") + notice.title); }
    void show_password_dialog(bool /*may_remember*/, uint32_t /*flags*/) override { tell("password"); }
    void show_two_factor_dialog() override {
        has_asked_for_code = true;
        tell("code");
    }
    void show_monitors(const array_t<peer::monitor_info_t>& /*monitors*/) override {}
    // Without the mutex, so a test has to look at `picture` from within on_ui().
    void show_picture(uint8_t /*monitor*/, const ref_ptr<remote_picture_t>& shown) override {
        picture = shown;
    }
    void clear_pictures() override {}
    void set_pointer_shape(const ref_ptr<cursor_shape_t>& /*shape*/) override { ++shapes; }
    void set_pointer_place(std::optional<point_t> /*in_picture*/, bool /*is_idle*/) override {}
    void update_status() override {}
    void follow_monitor(uint8_t /*monitor*/) override {}
    void set_fullscreen(bool /*on*/) override {}
    void close() override { tell("close"); }

    // Atomic, as the test reads these from its own thread without taking the mutex.
    std::atomic<bool> has_asked_for_code = false;
    std::atomic<uint32_t> shapes = 0;  // of the pointer
    ref_ptr<remote_picture_t> picture; // the last one, for the windows' thread

private:
    void tell(const std::string& text) {
        const std::lock_guard guard(mutex_);
        last_ = text;
        all_ += text + "\n";
    }

    std::mutex mutex_; // guards the text
    std::string last_, all_;
};

// A viewer's session with a host of any system, without windows.
//
//   using other_systems = viewer_test_t;
//   TEST_F(other_systems, ...) {
//       host->let_in({}, {permission_id_t::input});
//       ASSERT_TRUE(window.hears("state 4"));
class viewer_test_t : public testing::Test {
protected:
    static void SetUpTestSuite() { log_nowhere(); }
    explicit viewer_test_t(const feature_list_t& more = {}) { // than every viewer has
        // The basic features are there already from the member's initializer; those of the test
        // come after them.
        features_.insert(features_.end(), more.begin(), more.end());
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        // The user's layer lies in the scratch folder, so what a test sets doesn't reach the real
        // settings.
        settings.add_file_layer(layer_id_t::user, folder_ / "user.conf", 0600);
        pool_.start();
        ui_.start("ui");
        // Before the session, which is given a pointer to the host for open_link; and after
        // pool_.start(), since the host works on that pool.
        host.emplace(pool_);
        on_ui([&] {
            session_.emplace(session_t::surroundings_t{.pool = pool_,
                                                       .ui = ui_,
                                                       .x11 = x11_,
                                                       .settings = settings,
                                                       .features = features_,
                                                       .open_link = {&*host, &test_other_host_t::open},
                                                       .owner = [] { return local::person_t(); }},
                             window,
                             session_t::call_t{.address = "10.0.0.2", .password = {}});
        });
    }
    // Both are ended by hand. The session has to go on its own thread, and before the host that it
    // is linked to. The host was declared before pool_ and so would outlive it, but its destructor
    // still needs the pool to stop the service.
    ~viewer_test_t() override {
        on_ui([&] { session_.reset(); });
        host.reset();
    }

    template <class Call>
    void on_ui(Call call) { // where the session's calls belong
        // Returns once the call has run: ask() reads its result right afterwards, and callers
        // capture their locals by reference.
        ui_.send([&] { call(); });
    }
    // For instance ask(&some_feature_t::is_on). The feature must be one of the session's, as what
    // find() returns is used without a check, and Result needs a default constructor.
    template <class Feature, class Result>
    Result ask(Result (Feature::*question)() const) {
        Result result{};
        on_ui([&] { result = (session_->find<Feature>()->*question)(); });
        return result;
    }
    void with_session(const callable_t<void(session_t&)>& call) {
        on_ui([&] { call(*session_); });
    }

    told_window_t window;
    std::optional<test_other_host_t> host;
    config_store_t settings;

private:
    const scratch_dir_t folder_;
    const test_desktop_t desktop_;
    x_dispatcher_t x11_;
    worker_pool_t pool_;
    msg_loop_t ui_;
    feature_list_t features_ = basic_viewer_features();
    std::optional<session_t> session_;
};

} // namespace app
