/*
 * Takes the questions of windows to the relay on one fiber and sends back what comes of them. The
 * handler in the constructor queues a question in new_ and wakes the fiber, send_new turns it down
 * or moves it to sent_, and finish takes it out again on an answer, an error or the end of its
 * time. Changes that succeeded or timed out, and news from the relay, go on to the windows through
 * tell.
 */
#include "roster/book_service.h"

#include <algorithm>

namespace app {

using vorlix::roster_response_t;
using vorlix::vorlix_client;

book_service_t::book_service_t(service_process_t& process, ipc_record_table_t& table)
    : process_(process), relay_(process.node().client()),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    table.serve<ipc::book_request_t>(
        ipc_sender_t::anybody, [this](ipc_port_t& window, const ipc::book_request_t& asked) {
            windows_.insert(&window);
            // A question with a token needs no look at the screen. One without is checked here, as
            // it arrives, and send_new only acts on the outcome.
            new_.push_back({&window,
                            asked.number,
                            !asked.token.is_empty() || may_use_own_books(process_.processes(), window),
                            asked.token,
                            asked.request});
            fiber_->post(make_ref<asked_msg_t>());
        });
    table.on_gone([this](const ipc_port_t& window) {
        windows_.erase(const_cast<ipc_port_t*>(&window));
        for (std::deque<question_t>* const questions : {&new_, &sent_}) {
            for (question_t& question : *questions) {
                if (question.window == &window)
                    question.window = nullptr; // what it has asked for is still done
            }
        }
    });
    login_observer_.emplace([fiber = fiber_] { fiber->post(make_ref<login_msg_t>()); });
}

book_service_t::~book_service_t() {
    // The observer posts to the fiber, so it goes before the fiber quits.
    login_observer_.reset();
    fiber_->quit();
}

void book_service_t::run() {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    patience_.bind();
    relay_->add_observer(self);
    relay_->subscribe<vorlix::server_notification_packet_t>(self);
    while (const auto message = fiber::fiber_receive()) {
        if (msg_cast<asked_msg_t>(*message)) {
            send_new();
        } else if (const auto* const success =
                       msg_cast<vorlix_client::request_success_msg_t>(*message, *relay_)) {
            finish(success->id,
                   static_cast<const response_packet_t&>(*success->response).result,
                   success->response);
        } else if (const auto* const error =
                       msg_cast<vorlix_client::request_error_msg_t>(*message, *relay_)) {
            // Only result_limit_exceeded counts as not sent and keeps its own result. Other errors
            // become result_closed, which book_line_t::is_lost takes for a lost answer.
            const bool was_sent = error->result != result_limit_exceeded;
            finish(error->id, was_sent ? result_t(result_closed) : error->result);
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, patience_)) {
            // All questions get the same time and sent_ is in the order of sending, so the front
            // one ends first and one timer will do. If A goes out at 0 s and B at 5 s, and A is
            // answered at 6 s, the timer still expires at 20 s, finds B with 5 s left and starts
            // again for those.
            while (!sent_.empty() && sent_.front().end.left() == 0)
                finish(sent_.front().id, result_timeout);
            if (!sent_.empty())
                patience_.start(sent_.front().end.left());
        } else if (const auto* const notice = msg_cast<vorlix_client::notice_msg_t>(*message, *relay_)) {
            const auto news = packet_cast<vorlix::server_notification_packet_t>(notice->packet);
            if (news && news->value == 1)
                tell(news->numbers);
        } else if (msg_cast<vorlix_client::connect_msg_t>(*message, *relay_) ||
                   msg_cast<vorlix_client::disconnect_msg_t>(*message, *relay_) ||
                   msg_cast<vorlix_client::close_msg_t>(*message, *relay_) ||
                   msg_cast<login_msg_t>(*message)) {
            // The empty list also makes book_line_t run the calls that wait in when_there.
            tell({});
        }
    }
    relay_->unsubscribe(*self);
    relay_->remove_observer(*self);
    patience_.unbind();
}

bool book_service_t::may_use_own_books(const ipc_service_t& processes, const ipc_port_t& window) {
    const auto active = active_login_session();
    // With no session, at a login screen or with user_id 0, the screen is nobody's, and the answer
    // is true for any window.
    const bool is_somebodys = active && !active->is_login_screen && active->user_id != 0;
    return !is_somebodys || processes.may_send(window.process(), ipc_sender_t::user_at_screen);
}

void book_service_t::send_new() {
    for (question_t& question : std::exchange(new_, {})) {
        if (!question.is_allowed) {
            answer(question, result_disabled);
        } else if (std::ranges::count(sent_, question.window, &question_t::window) >= max_questions) {
            // Only what is in sent_ counts: with 1000 of this window there, the next is turned
            // down until one of them ends.
            answer(question, result_limit_exceeded);
        } else if (relay_->state() != vorlix_client::state_t::connected) {
            answer(question, relay_->status().reason());
        } else {
            question.end = patience_ms;
            // The outcome comes as a message to run(), so the question is in sent_ before finish()
            // looks for its id.
            question.id = relay_->post_request(question.request, question.token);
            sent_.push_back(std::move(question));
            if (sent_.size() == 1)
                patience_.start(patience_ms);
        }
    }
}

void book_service_t::finish(uint32_t id, result_t result, const ref_ptr<packet_t>& response) {
    const auto found = std::ranges::find(sent_, id, &question_t::id);
    if (found == sent_.end()) // too late
        return;
    const question_t question = std::move(*found);
    sent_.erase(found);
    answer(question, result, response);
    // A late or lost answer doesn't undo the change. Whoever asks now gets his answer behind it.
    const bool may_be_made = result.is_success() || result == result_timeout;
    // The window that asked has its answer. If it has gone, question.window is null and no window
    // is left out.
    if (may_be_made && question.request->is_change())
        tell(question.request->changed_books(), question.window);
}

void book_service_t::answer(const question_t& question, result_t result, ref_ptr<packet_t> response) {
    ipc::book_answer_t answer;
    answer.number = question.number;
    answer.result = result;
    // Without a response, as after a timeout, the result stays as it is; a response of another
    // type turns it into a protocol error.
    if (const auto told = packet_cast<roster_response_t>(response))
        answer.response = told;
    else if (response)
        answer.result = result_protocol_error;
    if (question.window)
        question.window->send(answer);
}

void book_service_t::tell(const array_t<uint64_t>& books, const ipc_port_t* changed_by) const {
    ipc::books_changed_t news;
    news.books = books;
    for (ipc_port_t* const window : windows_) {
        if (window != changed_by)
            window->send(news);
    }
}

} // namespace app
