#include "ui/main/connection_page.h"

#include "roster/session_comments.h"
#include "services/telemetry_events.h"
#include "ui/main/end_reasons.h"
#include "ui/main/own_address.h"
#include "ui/main/wake_dialog.h"
#include "ui/session/session_dialogs.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/progress.h"

namespace app {

namespace {

constexpr int32_t drawing_size = 48;

// What the other computer wants to know before it lets the user in.
class question_t : public dialog_t {
public:
    using answered_t = callable_t<void(const string_t& text, bool remember)>;

    question_t(const dialog_style_t& style, bool is_secret, answered_t answered, callable_t<void()> canceled)
        : dialog_t(style), answered_(std::move(answered)), entry_({.is_secret = is_secret}, accept_),
          cancel_(tr("kl.dlg.cancel"), std::move(canceled), dialog_button) {
        set_buttons(ok_, cancel_);
        on_return(accept_); // from the check box, too
    }
    void grab_focus() override { entry_.grab_focus(); }

protected:
    entry_t& entry() { return entry_; }
    check_box_t remember_{tr("kl.dlg.passwd.remember")};

private:
    // Who only waits to be let in has nothing to say. That would be a wrong answer, and three end the call.
    // The button takes the click all the same: only that ends what an input method still holds.
    void accept() { // the session's next state takes the place of this dialog
        if (!ok_.is_enabled() || entry_.text().is_empty())
            return;
        ok_.set_enabled(false);
        answered_(entry_.text(), remember_.is_on());
    }

