#pragma once

#include <atomic>
#include <optional>

#include "base/threads/msg_loop.h"
#include "base/threads/msg_port.h"
#include "base/threads/timers.h"
#include "channels/clipboard_files.h"
#include "feature/session_feature.h"

namespace app {

// The clipboard of this computer's desktop, as all sessions of a process share it. All of it is for the
// thread of the windows.
class local_clipboard_t {
public:
    class listener_t {
    public:
        // Somebody here copies. What it is follows soon. It may be nothing that is told; or its program
        // hangs, and the real one follows later.
        virtual void on_change() = 0;
        virtual void on_copied(const copied_t& copied) = 0;
        virtual void on_put(const copied_t& copied) = 0; // by whichever session
        virtual bool has_brought(const copied_t::id_t& id) const = 0;

    protected:
        ~listener_t() = default;
    };

    // What put() has brought isn't told as copied.
    virtual void add(listener_t& listener) = 0;
    virtual void remove(listener_t& listener) = 0;
    virtual void put(const copied_t& copied) = 0;
    // If that is what it holds, and no session has brought it that is still there.
    virtual void clear(const copied_t::id_t& id) = 0;
    virtual uint32_t changes() const = 0; // grows with each, also by put()

protected:
    ~local_clipboard_t() = default;
};

// Whatever is copied at one end of a session can be pasted at the other. It is the same at both ends.
//
//   windows' thread   decides what goes and comes     strand   sends, once the line has room
//   own thread        compresses                               receives
//
// Both ends must agree on which copy is the last one, also when two cross each other on the line. So each
// copy has a turn, one more than that of the newest that its end knows, and the other end answers with it
// once it has seen the copy. What comes before that answer has crossed: then the higher turn counts, and of
// two equal ones the smaller copy. A large one is longer on its way, and so most likely the older.
//
// Where computers are joined by several sessions, each may choose another copy. So once it is quiet after
// such a crossing, both ends tell what they have now, and if that differs, one of them sends its copy again.
// Other programs have no turns, and hear nothing but copies.
//
// Clipboard managers take over what others have copied, which looks as if their users had copied it. So what
// equals the last that has come or gone isn't sent, unless the other end has told that it was replaced there.
//
// Files are only offered: see clipboard_files_t.
class clipboard_t final : public session_feature_t, private local_clipboard_t::listener_t {
public:
    clipboard_t(feature_session_t& session, local_clipboard_t& desktop);
    ~clipboard_t() override; // on the thread of the windows

    // For the windows, on their thread, where feature_session_t::update_windows() tells of each change.
    offered_files_t files() const { return files_.state(); }
    void take_files() { files_.fetch(); }
    const std::vector<peer::transfer_t>& file_transfers() const { return files_.transfers(); }

    // The viewer's is off, or only for files, until he switches it on. For his session, when it begins.
    void keep(bool all, bool files);

private:
    struct arrival_t {
        copied_t copied;
        uint32_t turn = 0; // 0: the other program has none
    };

    // On the strand
    std::vector<record_handler_t> peer_handlers() override;
    void on_stage(stage_t stage, result_t reason) override;
    void set_active(bool on) override;
    void on_rights_changed() override { update(); }
    void on_line_changed() override;
    void update();
    void on_payload(const ref_ptr<peer::clipboard_payload_t>& payload);
    void send_waiting();

    // On any thread
    void answer(uint32_t turn);
    bool offers(permission_id_t permission) const override;
    std::optional<bool> choice(permission_id_t permission) const override;
    void choose(permission_id_t permission, bool on) override;
    bool can_choose(permission_id_t permission) const override {
        return permission != permission_id_t::clipboard || !choice_ || choice_->can_choose();
    }
    bool may_pass(permission_id_t permission = permission_id_t::clipboard) const;

    // On the windows' thread
    void watch(bool on);
    void on_change() override { is_changing_ = true; }
    void on_copied(const copied_t& copied) override;
    void on_put(const copied_t& copied) override;
    bool has_brought(const copied_t::id_t& id) const override { return brought_ == id; }
    void send(const copied_t& copied);
    void drop_unsent();
    void forget(uint32_t turn);
    void receive(const arrival_t& arrival);
    void note_crossing();
    void on_quiet();
    void tell_held(const copied_t::id_t& id);
    void compare(const copied_t::id_t& theirs);
    void take_back();

    const log_source_t log_{"clipboard"};
    feature_session_t& session_;
    local_clipboard_t& desktop_;
    std::optional<peer_setting_t<bool>> choice_, file_choice_; // the viewer's

    bool is_watching_ = false;
    bool is_changing_ = false;
    std::optional<arrival_t> early_; // has come while it isn't known yet what is copied here
    uint32_t turn_ = 0;              // the highest that is known
    uint32_t unseen_ = 0;            // that of the last that has gone, until the other end has seen it
    copied_t::id_t last_;            // that has come or gone
    bool is_replaced_ = false;       // at the other end, by files or another viewer
    std::optional<copied_t::id_t> brought_;
    copied_t::id_t others_; // that another viewer has brought last
    uint64_t others_ms_ = 0;
    copied_t held_; // by the desktop now, as far as that can be sent
    bool has_crossed_ = false;

    // For the strand
    bool is_active_ = false;
    bool has_right_ = false;
    bool has_turns_ = false; // the other end, or it would take what isn't copied for a text of 4 GB
    ref_ptr<peer::clipboard_payload_t> waiting_; // for room on the line

    std::atomic<uint32_t> sent_ = 0, received_ = 0; // the newest ones: nobody wants those before them
    posix_timer_t quiet_;
    msg_loop_t work_;
    msg_port_t ui_;
    msg_port_t strand_;
    clipboard_files_t files_;
};

} // namespace app
