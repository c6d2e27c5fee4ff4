#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/threads/msg_port.h"
#include "base/threads/timers.h"
#include "display/screen_receiver.h"
#include "display/view_port.h"
#include "input/key_composer.h"
#include "input/keyboard_layout.h"
#include "ipc/ipc_channel.h"
#include "ipc/session_channel.h"
#include "session/features.h"
#include "session/monitor_follower.h"
#include "session/peer_settings.h"
#include "session/records.h"
#include "session/session_window.h"
#include "session/view_input.h"
#include "session/viewer_login.h"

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
//   session.send_key(event);
//
// All operations are for the thread of the windows, and return at once. It tells its window everything there,
// too, but only after the constructor.
//
//   windows' thread    settings, keys and pointer             one lock guards what both
//   a worker           records from the service, decoding     of them read
//   control thread     the link to the service, and logins
class session_t final : private screen_receiver_listener_t {
public:
    // What it shares with the others of its process. All of it outlives the session.
    struct surroundings_t {
        worker_pool_t& pool;
        dispatcher_t& ui; // the thread of the windows
        x_dispatcher_t& x11;
        config_store_t& settings;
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
    };

    session_t(const surroundings_t& surroundings, session_window_t& window, call_t call);
    // After the sides have been switched, the service brings the link.
    session_t(const surroundings_t& surroundings, session_window_t& window, link_end_t link);
    ~session_t() override; // ends it

    void end();   // by the user here. The window hears nothing more.
    void retry(); // the same call again, after it was closed
    bool can_retry() const { return !call_.address.is_empty(); } // not where the other side has called

    // The answers to the window's dialogs.
    void submit_password(const string_t& password, bool remember);
    void submit_two_factor_code(const string_t& code);

    // Who is there, and how.
    string_t display_name() const;         // the address that was typed, unless the relay vouches for another
    local::person_t peer_identity() const; // what is known of him
    peer::version_record_t peer_program() const;
    peer::capability_flags_t peer_capabilities() const { return peer_program().capabilities; }
    ref_ptr<local::route_t> route() const; // null until it is known
    connection_state_t state() const;
    bool is_live() const;        // the user is in
    uint64_t elapsed_ms() const; // since then
    session_channel_t::counters_t traffic() const;

    // What he may do there.
    peer::feature_state_t permission_state(permission_id_t permission) const;
    void request_permission(permission_id_t permission, bool on); // which that shows when it is so
    bool can_switch_sides() const;
    bool can_restart() const;
    bool can_lossless() const;
    bool can_request_dimensions() const; // set_dimensions()
    bool can_reset_resolution() const;
    bool adaptive_available() const;

    void switch_sides(); // then this computer is seen
    void restart_remote(bool force);
    void request_refresh(); // of all that isn't a picture

    // What only hosts with another system offer, and announce: see session_other_systems.cpp.
    bool can_elevate() const; // have the program there get more rights, if its user agrees
    bool can_elevate_with_password() const;
    void elevation_request();
    void elevation_answer(const string_t& user, const string_t& password); // without asking him
    void choose_terminal(const string_t& account); // "DOMAIN\\user"; "" for who sits there
    bool has_ctrl_alt_del() const;
    bool can_ctrl_alt_del() const; // he may send it now
    void send_ctrl_alt_del();
    bool has_android_keys() const;
    void send_special_key(uint16_t key, bool is_down); // KC_ANDROID_BACK and so on

    // Keyboard and pointer. What is down is let go when he may no longer control, and when the screen is
    // gone.
    void send_key(const view_key_event_t& event) { input_.handle_key(event); }
    void send_pointer(const view_pointer_event_t& event);
    void send_text(const string_t& text) { input_.type(text); }
    void release_input() { input_.release(); } // the view has lost the focus
    bool use_unicode_keys() const;             // what is typed there are characters: the keyboards differ

    // The screen.
    void select_monitor(uint8_t index);
    int32_t active_monitor() const;     // the one with the active window there; -1: not known
    void set_dimensions(extent_t view); // has the screen there take the largest mode that fits
    void reset_resolution();

