/*
 * Plays the far end of a session_t in a test, both the service on the other side of the link and
 * the host behind it. open() makes a link, keeps the service's end with a peer channel on top of
 * it, and hands the other end to the session. Records that arrive there become lines of text in a
 * log under a mutex, which the test follows with hears(). In the other direction let_in() answers
 * the call with a route, a start, permissions and pictures; the pictures come from a
 * screen_sender_t that writes through this class as its output.
 */
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/threads/test_support.h"
#include "display/screen_sender.h"
#include "display/test_pictures.h"
#include "input/key_codes.h"
#include "ipc/test_client.h"
#include "recordings/recording_records.h"
#include "session/viewer/session.h"
#include "tunnels/vpn_records.h"

// For tests only.
namespace app {

// A host of any system, and the viewer's service in one: the far end of a session_t. The test decides what it
// can do and says.
//
//   test_other_host_t host(pool);
//   // The surroundings have .open_link = {&host, &test_other_host_t::open}.
//   session_t session(surroundings, window, {.address = "10.0.0.2"});
//   host.let_in({.capabilities = ..., .platform = peer::platform_android}, {permission_id_t::input});
//   EXPECT_TRUE(host.hears("key 115"));
class test_other_host_t final : private screen_output_t {
public:
    // The sender asks for a screen by the name of its monitor. at() throws for a name that is not
    // in screens_, so let_in() has to fill that map before it sets the layout.
    explicit test_other_host_t(worker_pool_t& pool)
        : pool_(pool), sender_(pool, *this, [this](const string_t& monitor, callable_t<void()> notify) {
              return screens_.at(monitor)->create_consumer(std::move(notify));
          }) {}
    // The order matters: the sender writes through line_, so it is switched off before the service
    // stops. The stop runs on the pool, and call_wait() keeps this object alive until it is done.
    ~test_other_host_t() override {
        sender_.set_enabled(false);
        pool_.call_wait([this] {
            // Empty if no session has ever called open().
            if (line_)
                line_->service.stop();
        });
    }

    // All handlers are in place before the service is started and before the session gets its end,
    // so even the first record, the call itself, ends up in the log. A second open() replaces the
    // line, while the log and the mark in it stay.
    void open(const callable_t<void(link_end_t)>& then) {
        auto [service, frontend] = make_link();
        line_.emplace(pool_, std::move(service));
        // let_in() waits for this text before it answers.
        note<ipc::session_request_t>(line_->service,
                                     [](const ipc::session_request_t&) { return std::string("call"); });
        note<local::notice_t>(line_->service, [](const local::notice_t& record) {
            return "notice " + std::to_string(static_cast<int>(record.kind)) + " " +
                   std::string(record.user.view()) + "/" + std::string(record.password_or_domain.view());
        });
        note<local::login_answer_t>(line_->service, [](const local::login_answer_t& record) {
            return "password " + std::to_string(record.remember);
        });
        note<local::end_t>(line_->service, [](const local::end_t&) { return std::string("end"); });
        note<local::recording_order_t>(line_->service, [](const local::recording_order_t& record) {
            return "record " + std::to_string(record.is_on);
        });
        note<local::vpn_command_t>(line_->service, [](const local::vpn_command_t& record) {
            return "vpn " + std::to_string(record.kind);
        });
        // Key 115 gives "key 115" when it goes down and "-key 115" when it is let go.
        note<peer::key_t>(line_->peer, [](const peer::key_t& record) {
            return (record.flags & peer::key_t::release ? "-key " : "key ") + std::to_string(record.key);
        });
        // The left button goes before the wheel: a record with left_down is "button" whatever else
        // it holds. One with neither flag is told by its wheel, so a mere move reads "wheel 0".
        note<peer::pointer_t>(line_->peer, [](const peer::pointer_t& record) {
            return record.buttons & peer::pointer_t::left_down ? "button"
                   : record.buttons & peer::pointer_t::left_up ? "-button"
                                                               : "wheel " + std::to_string(record.wheel);
        });
        note<peer::ctrl_alt_del_t>(line_->peer,
                                   [](const peer::ctrl_alt_del_t&) { return std::string("ctrl-alt-del"); });
        // The argument is not in the text, so switching something on and off reads the same here.
        note<peer::command_t>(line_->peer, [](const peer::command_t& record) {
            return "wants " + std::to_string(record.command);
        });
        // Copied, not moved out, so that a later open() gets them as well.
        for (const record_handler_t& handler : handlers_)
            line_->peer.add_handler(handler);
        pool_.call([this] { line_->service.start(); });
        then(std::move(frontend));
    }

    // What else the far end takes, from the next open() on.
    void add_handlers(std::vector<record_handler_t> handlers) { handlers_ = std::move(handlers); }

    // Copied when a screen is first made, so a change has to come before the let_in() that makes
    // it.
    surface_t picture = noise_surface({640, 400}); // what let_in() shows

