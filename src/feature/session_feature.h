#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/system/geometry.h"
#include "base/threads/strand.h"
#include "base/threads/timers.h"
#include "base/threads/worker_pool.h"
#include "display/remote_picture.h"
#include "display/x_dispatcher.h"
#include "feature/peer_choices.h"
#include "feature/records.h"
#include "protocol/peer/records.h"
#include "protocol/record_handlers.h"
#include "security/rights.h"

namespace app {

class shared_desktop_t;

// What a viewer's window tells him in the place of the screen, or of what hasn't worked.
struct session_notice_t {
    enum kind_t : uint8_t {
        passes, // he closes it, and the session goes on
        waits,  // until the other computer tells how it goes on
        stuck,  // the same, but it may well be for ever
    };
    kind_t kind = passes;
    const char* drawing = nullptr;
    const char* title = nullptr; // both are keys of texts
    const char* text = nullptr;
    struct fact_t {
        const char* name = nullptr; // such a key, too
        string_t value;
    };
    std::vector<fact_t> facts = {}; // in the text's "%s": "Local port 8080, Remote port 80"
    callable_t<void()> retry = {};  // on the thread of the windows, where something can be done about it
};

// A session, as its features see it. It outlives them, and any thread may call it.
class feature_session_t {
public:
    // What all sessions of a process share, and what outlives them.
    struct process_t {
        config_store_t& settings;
        worker_pool_t& pool;
        dispatcher_t& ui; // the thread of the windows
        x_dispatcher_t& x11;
        shared_desktop_t* desktop = nullptr; // on the computer that is seen
    };

    virtual session_side_t side() const = 0;
    virtual const process_t& process() const = 0;
    virtual peer_choices_t& choices() = 0;

    // The other end, as far as it is known.
    virtual local::person_t peer_identity() const = 0;
    virtual string_t address() const { return peer_identity().address; } // as the user here knows it
    virtual peer::version_record_t peer_program() const = 0;
    virtual ref_ptr<local::route_t> route() const = 0; // null at first

    // To the other end of the same feature, once the viewer is in. Of records with the same key, only the
    // newest needs to arrive; 0 has none.
    virtual void send(const peer::record_t& record, uint8_t key = 0) = 0;
    void command(session_command_t command, int32_t argument); // the viewer's
    virtual void tell_service(const packet_t& record) = 0;
    virtual bool has_room(uint32_t channel) const = 0; // on the line. Whoever sends much waits for it

    // What the viewer may do, and what the session is for.
    virtual peer::feature_state_t permission_state(permission_id_t permission) const = 0;
    virtual bool is_for(peer::session_channel_bit_t channel) const = 0;
    virtual rect_t seen_monitor() const = 0; // its place on the desktop that is seen; the host's
    // The viewer's: the address that he has typed, "" where the other side has called; and a monitor that he
    // sees, null before the first picture.
    virtual string_t called() const { return {}; }
    virtual bool is_recording() const { return false; } // he sees one: nobody is at the other end
    virtual ref_ptr<remote_picture_t> seen_picture() const { return {}; }

    virtual void
    fail(permission_id_t permission) = 0; // the host can't begin it, or go on: the viewer hears so
    virtual void note_activity() = 0;     // the viewer is busy, though he touches neither key nor mouse
    virtual void show_notice(const session_notice_t& notice) = 0; // in the viewer's window
    virtual void update_windows() = 0;                            // what they show of a feature has changed
    virtual void check_settings() = 0; // what session_feature_t::choice() or offers() answers has changed

    virtual strand_t& strand() = 0; // on which the features' calls come

protected:
    ~feature_session_t() = default;
};

// What the process of a viewer, or of the computer that is seen, does for one subject of a session: sound,
// chat, files ... Windows find it by session.find<chat_t>().
//
//   class chat_t final : public session_feature_t {
//       std::vector<record_handler_t> peer_handlers() override {
//           return {record_handler<peer::chat_t>(this, &chat_t::on_text)};
//       }
//
// It belongs to the session's strand: all calls come there, one at a time. What its windows use is guarded by
// the feature itself.
class session_feature_t {
public:
    // It is active while one of these rights is. Without any, it is as long as the viewer is in, and hears of
    // changes to all.
    explicit session_feature_t(std::vector<permission_id_t> rights = {}) : rights_(std::move(rights)) {}
    virtual ~session_feature_t() = default;
    session_feature_t(const session_feature_t&) = delete;
    session_feature_t& operator=(const session_feature_t&) = delete;
    const std::vector<permission_id_t>& rights() const { return rights_; }

    // From the other computer, only while the feature is active; and from the service. Several features may
    // take the same record.
    virtual std::vector<record_handler_t> peer_handlers() { return {}; }
    virtual std::vector<record_handler_t> service_handlers() { return {}; }

    // How far the session is. Where it is called again, the same feature goes on.
    enum class stage_t : uint8_t {
        asking,  // the viewer wants in, and both know who the other one is
        running, // he is in
        ended,   // comes while the feature is still active
    };
    virtual void on_stage(stage_t /*stage*/, result_t /*reason*/) {}

    // It comes before the first record, and with false after the last. The other end may be a new process,
    // which knows nothing: then it comes with false and true.
    virtual void set_active(bool /*on*/) {}
    virtual void on_rights_changed() {
    } // while it is active: permission_state() of one of its rights has changed
    virtual void on_line_changed() {}    // while it is active: has_room() has changed
    virtual void on_monitor_changed() {} // while it is active: seen_monitor() has changed

    // The host's: whether this computer can do it now. On any thread; check_settings() tells of a change.
    virtual bool offers(permission_id_t /*permission*/) const { return true; }

    // The host's: the viewer's command, but for those that only switch a right. None where it isn't for this
    // feature; several may take the same one. The viewer hears of a failure.
    using answer_t = peer::command_result_t::status_t;
    virtual std::optional<answer_t> on_command(session_command_t /*command*/, int32_t /*argument*/) {
        return {};
    }
    virtual void on_command_result(const peer::command_result_t& /*result*/) {} // the viewer's

    // The viewer's: whether he wants to have a right, where he has chosen that before. On any thread.
    virtual std::optional<bool> choice(permission_id_t /*permission*/) const { return {}; }
    virtual void choose(permission_id_t /*permission*/, bool /*on*/) {}            // he has just switched it
    virtual bool can_choose(permission_id_t /*permission*/) const { return true; } // no setting decides it
    // Whether it has anything to do where he sees a recording, and nobody is at the other end.
    virtual bool is_for_recordings() const { return false; }

private:
    const std::vector<permission_id_t> rights_;
};

// How a process makes its features: once a list, and then the features of each session by it. What all
// sessions share, as the connection to the sound server, is held by the calls. Null where this computer can't
// do it.
using feature_maker_t = callable_t<std::unique_ptr<session_feature_t>(feature_session_t&)>;
using feature_list_t = std::vector<feature_maker_t>;

template <class T>
feature_maker_t feature() {
    return [](feature_session_t& session) { return std::make_unique<T>(session); };
}

} // namespace app
