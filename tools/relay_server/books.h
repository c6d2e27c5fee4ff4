#pragma once

#include <map>

#include "computers.h"

namespace relay_server {

struct book_t {
    roster_t head;
    array_t<roster_item_t> items; // each with its tags

    void fields(record_io_t& io);
};

// The address books of an account.
struct account_t {
    array_t<book_t> books;

    const book_t* find(uint64_t id) const;
    book_t* find(uint64_t id) { return const_cast<book_t*>(std::as_const(*this).find(id)); }
    void fields(record_io_t& io) { io.list(books); }
};

class books_t {
public:
    explicit books_t(string_t folder); // which is made if it is missing

    // The owner is an account, by a digest of its token, or a computer, by its fingerprint.
    result_t serve(const string_t& owner, const roster_request_t& request, roster_response_t& answer);

    // Into any book whose number somebody has given to the computer.
    result_t add(uint64_t book_id, const computer_t& computer, const string_array_t& tags);

private:
    kept_t<account_t>& account(const string_t& owner) {
        return accounts_.try_emplace(owner, folder_ + "/" + owner).first->second;
    }

    const string_t folder_;
    std::map<string_t, kept_t<account_t>> accounts_;
};

} // namespace relay_server