    // After the session has called open().
    void let_in(const peer::version_record_t& program, std::initializer_list<permission_id_t> granted,
                int monitors = 1, uint32_t channels = 125) {
        // This also moves the mark past "call", so another let_in() needs another call. If none
        // comes, the assertion leaves this method only: the test itself goes on, with nothing
        // sent.
        ASSERT_TRUE(hears("call"));
        local::route_t route;
        route.is_direct = true;
        route.fingerprint = "00112233445566778899aabbccddeeff";
        tell(route);
        local::session_start_t start;
        start.program = program;
        start.channel_mask = channels;
        tell(start);
        for (const permission_id_t permission : granted)
            set_permission(permission, true);
        // A session without the screen's channel is let in all the same, but gets no monitors and
        // no pictures.
        if (!peer::has_channel(channels, peer::session_channel_bit_t::tramix))
            return;
        std::vector<monitor_t> shown; // all show the same
        for (int i = 0; i < monitors; ++i) {
            const string_t name = string_format("%i", i);
            auto& screen = screens_[name];
            // A screen stays from one let_in() to the next under its name, with the picture it got
            // at first.
            if (!screen) {
                screen = std::make_unique<frame_producer_t>(name);
                screen->submit(copy_of(picture));
            }
            // Side by side from the left: with pictures 640 wide, the third monitor begins at x =
            // 1280.
            shown.push_back({.name = name, .rect = rect_t({picture.width() * i, 0}, picture.size())});
        }
        // Only now, as the sender looks up the screens by the names in this layout.
        sender_.set_layout(screen_layout_t(std::move(shown)));
        sender_.set_enabled(true);
    }
    // Allowed and enabled change together here; a test that needs them apart has to say() its own
    // record.
    void set_permission(permission_id_t permission, bool on) {
        peer::permission_t record;
        record.feature = right_of(permission).code;
        record.state.set_allowed(on);
        record.state.set_enabled(on);
        send(record);
    }
    // say() speaks as the host, over the peer's channel; tell() speaks as the viewer's service,
    // straight over the link.
    void say(const peer::record_t& record) { send(record); }
    void tell(const packet_t& record) { line_->service.send(record); }
    void tell(peer::notice_kind_t kind, uint32_t flags = 0) {
        local::notice_t notice(kind);
        notice.flags = flags;
        tell(notice);
    }
    void answer(session_command_t command, peer::command_result_t::status_t status) {
        peer::command_result_t result;
        result.command = static_cast<uint8_t>(command);
        result.status = status;
        send(result);
    }

    // Whether this comes, after all that was waited for before.
    [[nodiscard]] bool hears(const std::string& text) {
        // The search starts at the mark and, once it finds the text, moves the mark behind it.
        // Lines that were passed over can't be found later: with "key 1" and "key 2" in the log,
        // waiting for "key 2" first makes a wait for "key 1" fail.
        return eventually([&] {
            const std::lock_guard guard(mutex_);
            // The line break belongs to what is searched, so that "key 11" is not found in "key
            // 115".
            const size_t found = heard_.find(text + "\n", seen_);
            if (found != std::string::npos)
                seen_ = found + text.length() + 1;
            return found != std::string::npos;
        });
    }
    // The whole log from the start, whatever hears() has passed; the mark stays where it is.
    std::string heard() {
        const std::lock_guard guard(mutex_);
        return heard_;
    }

private:
    // `peer` refers to `service`, so `service` has to be declared first: it is then built before
    // and destroyed after it.
    struct line_t {
        line_t(worker_pool_t& pool, link_end_t end) : service(pool, std::move(end)) {}
        ipc_channel_t service;
        session_channel_t peer{service};
    };

    template <class Record, class Channel, class Text>
    void note(Channel& channel, Text text) {
        // `text` is captured by value, since the handler lives on in the channel after note() has
        // returned. The lock is needed because the test reads the log while records still come in.
        channel.add_handler(record_handler<Record>([this, text](const ref_ptr<Record>& record) {
            const std::lock_guard guard(mutex_);
            heard_ += text(*record) + "\n";
        }));
    }
    // Used by the sender for its pictures and by the test's own records alike; each record names
    // the channel that it goes out on.
    void send(const peer::record_t& record) override { line_->peer.send(record, record.channel()); }
    // Tells the sender that nothing is waiting to go out.
    uint32_t pending_output() const override { return 0; }

    worker_pool_t& pool_;
    std::vector<record_handler_t> handlers_;
    std::mutex mutex_; // guards what has been heard
    std::string heard_;
    // Where hears() goes on searching, just behind the last line it found; under the same mutex.
    size_t seen_ = 0;
    std::map<string_t, std::unique_ptr<frame_producer_t>> screens_; // by their monitors' names
    std::optional<line_t> line_;
    // Last, so that it is destroyed first: it uses line_ and screens_ through the references and
    // the callback it was given.
    screen_sender_t sender_;
};

} // namespace app
