#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/threads/msg_port.h"
#include "base/threads/timers.h"
#include "config/setting.h"
#include "feature/shared_desktop.h"
#include "ipc/ipc_channel.h"
#include "ipc/session_channel.h"
#include "security/permission_profiles.h"
#include "session/feature_set.h"
#include "session/host/accept_window.h"
#include "session/host/shared_screen.h"
#include "session/records.h"

namespace app {

// A session as the window of the computer that is seen shows it.
struct accept_status_t {
    enum class state_t : uint8_t {
        connecting, // who it is isn't known yet
        asking,     // he waits for accept() or end(), unless he knows a password
        admitting,  // the user isn't asked, or has just accepted
        running,
        closed,
    };
    state_t state = state_t::connecting;

    local::person_t viewer;
    peer::version_record_t program; // his
    vorlix::endpoint_t address;     // of his computer, when it is known
    uint32_t channel_mask = 0;
    bool is_scam = false;
    bool can_switch_back = false; // he was seen before: see ask_switch_back()
    uint64_t start_ms = 0;        // when he came in, by monotonic_ms()

    ref_ptr<local::route_t> route; // null until it is known

    permission_profile_t profile;    // in force
    bool is_profile_changed = false; // it grants something else than under its name
    string_array_t profile_names;    // to choose from
    permission_map_t<peer::feature_state_t> permissions;

    // Where he is. Without the relay's word, only the line tells that.
    string_t viewer_address() const {
        return viewer.is_verified ? viewer.address : address.is_set() ? address.host_text() : string_t("-");
    }

    // Whether the user can change it.
    bool can_change(permission_id_t permission) const {
        return permissions[permission].is_supported() && profile.is_changeable(permission);
    }
};

// A session on the computer that is seen: who the viewer is, and what he may do at this moment.
//
//   accept_session_t session(surroundings, std::move(link));   // window < add_session()
//   session.accept();                                          // window < update_session()
//   session.set_permission(permission_id_t::input, false);     // and he lets go of all keys
//
// All operations are for the thread of the windows, and return at once.
//
// Whatever changes what he may do changes `status_`, on any thread. Then settle() runs on the strand, has
// screen and features do what the status says, and tells viewer, service and window. So no order of events
// leaves somebody with more than he has.
class accept_session_t final : private feature_session_t {
public:
    // What it shares with the others of its process. All of it outlives the session.
    struct surroundings_t {
        worker_pool_t& pool;
        dispatcher_t& ui; // the thread of the windows
        config_store_t& settings;
        shared_desktop_t& desktop;
        const feature_list_t& features;
        accept_window_t* window;                    // null: nobody is asked, nor told
        callable_t<void(accept_session_t&)> on_end; // there, too; it may delete the session
    };

    accept_session_t(const surroundings_t& surroundings, link_end_t link);
    ~accept_session_t(); // ends it

    accept_status_t status() const;
    template <class T>
    T* find() const { // a feature of this session; null where there is none
        return features_.find<T>();
    }

    void accept();                                 // with what is ticked
    void end(result_t reason = tramix_user_close); // or dismiss him
    void set_permission(permission_id_t permission, bool on);
    void set_profile(const string_t& name);
    void ask_switch_back();

private:
    using state_t = accept_status_t::state_t;

    // For the features
    session_side_t side() const override { return session_side_t::host; }
    const process_t& process() const override { return process_; }
    peer_choices_t& choices() override { return choices_; }
    local::person_t peer_identity() const override { return status().viewer; }
    string_t address() const override { return status().viewer_address(); }
    peer::version_record_t peer_program() const override { return status().program; }
    ref_ptr<local::route_t> route() const override { return status().route; }
    void send(const peer::record_t& record, uint8_t key) override {
        peer_.send(record, record.channel(), key);
    }
    void tell_service(const packet_t& record) override { link_.send(record); }
    bool has_room(uint32_t channel) const override { return room_ >> channel & 1; }
    peer::feature_state_t permission_state(permission_id_t permission) const override;
    bool is_for(peer::session_channel_bit_t channel) const override;
    rect_t seen_monitor() const override { return screen_.monitor(); }
    void fail(permission_id_t permission) override;
    void note_activity() override { last_activity_ms_ = monotonic_ms(); }
    void show_notice(const session_notice_t& /*notice*/) override {} // no viewer sits here
    void update_windows() override { tell_window(); }
    void check_settings() override;
    strand_t& strand() override { return strand_; }

