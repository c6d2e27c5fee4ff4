#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "base/threads/timers.h"
#include "ipc/ipc_channel.h"
#include "recordings/recording_player.h"
#include "session/feature_set.h"
#include "session/records.h"
#include "session/viewer/viewed_screen.h"
#include "session/viewer/viewer_input.h"
#include "session/viewer/viewer_login.h"

namespace app {

// An address as users type it.
struct typed_address_t {
    explicit typed_address_t(char_view_t text);

    string_t text;               // without blanks and "/np"
    vorlix::endpoint_t endpoint; // names nobody where the text is no address
    bool never_asks = false;     // for a password
};

// A session as the viewer's window has it: another computer's screen, and what its user does there.
//
//   session_t session(surroundings, window, {.address = "10.0.0.2"});
//   window                 < show_connection_state(), show_picture() ...
//   session.input().send_key(event);
//   session.find<chat_t>()->send("Hello");
//
// All operations are for the thread of the windows, and return at once. It tells its window everything there,
// too, but only after the constructor.
//
//   windows' thread    settings, keys and pointer             one lock guards what both
//   the strand         records from the service, decoding     of them read
//   control thread     the link to the service, and logins
class session_t final : private feature_session_t {
public:
    // What it shares with the others of its process. All of it outlives the session.
    struct surroundings_t {
        worker_pool_t& pool;
        dispatcher_t& ui; // the thread of the windows
        x_dispatcher_t& x11;
        config_store_t& settings;
        const feature_list_t& features;
        // To the service, which may have to be started for it. The answer comes on another thread, and may
        // come when the session has gone.
        callable_t<void(callable_t<void(link_end_t)> then)> open_link;
        callable_t<local::person_t()> owner; // of this process, on any thread: his name and picture
    };
    struct call_t {
        string_t address;  // as typed; "/np" at its end: never ask for a password, wait for the user there
        string_t password; // to be tried first
        uint32_t channel_mask = 125;            // all but files and VPN
        bool is_full_screen = false;            // at first
        std::optional<uint32_t> view_mode = {}; // until the user chooses another: see peer_settings_t
        string_t recording = {};                // a file, which is seen in place of a computer
    };

    session_t(const surroundings_t& surroundings, session_window_t& window, call_t call);
    // After the sides have been switched, the service brings the link.
    session_t(const surroundings_t& surroundings, session_window_t& window, link_end_t link);
    ~session_t(); // ends it

    void end();   // by the user here. The window hears nothing more.
    void retry(); // the same call again, after it was closed
    bool can_retry() const { return !typed().is_empty(); }

    // The answers to the window's dialogs.
    void submit_password(const string_t& password, bool remember);
    void submit_two_factor_code(const string_t& code);

    // Who is there, and how.
    const string_t& typed() const { return call_.address; } // "" where the other side has called
    string_t address() const override;                      // as typed, unless the relay vouches for another
    local::person_t peer_identity() const override;         // what is known of him
    peer::version_record_t peer_program() const override;
    ref_ptr<local::route_t> route() const override; // null until it is known
    connection_state_t state() const;
    bool is_live() const;        // the user is in
    uint64_t elapsed_ms() const; // since then

    // What he may do there.
    peer::feature_state_t permission_state(permission_id_t permission) const override;
    bool is_for(peer::session_channel_bit_t channel) const override;
    void request_permission(permission_id_t permission, bool on); // which that shows when it is so
    bool can_choose(permission_id_t permission) const { return features_->can_choose(permission); }
    bool can_switch_sides() const;
    void switch_sides(); // then this computer is seen

    recording_player_t* player() const { return player_.get(); } // null where it isn't a recording
    bool is_recording() const override { return player_ != nullptr; }

    viewed_screen_t& screen() { return *screen_; }
    viewer_input_t& input() { return *input_; }
    peer_settings_t& settings() {
        return settings_;
    } // for this computer. Without a choice, those for all count
    template <class T>
    T* find() const { // a feature; null where this computer hasn't got it
        return features_->find<T>();
    }

private:
    struct link_t;

    session_t(const surroundings_t& surroundings, session_window_t& window, call_t call, link_end_t link);