    // Choices for this computer. Who hasn't made one follows the settings for all.
    peer_settings_t& settings() { return settings_; }

private:
    struct link_t;

    session_t(const surroundings_t& surroundings, session_window_t& window, call_t call, link_end_t link);

    // On the control thread
    void connect();
    void call(link_end_t end);
    std::shared_ptr<link_t> use_link(link_end_t end);
    void close_link();
    void answer_login(const ref_ptr<local::login_question_t>& question);
    void keep_token(const local::keep_token_t& token);
    void finish(const link_t* link, result_t result);

    // On a worker, one after the other
    void add_handlers(link_t& link);
    void add_peer_handlers(link_t& link);
    void renew_receiver();
    void on_start(const local::session_start_t& start);
    void on_event(const local::event_t& event);
    void on_line(bool is_silent);
    void on_permission(const peer::permission_t& record);
    void on_monitors(const peer::monitors_t& monitors) override;
    void on_monitor(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) override;
    void on_picture(uint8_t monitor) override;
    void on_paused(bool is_paused) override;
    void on_pointer(const ref_ptr<cursor_shape_t>& shape) override;
    void request_reset() override;
    void on_broken() override;

    // On the windows' thread
    void begin(bool is_new); // the user is in, or the display there is back
    void apply_settings();
    void apply_quality();
    void set_there(session_command_t command, int32_t argument); // unless it is so already
    void note_new_picture(uint8_t monitor);
    void show_new_pictures();
    void follow_monitor();

    void set_state(connection_state_t state, result_t reason = result_success);
    void end_with(const link_t* link, result_t result); // on any thread, as the next three
    void tell_window(callable_t<void(session_window_t&)> call);
    void show_notice(session_notice_t notice);
    std::shared_ptr<link_t> current_link() const;
    void tell_service(const packet_t& record) const;
    void send(const peer::record_t& record) const;
    void send(session_command_t command, int32_t argument) const;
    template <class T>
    T locked(const T& value) const {
        const std::lock_guard guard(mutex_);
        return value;
    }

    const log_source_t log_{"session"};
    const surroundings_t surroundings_;
    session_window_t& window_;
    const call_t call_;
    msg_port_t ui_;
    msg_port_t control_;

    mutable std::mutex mutex_; // guards what follows, and is never held while calling out
    std::shared_ptr<link_t> link_;
    connection_state_t state_ = connection_state_t::connecting;
    bool is_coming_back_ = false; // the other computer restarts
    // What stands in front of the screen until the next state.
    enum class cover_t { nothing, notice, silence } cover_ = cover_t::nothing;
    local::person_t host_;
    peer::version_record_t program_;
    ref_ptr<local::route_t> route_;
    uint64_t start_ms_ = 0; // 0: the user isn't in
    permission_map_t<peer::feature_state_t> permissions_;
    int32_t active_monitor_ = -1;
    std::optional<uint32_t> remote_layout_; // of the keyboards; none until it is known
    std::optional<uint32_t> own_layout_;
    std::map<uint8_t, ref_ptr<remote_picture_t>> pictures_;
    std::vector<uint8_t> new_pictures_; // that the window will be told of, the newest last

    std::unique_ptr<screen_receiver_t> receiver_; // only for the workers

    // Only for the control thread
    const std::shared_ptr<msg_port_t> opening_; // for the answer of open_link()
    uint32_t link_number_ = 0;                  // of the newest one that was wanted
    viewer_login_t login_;
    uint64_t back_until_ms_ = 0;                  // when waiting for the other computer's restart ends
    std::optional<peer::restart_step_t> restart_; // once there is a token to come back with
    posix_timer_t next_attempt_;

    // Only for the windows' thread
    bool has_begun_ = false; // the settings are those for the other computer
    peer_settings_t settings_;
    setting_t<uint32_t> lock_always_;
    view_input_t input_;
    monitor_follower_t follower_;
    posix_timer_t follow_timer_;
    std::map<session_command_t, int32_t> there_; // what has been asked of the host
    std::optional<std::array<uint32_t, 4>> quality_;

    std::optional<keyboard_layout_watch_t> layout_; // the last: it calls at once
};

} // namespace app