    // On the strand, in the order of the records
    void on_visitor(const ref_ptr<local::visitor_t>& visitor);
    void on_admission(const ref_ptr<local::admission_t>& admission);
    void on_restored(const ref_ptr<local::permissions_t>& permissions);
    void on_route(const ref_ptr<local::route_t>& route);
    void on_line(const ref_ptr<local::line_t>& line);
    void on_command(const ref_ptr<peer::command_t>& record);
    void switch_right(const right_t& right, const peer::command_t& command);
    void change_mode(const peer::command_t& command);
    void answer(const peer::command_t& command, uint8_t status);

    // With the mutex held
    permission_profile_t find_profile(const string_t& name) const; // one that is gone grants nothing
    permission_profile_t first_profile() const;
    bool can_do(const right_t& right) const; // at all
    bool is_for(const right_t& right) const;
    void update_permissions();
    bool runs() const { return status_.state == state_t::running; }

    // On the strand
    void settle();
    void begin();
    void finish();
    void tell_permissions(const accept_status_t& now);
    void check_activity();

    void allow_input(bool on);
    void count(bool on); // as a viewer of the desktop

    void settle_soon();
    void settle_wish();
    bool close(result_t reason); // false when it was
    result_t reason() const;
    void tell_window();
    void show(accept_window_t& window);
    void leave_window();

    const log_source_t log_{"accepted session"};
    const surroundings_t surroundings_;
    const process_t process_;
    const bool is_adaptive_;

    mutable std::mutex mutex_; // guards what follows
    accept_status_t status_;
    uint32_t service_rights_ = 0; // a bit for each right that the service has a feature for
    permission_profiles_t profiles_;
    std::optional<permission_profile_t> previous_; // what he had the last time
    std::optional<local::person_t> owner_;         // the user here, as soon as his picture has been read
    permission_map_t<std::optional<bool>> wishes_; // what he has switched on and off
    bool wants_screen_ = true;
    bool is_own_screen_ = false;      // he sits in front of it
    bool is_granted_by_user_ = false; // else a password decides, which nobody remembers
    bool is_restored_ = false;        // after the death of another backend
    result_t reason_;

    peer_choices_t choices_;
    strand_t strand_;
    msg_port_t ui_;
    msg_port_t control_;
    msg_port_t port_; // to the strand
    ipc_channel_t link_;
    session_channel_t peer_;
    shared_screen_t screen_;
    feature_set_t features_;
    std::atomic<uint64_t> last_activity_ms_ = 0;
    std::atomic<uint16_t> room_ = UINT16_MAX; // see local::line_t

    // Only the strand touches these.
    bool has_begun_ = false;
    bool has_input_ = false;
    bool has_fitted_ = false; // the screen to his window
    bool is_counted_ = false;
    bool may_see_ = false; // the desktop looks as its user wants him to see it
    bool has_finished_ = false;
    std::optional<accept_status_t> told_; // to viewer and service
    uint64_t wishes_until_ms_ = 0;        // one for each second

    bool is_shown_ = false; // only for the thread of the windows

    std::atomic<bool> is_settling_ = false;
    std::atomic<bool> is_telling_window_ = false;
    setting_t<bool> disconnect_mode_;
    setting_t<uint32_t> disconnect_timeout_;
    posix_timer_t idle_timer_;
    posix_timer_t late_wish_{[this] { settle_soon(); }};
};

} // namespace app
