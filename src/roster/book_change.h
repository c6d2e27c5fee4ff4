#pragma once

#include <memory>

#include "config/translations.h"
#include "roster/book_line.h"
#include "roster/contact_lists.h"

namespace app {

// What has failed, in words for the user.
string_t trouble_text(const translations_t& texts, vorlix::roster_request_kind_t kind, result_t result);

// One change that a user wants, however many requests it takes. Where an answer is lost, the change may have
// been made: then it asks the relay what it holds, as soon as that can be asked, before it calls it failed.
//
//   const auto change = std::make_shared<book_change_t>(line, texts, done);
//   change->add(make_request, items);
//   change->start();
class book_change_t : public std::enable_shared_from_this<book_change_t> {
public:
    using request_t = book_line_t::request_t;
    struct outcome_t {
        string_t trouble = {};
        uint64_t new_book = 0;
        roster_items_t refused = {}; // all others are done
    };
    using done_t = callable_t<void(const outcome_t& outcome)>;

    book_change_t(book_line_t& line, const translations_t& texts, done_t done)
        : line_(line), texts_(texts), done_(std::move(done)) {}

    void add(const request_t& request);
    // As many requests as it takes, each with some of the items.
    void add(const callable_t<request_t()>& make_request, const roster_items_t& items);
    // Of several with one name, the new one isn't one of these.
    void add_book(const string_t& name, std::vector<uint64_t> others);
    void start(); // once. Then it lives until it is done, or the line goes

private:
    struct part_t {
        request_t request;
        roster_items_t items = {};
        std::vector<uint64_t> other_books = {};
    };
    using part_ptr_t = std::shared_ptr<part_t>;

    void send(const part_ptr_t& part);
    void finish(const part_ptr_t& part, result_t result, const vorlix::roster_response_t& answer);
    void fail(vorlix::roster_request_kind_t kind, result_t result, const string_t& name);
    void end_part();

    // What has become of it?
    void look_up(const part_ptr_t& part, result_t reason);
    void look_into(const part_ptr_t& part, result_t reason, const std::shared_ptr<roster_items_t>& found);
    bool ask_again(const part_ptr_t& part, result_t reason, result_t answer);

    book_line_t& line_;
    const translations_t& texts_;
    const done_t done_;
    std::vector<part_ptr_t> parts_;
    size_t open_ = 0;
    outcome_t outcome_;
    std::map<string_t, string_t> troubles_; // what is said, and of whom
};

} // namespace app
