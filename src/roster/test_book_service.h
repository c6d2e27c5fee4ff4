#pragma once

#include <map>

#include "ipc/lasting_sender.h"
#include "roster/nearby_records.h"
#include "roster/records.h"
#include "roster/test_books.h"

// For tests only.
namespace app {

inline vorlix::roster_item_t test_item(const string_t& name, uint32_t id, const string_t& alias = {}) {
    vorlix::roster_item_t item;
    item.name = name;
    item.cid = id;
    item.alias = alias;
    return item;
}

// A service with a relay in memory, for windows. All of it is for their thread.
class test_book_service_t final : public packet_sender_t {
public:
    vorlix::test_books::account_t account;
    std::map<uint32_t, uint8_t> states;   // of computers; else they are offline
    std::map<string_t, uint32_t> aliases; // that the relay knows
    result_t refusal = result_success;    // what the relay says to every change, if that is no success
    result_t trouble = result_success;    // the same to every question
    std::optional<vorlix::roster_request_kind_t> troubled; // or only to such ones
    bool is_silent = false;
    bool loses_answers = false;         // to changes, which are made
    bool names_new_books = false;       // when it tells of them, as some relays do
    callable_t<void()> on_page = [] {}; // after each answer with entries
    uint32_t questions = 0;

    uint64_t add_book(const string_t& name) {
        vorlix::roster_request_t request(vorlix::roster_request_kind_t::add_roster);
        request.book.book_name = name;
        return change(request);
    }
    void add(uint64_t book, const std::vector<vorlix::roster_item_t>& items) {
        vorlix::roster_request_t request(vorlix::roster_request_kind_t::add_multiple_roster_items, book);
        for (const vorlix::roster_item_t& item : items)
            request.items.push(item);
        change(request);
    }
    // As another computer would. The windows hear of it.
    result_t try_change(const vorlix::roster_request_t& request, uint64_t* new_book = nullptr) {
        vorlix::roster_response_t answer;
        const result_t result = vorlix::test_books::change_books(account, request, answer);
        if (new_book && !answer.books.is_empty())
            *new_book = answer.books.first().book_id;
        const auto news = make_ref<ipc::books_changed_t>();
        news->books = request.changed_books();
        if (names_new_books && !answer.books.is_empty())
            news->books = {answer.books.first().book_id};
        handlers_.deliver(news);
        return result;
    }
    uint64_t change(const vorlix::roster_request_t& request) { // returns a new book
        uint64_t new_book = 0;
        const result_t result = try_change(request, &new_book);
        if (result != vorlix_success)
            throw std::runtime_error(result.to_string().c_str());
        return new_book;
    }
    void tell_states() {
        for (const auto& [number, ids] : watches_)
            tell_states(number, ids);
    }

private:
    void send(const packet_t& record) override {
        if (record.is<ipc::watch_states_t>()) {
            const auto& wish = static_cast<const ipc::watch_states_t&>(record);
            if (wish.ids.is_empty()) {
                watches_.erase(wish.number);
            } else {
                watches_[wish.number] = wish.ids;
                tell_states(wish.number, wish.ids);
            }
        }
        if (is_silent)
            return;
        if (record.is<ipc::address_question_t>())
            tell_address(static_cast<const ipc::address_question_t&>(record));
        if (!record.is<ipc::book_request_t>())
            return;
        const auto& question = static_cast<const ipc::book_request_t&>(record);
        const auto answer = make_ref<ipc::book_answer_t>();
        ++questions;
        answer->number = question.number;
        answer->response->kind = question.request->kind;
        const auto state_of = [this](const vorlix::roster_item_t& item) { return uint32_t{state(item.cid)}; };
        const bool is_troubled = !troubled || *troubled == question.request->kind;
        if (!question.request->is_change() && trouble != result_success && is_troubled)
            answer->result = trouble;
        else if (!question.request->is_change())
            answer->result =
                vorlix::test_books::tell(account, *question.request, state_of, *answer->response);
        else if (refusal != result_success)
            answer->result = refusal;
        else
            answer->result = vorlix::test_books::change_books(account, *question.request, *answer->response);
        if (question.request->is_change() && loses_answers)
            answer->result = result_closed;
        handlers_.deliver(answer);
        if (question.request->kind == vorlix::roster_request_kind_t::get_roster_items)
            on_page();
    }
    void tell_address(const ipc::address_question_t& question) {
        if (question.wish != ipc::address_question_t::wish_t::look_up) // nobody wakes up here
            return;
        const auto found = aliases.find(question.address.alias());
        const auto answer = make_ref<ipc::address_answer_t>();
        answer->number = question.number;
        answer->result = found == aliases.end() ? result_t(vorlix_not_found) : result_t(vorlix_success);
        answer->who.id = found == aliases.end() ? 0 : found->second;
        handlers_.deliver(answer);
    }
    uint8_t state(uint32_t id) const {
        const auto found = states.find(id);
        return id == 0 ? 0 : found == states.end() ? 1 : found->second;
    }
    void tell_states(uint32_t number, const array_t<uint32_t>& ids) {
        const auto news = make_ref<ipc::online_states_t>();
        news->number = number;
        for (const uint32_t id : ids)
            news->states.push(static_cast<vorlix::online_state_t>(state(id)));
        handlers_.deliver(news);
    }

    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t handler) override { handlers_.add(std::move(handler)); }
    void remove_handler(uint8_t type) override { handlers_.remove(type); }

    record_handler_table_t handlers_;
    std::map<uint32_t, array_t<uint32_t>> watches_;
};

} // namespace app