    // For the features
    session_side_t side() const override { return session_side_t::viewer; }
    const process_t& process() const override { return process_; }
    peer_choices_t& choices() override { return choices_; }
    void send(const peer::record_t& record, uint8_t key) override;
    void tell_service(const packet_t& record) override;
    bool has_room(uint32_t channel) const override { return room_ >> channel & 1; }
    rect_t seen_monitor() const override { return {}; } // it lies on the other desktop
    string_t called() const override { return typed_address_t(call_.address).text; }
    ref_ptr<remote_picture_t> seen_picture() const override { return screen_->picture(); }
    void fail(permission_id_t permission) override {
        ui_.post([this, permission] { request_permission(permission, false); });
    }
    void note_activity() override {} // the host notes it
    void show_notice(const session_notice_t& notice) override;
    void update_windows() override;
    void check_settings() override;
    strand_t& strand() override { return strand_; }

    // On the control thread
    void play();
    void connect();
    void call(link_end_t end);
    std::shared_ptr<link_t> use_link(link_end_t end);
    void close_link(result_t reason = tramix_user_close);
    void answer_login(const ref_ptr<local::login_question_t>& question);
    void finish(const link_t* link, result_t result);

    // On the strand
    void add_handlers(link_t& link);
    void on_recording(const recording_header_t& film);
    void on_start(const local::session_start_t& start);
    void on_notice(const local::notice_t& notice);
    void on_line(const local::line_t& line);
    void on_permission(const peer::permission_t& record);
    void change_permission(permission_id_t permission,
                           const callable_t<void(peer::feature_state_t&)>& change);
    void update_features();
    void stop_features(); // another host process is there, or none any more
    void on_broken();

    // On the windows' thread
    void begin(bool is_new); // the user is in, or the display there is back
    void apply_settings();
    void switch_right(const right_t& right, bool on);

    void set_state(connection_state_t state, result_t reason = result_success);
    void end_with(const link_t* link, result_t result); // on any thread, as the next two
    void tell_window(callable_t<void(session_window_t&)> call);
    std::shared_ptr<link_t> current_link() const;
    template <class T>
    T locked(const T& value) const {
        const std::lock_guard guard(mutex_);
        return value;
    }

    const log_source_t log_{"session"};
    const surroundings_t surroundings_;
    const process_t process_;
    session_window_t& window_;
    const call_t call_;
    strand_t strand_;
    msg_port_t ui_;
    msg_port_t control_;
    msg_port_t port_; // to the strand

    mutable std::mutex mutex_; // guards what follows, and is never held while calling out
    std::shared_ptr<link_t> link_;
    connection_state_t state_ = connection_state_t::connecting;
    local::person_t host_;
    peer::version_record_t program_;
    ref_ptr<local::route_t> route_;
    uint32_t channel_mask_ = call_.channel_mask;
    uint64_t start_ms_ = 0; // 0: the user isn't in
    permission_map_t<peer::feature_state_t> permissions_;
    permission_map_t<bool> told_;             // which of them the host's present process has told
    std::atomic<uint16_t> room_ = UINT16_MAX; // see local::line_t
    // How often update_windows() and check_settings() were called since the windows' thread last did it. One
    // call waits there, however often the host has them called. Where there were more, another one follows
    // it, behind all that was posted between them.
    std::atomic<uint32_t> updates_ = 0, checks_ = 0;

    // Only for the strand
    bool is_line_full_ = false; // as last told
    // The host has said that it can't show its screen: it could go on for ever, and each time a dialog is
    // made.
    bool lacks_screen_ = false;

    // Only for the control thread
    const std::shared_ptr<msg_port_t> opening_; // for the answer of open_link()
    uint32_t link_number_ = 0;                  // of the newest one that was wanted
    viewer_login_t login_;
    uint64_t back_until_ms_ = 0; // when waiting for the other computer's restart ends
    posix_timer_t next_attempt_;

    // Only for the windows' thread
    bool has_begun_ = false; // the settings are those for the other computer
    // What stands in front of the screen until the next state.
    enum class cover_t { nothing, notice, silence } cover_ = cover_t::nothing;
    std::map<session_command_t, int32_t> there_; // the rights that the host has been asked for

    // Any thread may use these two
    peer_choices_t choices_;
    peer_settings_t settings_{choices_};

    std::unique_ptr<recording_player_t> player_;
    std::unique_ptr<viewed_screen_t> screen_;
    std::unique_ptr<feature_set_t> features_;
    viewer_input_t* input_ = nullptr; // one of them
};

} // namespace app