    const answered_t answered_;
    const callable_t<void()> accept_{this, &question_t::accept};
    entry_t entry_;
    button_t ok_{tr("kl.dlg.ok"), accept_, dialog_button};
    button_t cancel_;
};

class password_dialog_t final : public question_t {
public:
    password_dialog_t(bool was_wrong, const char* text, bool may_remember, answered_t answered,
                      callable_t<void()> canceled)
        : question_t({.drawing = {"key", drawing_size, was_wrong ? alert_red : strong_blue},
                      .title = tr(was_wrong ? "kl.dlg.closed.auth_failed.title" : "kl.dlg.passwd.title")},
                     true, std::move(answered), std::move(canceled)) {
        set_content(label(tr(text), wrapped), entry(), remember_);
        remember_.set_visible(may_remember);
    }
};

class code_dialog_t final : public question_t {
public:
    code_dialog_t(bool was_wrong, answered_t answered, callable_t<void()> canceled)
        : question_t({.drawing = {"two_factor", drawing_size, was_wrong ? alert_red : strong_blue},
                      .title = tr(was_wrong ? "kl.dlg.closed.two_factor_auth_failed.title"
                                            : "kl.dlg.two_factor_auth.title")},
                     false, std::move(answered), std::move(canceled)) {
        set_content(label(tr("kl.dlg.two_factor_auth.code"), {.is_bold = true, .wraps = true}),
                    label(tr("kl.dlg.two_factor_auth.help"), wrapped),
                    entry());
    }
};

const char* password_text(uint32_t flags) {
    using enum peer::login_question_t::flags_t;
    constexpr uint32_t if_open = user_could_accept | user_could_accept_here;
    if (!(flags & user_may_accept))
        return "kl.dlg.passwd.msg_no_interactive";
    return (flags & if_open) == if_open ? "kl.dlg.passwd.msg_pw_or_open" : "kl.dlg.passwd.msg";
}

bool may_comment(const session_t& session) {
    const auto* const number = session.find<session_number_t>();
    return number && number->get() != 0;
}

// Its button ends the session. So no key presses that before the user has turned to it by the Tab key: he may
// have typed an address, and go on writing, however slowly.
class patient_dialog_t final : public dialog_t {
public:
    using dialog_t::dialog_t;
    void grab_focus() override { hold_focus(); }
};

} // namespace

// A dialog without a question.
struct connection_page_t::message_t {
    enum class buttons_t {
        cancel, // ends the session
        ok,     // leaves it, since it has ended
        close,  // only the dialog
    };
    const char* drawing;
    color_t color;
    const char* title; // both are keys of texts
    const char* text;
    buttons_t buttons;
    bool is_busy = false;
    bool is_end = false;
    bool may_call_again = false; // beside "OK"
};

connection_page_t::connection_page_t(application_t& application, session_frame_t& frame,
                                     session_t::call_t call)
    : application_(application), frame_(frame), session_(application.surroundings(), *this, std::move(call)) {
    build();
}

connection_page_t::connection_page_t(application_t& application, session_frame_t& frame, link_end_t link)
    : application_(application), frame_(frame), session_(application.surroundings(), *this, std::move(link)) {
    build();
}

void connection_page_t::build() {
    add(grow(dialogs_));
    dialogs_.on_close([this] {
        has_notice_ = has_notice_ && dialogs_.has_message();
        if (show_next_notice())
            return;
        if (is_read_ && !dialogs_.has_dialog())
            return close();
        on_dialog_closed();
    });
    if (user_choice_t* const choice = session_.find<user_choice_t>())
        choice->on_question([this, choice] {
            dialogs_.show_dialog(
                terminal_dialog(*choice, callable_t<void()>(this, &connection_page_t::close)));
        });
}

// With `retry`, something can be done about it; with `wake`, even more.
void connection_page_t::show(const message_t& message, const string_t& text, const callable_t<void()>& retry,
                             const callable_t<void()>& wake) {
    next_look_.stop(); // a notice that waits comes after this
    const dialog_style_t style = {.drawing = {message.drawing, drawing_size, message.color},
                                  .title = tr(message.title)};
    const bool ends_session = session_.state() != connection_state_t::closed && !retry &&
                              message.buttons != message_t::buttons_t::close;
    std::unique_ptr<dialog_t> dialog =
        ends_session ? std::make_unique<patient_dialog_t>(style) : std::make_unique<dialog_t>(style);
    auto line = row({.spacing = 10}, grow(label(text.is_empty() ? tr(message.text) : text, wrapped)));
    if (message.is_busy)
        line->add(std::make_unique<spinner_t>());
    auto content = column({.spacing = 10}, std::move(line));
    if (message.is_end)
        add_farewell(*content);
    dialog->set_content(std::move(content));

    const auto with = [&](const char* caption, callable_t<void()> clicked) {
        return button(tr(caption), std::move(clicked), dialog_button);
    };
    const callable_t<void()> leave{this, &connection_page_t::close};
    if (retry && wake)
        dialog->set_buttons(
            with("kl.dlg.wake", wake), with("kl.dlg.retry", retry), with("kl.dlg.cancel", leave));
    else if (retry)
        dialog->set_buttons(with("kl.dlg.retry", retry), with("kl.dlg.cancel", leave));
    else if (message.buttons == message_t::buttons_t::cancel)
        dialog->set_buttons(with("kl.dlg.cancel", leave));
    else if (message.may_call_again)
        dialog->set_buttons(with("kl.dlg.ok", leave), with("kl.dlg.retry", {&session_, &session_t::retry}));
    else if (message.buttons == message_t::buttons_t::ok)
        dialog->set_buttons(with("kl.dlg.ok", leave));
    else
        dialog->set_buttons(with("kl.dlg.ok", {dialog.get(), &dialog_t::close}));
    if (!retry && message.buttons == message_t::buttons_t::close)
        dialog->on_escape({dialog.get(), &dialog_t::close});
    else if (session_.state() == connection_state_t::closed)
        dialog->on_escape(leave);
    has_notice_ = !retry && message.buttons == message_t::buttons_t::close;
    dialogs_.show_dialog(std::move(dialog));
}

void connection_page_t::show_connection_state(connection_state_t state, result_t reason) {
    using enum message_t::buttons_t;
    if (state != connection_state_t::connecting)
        answered_ = asked_t::nothing;
    const bool was_waiting = std::exchange(is_waiting_, state == connection_state_t::waiting_for_user);
    switch (state) {
    case connection_state_t::connecting:
        return show({"monitor_waiting", warning_amber, "kl.dlg.connect.title", "kl.dlg.connect.msg", cancel});
    case connection_state_t::waiting_for_user:
        return show({"monitor_waiting",
                     warning_amber,
                     "kl.dlg.wait_for_accept.title",
                     "kl.dlg.wait_for_accept.msg",
                     cancel});
    case connection_state_t::waiting_for_image:
        return show({"monitor_waiting",
                     accept_green,
                     "kl.dlg.wait_for_image.title",
                     "kl.dlg.wait_for_image.msg",
                     cancel});
    case connection_state_t::restarting:
        return show({"monitor_waiting",
                     warning_amber,
                     "kl.dlg.closed.restarting.title",
                     "kl.dlg.closed.restarting.message",
                     cancel,
                     true});
    case connection_state_t::running:
        return has_notice_ ? void() : dialogs_.close_message();
    case connection_state_t::closed:
        next_notice_.reset();
        break;
    }

    if (is_left_)
        return show({.drawing = "monitor_check",
                     .color = accept_green,
                     .title = "kl.dlg.closed.comment.message",
                     .text = "",
                     .buttons = ok,
                     .is_end = true});
    if (reason == tramix_user_close && frame_.ends_with_session())
        return this->close();
    show_end(reason, was_waiting);
}

void connection_page_t::show_end(result_t reason, bool was_waiting) {
    const end_reason_t& end = was_waiting && reason == no_answer.result
                                  ? no_answer
                                  : find_end_reason(reason, find_own_trouble(application_));
    const string_t stem = string_format("kl.dlg.closed.%s.", end.name ? end.name : "user_close");
    const string_t title = stem + "title";
    const string_t text = stem + "message";
    const color_t color = end.result == tramix_user_close ? accept_green : alert_red;
    show({.drawing = end.drawing,
          .color = color,
          .title = title.c_str(),
          .text = text.c_str(),
          .buttons = message_t::buttons_t::ok,
          .is_end = true,
          .may_call_again = end.result == tramix_user_close && session_.can_retry() && may_comment(session_)},
         end.name ? string_t() : string_format(runtime_format(tr("kl.dlg.closed.msg")), reason.to_string()),
         end.may_retry && session_.can_retry() ? callable_t<void()>(&session_, &session_t::retry) : nullptr,
         may_wake(end.result) ? callable_t<void()>(this, &connection_page_t::wake) : nullptr);
}

// Only the relay network knows who could switch it on.
bool connection_page_t::may_wake(result_t reason) const {
    const config_store_t& settings = application_.surroundings().settings;
    const vorlix::endpoint_t called = typed_address_t(session_.typed()).endpoint;
    return (reason == result_client_offline || reason == result_client_offline_wakeable) && called.is_set() &&
           !called.is_network() && (settings.is_on("kl.features.wol") || settings.is_on("kl.features.woa"));
}

void connection_page_t::wake() {
    // After an update, only a call finds the next service, and the newer program that it belongs to.
    if (!application_.network())
        return session_.retry();
    runner_telemetry_queue().post(telemetry_feature, "wol");
    dialogs_.show_dialog(std::make_unique<wake_dialog_t>(
        frame_.computers().addresses,
        typed_address_t(session_.typed()).text,
        [this](result_t result) {
            if (result.is_success())
                session_.retry();
            else
                show_end(result);
        },
        callable_t<void()>(this, &connection_page_t::close)));
}

// False when there is none, or he still writes.
bool connection_page_t::show_next_notice() {
    next_look_.stop();
    if (!next_notice_)
        return false;
    show_notice(*std::exchange(next_notice_, std::nullopt));
    return !next_notice_;
}

void connection_page_t::show_notice(const session_notice_t& notice) {
    using enum message_t::buttons_t;
    constexpr uint32_t next_look_ms = 200;
    const bool is_written = is_writing(*this); // as the name of a file, which would be lost
    if (notice.kind == session_notice_t::passes && (dialogs_.has_form() || is_written)) {
        next_notice_ = notice;
        if (is_written)
            next_look_.start(next_look_ms);
        return;
    }
    const bool waits = notice.kind == session_notice_t::waits;
    string_t facts;
    for (const auto& [name, value] : notice.facts)
        facts.append_separated(tr(name) + " " + value, ", ");
    show({.drawing = notice.drawing,
          .color = waits ? warning_amber : alert_red,
          .title = notice.title,
          .text = notice.text,
          .buttons = waits                                    ? cancel
                     : notice.kind == session_notice_t::stuck ? ok
                                                              : close},
         facts.is_empty() ? string_t() : string_format(runtime_format(tr(notice.text)), facts),
         notice.retry);
}

void connection_page_t::show_password_dialog(bool may_remember, uint32_t flags) {
    is_waiting_ = flags & peer::login_question_t::user_may_accept;
    dialogs_.show_dialog(std::make_unique<password_dialog_t>(
        answered_ == asked_t::password,
        password_text(flags),
        may_remember,
        [this](const string_t& password, bool remember) {
            answered_ = asked_t::password;
            session_.submit_password(password, remember);
        },
        callable_t<void()>(this, &connection_page_t::close)));
}

void connection_page_t::show_two_factor_dialog() {
    dialogs_.show_dialog(std::make_unique<code_dialog_t>(
        answered_ == asked_t::code,
        [this](const string_t& code, bool /*remember*/) {
            answered_ = asked_t::code;
            session_.submit_two_factor_code(code);
        },
        callable_t<void()>(this, &connection_page_t::close)));
}

bool connection_page_t::may_leave() {
    const auto leave = [this] {
        if (end_session())
            close();
    };
    return may_close(leave) && end_session();
}

bool connection_page_t::may_close(const callable_t<void()>& then) {
    const std::vector<const char*> keys = session_.is_live() ? unfinished() : std::vector<const char*>();
    if (keys.empty())
        return dialogs_.may_close(then);
    const auto text = [](const char* key, const char* part) {
        return tr(string_format(runtime_format(key), part));
    };
    string_t question;
    for (const char* const key : keys)
        question.append_separated(text(key, "msg"), "\n\n");
    dialogs_.show_dialog(confirm_dialog(
        {.drawing = {"monitor_unplugged", drawing_size, alert_red}, .title = text(keys.front(), "title")},
        question,
        [this, then] {
            if (dialogs_.may_close(then))
                then();
        }));
    return false;
}

// Who was writing as the session ended goes on with that first: the tunnels are good for the next one, too.
void connection_page_t::close() {
    is_read_ = session_.state() == connection_state_t::closed && dialogs_.is_written_in();
    if (is_read_)
        dialogs_.close_message();
    else if (dialogs_.may_close({&frame_, &session_frame_t::leave}))
        frame_.leave();
}

bool connection_page_t::end_session() {
    const msg_channel_store* const messages = application_.messages();
    const bool is_told_more =
        messages && !session_.is_recording() && messages->get(msg_channel_t::session_end);
    if (is_left_ || !session_.is_live() || frame_.ends_with_session() ||
        (!may_comment(session_) && !is_told_more))
        return true;
    session_.end();
    is_left_ = true;
    show_connection_state(connection_state_t::closed, tramix_user_close);
    return false;
}

} // namespace app
