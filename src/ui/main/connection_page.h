#pragma once

#include "ui/application.h"
#include "ui/session_frame.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/timer.h"

namespace app {

// The page of a session, as far as the way there, the login and the end: all that session_window_t tells by
// dialogs. What is seen and done in between comes from the class above it:
//
//   class session_page_t final : public connection_page_t {
//   public:
//       using connection_page_t::connection_page_t;   // it calls at once
//   private:
//       void show_picture(...) override; ...          // the rest of session_window_t
//   };
class connection_page_t : public column_t, public session_window_t {
public:
    connection_page_t(application_t& application, session_frame_t& frame, session_t::call_t call);
    // After the sides have been switched, the service brings the link.
    connection_page_t(application_t& application, session_frame_t& frame, link_end_t link);
    bool is_over() const { return session_.state() == connection_state_t::closed; }

    // The user wants to. False: there is something to ask or to say first, and then it leaves.
    bool may_leave();
    // The same for the whole window, which then ends it.
    bool may_close(const callable_t<void()>& then);
    void grab_focus() override { dialogs_.grab_focus(); }
    bool is_covered() const override { return dialogs_.has_dialog(); }

protected:
    application_t& application() { return application_; }
    session_frame_t& frame() { return frame_; }
    session_t& session() { return session_; }
    column_t& content() { return content_; }      // what shows while there is no dialog; empty at first
    dialog_host_t& dialogs() { return dialogs_; } // they take its place, one at a time

    // These calls of session_window_t are answered here. Who overrides one calls it, too.
    void show_connection_state(connection_state_t state, result_t reason) override;
    void show_notice(const session_notice_t& notice) override;
    void show_password_dialog(bool may_remember, uint32_t flags) override;
    void show_two_factor_dialog() override;
    void close() override; // which deletes this, unless he still writes in a form

private:
    virtual void on_dialog_closed() {}
    virtual std::vector<const char*> unfinished() const { return {}; } // as session_panel_t::unfinished()
    virtual void add_farewell(column_t& /*dialog*/) {} // to the dialog that tells how the session has ended

    struct message_t;
    void build();
    void show(const message_t& message, const string_t& text = {}, const callable_t<void()>& retry = {},
              const callable_t<void()>& wake = {});
    bool end_session(); // false where there is something to say about it
    bool show_next_notice();
    void show_end(result_t reason, bool was_waiting = false);
    bool may_wake(result_t reason) const; // the computer that was called
    void wake();

    application_t& application_;
    session_frame_t& frame_;
    column_t content_;
    dialog_area_t dialogs_{content_};
    std::optional<session_notice_t> next_notice_; // waits until the user has written
    ui_timer_t next_look_{[this] { show_next_notice(); }};
    enum class asked_t { nothing, password, code };
    asked_t answered_ = asked_t::nothing; // by the user. When the same is asked again, that was wrong
    bool is_waiting_ = false;             // for the other user, who is asked
    bool is_left_ = false;                // by the user, who may still say something
    bool has_notice_ = false;             // which stays until he has read it
    bool is_read_ = false;                // that it has ended: he only finishes his form
    session_t session_;
};

} // namespace app
