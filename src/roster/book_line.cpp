/*
 * Gives each question a number, keeps its callback in open_ under it, and hands over the answer
 * that comes back with the same number. When the service is replaced, questions still open end
 * with result_closed, and then the calls from when_there run.
 */
#include "roster/book_line.h"

#include <utility>

namespace app {

book_line_t::book_line_t(lasting_sender_t& service, dispatcher_t& ui,
                         callable_t<void(const array_t<uint64_t>& books)> changed)
    : changed_(std::move(changed)), service_(service, ui) {
    service_.hear<ipc::book_answer_t>(this, &book_line_t::on_answer);
    service_.hear<ipc::books_changed_t>([this](const auto& news) { on_changed(news->books); });
    service_.on_service([this] { // the one before has answered what it could
        // A callback may ask again, which goes into the emptied open_, or call when_there, which
        // on_changed below still runs.
        for (const auto& [number, answer] : std::exchange(open_, {}))
            answer(result_closed, vorlix::roster_response_t());
        on_changed({});
    });
}

uint32_t book_line_t::ask(const request_t& request, answer_t answer) {
    ipc::book_request_t question;
    question.number = ++last_number_;
    question.token = token_;
    question.request = request;
    open_[question.number] = std::move(answer);
    service_.send(question);
    return question.number;
}

void book_line_t::when_there(callable_t<void()> call) {
    waiting_.push_back(std::move(call));
}

void book_line_t::on_answer(const ref_ptr<ipc::book_answer_t>& answer) {
    // Taken out before the call, so a second answer with this number finds nothing.
    const auto found = open_.extract(answer->number);
    if (!found.empty())
        found.mapped()(answer->result, *answer->response);
}

void book_line_t::on_changed(const array_t<uint64_t>& books) {
    if (books.is_empty()) {
        for (const auto& call : std::exchange(waiting_, {}))
            call();
    }
    changed_(books);
}

} // namespace app
