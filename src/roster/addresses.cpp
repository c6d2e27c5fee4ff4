#include "roster/addresses.h"

namespace app {

addresses_t::addresses_t(lasting_sender_t& service, dispatcher_t& ui) : service_(service, ui) {
    service_.hear<ipc::address_answer_t>([this](const auto& answer) {
        if (const auto found = open_.extract(answer->number); !found.empty())
            found.mapped().call(answer->result, answer->who);
    });
    service_.on_service([this] { // another one knows nothing of what its predecessor was asked
        for (const auto& [number, question] : open_)
            service_.send(question.record);
    });
}

std::unique_ptr<addresses_t::question_t> addresses_t::ask(wish_t wish, const string_t& address, call_t call) {
    const uint32_t number = ++last_number_;
    open_t& question = open_[number];
    question.record.number = number;
    question.record.wish = wish;
    question.record.address = vorlix::endpoint_t(address);
    question.call = std::move(call);
    service_.send(question.record);
    return std::unique_ptr<question_t>(new question_t(*this, number));
}

void addresses_t::forget(uint32_t number) {
    if (open_.erase(number) == 0)
        return;
    ipc::address_question_t end;
    end.number = number;
    end.wish = wish_t::nothing_more;
    service_.send(end);
}

} // namespace app
