#include <clocale>
#include <map>
#include <set>

#include "base/bytes/encodings.h"
#include "base/crypto/digest.h"
#include "base/files/file_system.h"
#include "relay_server/subject.h"
#include "roster/test_books.h"

namespace relay_server {

namespace {

using namespace test_books;

class address_books_t final : public subject_t {
public:
    explicit address_books_t(relay_t& relay) : subject_t(relay) {
        std::setlocale(LC_CTYPE, "C.UTF-8");
        make_dir_or_throw(folder_);
        for (const string_t& name : dir_list(folder_)) {
            if (blob_from_hex(name).is_set()) // not the rest of an interrupted change
                account(name);
        }
        answers(&address_books_t::serve);
        answers(&address_books_t::enter);
    }

    void forget(const client_t& client) override {
        for (auto& [owner, users] : users_)
            users.erase(client.number);
    }

private:
    // The owner is an account, by a digest, or a computer, by its fingerprint. Trials without accounts take
    // any token in their place.
    kept_t<account_t>& account(const string_t& owner) {
        return accounts_.try_emplace(owner, folder_ + "/" + owner).first->second;
    }

    result_t serve(client_t& client, const roster_request_t& request, roster_response_t& answer) {
        using enum roster_request_kind_t;
        answer.kind = request.kind;
        answer.header_u64 = request.header_u64;
        const auto account_name = relay_.find_account(client.token);
        if (account_name && account_name->is_empty())
            return vorlix_invalid_key; // its token has ended
        const string_t owner = blob_to_hex(account_name              ? sha256_blob(bytes_of(*account_name))
                                           : client.token.is_empty() ? client.fingerprint
                                                                     : sha256_blob(client.token));
        users_[owner].insert(client.number);
        kept_t<account_t>& books = account(owner);
        const auto state_of = [&](const roster_item_t& item) {
            return item.cid == 0 ? 0u : relay_.main_connection(item.cid) ? 2u : 1u;
        };
        switch (request.kind) {
        case get_rosters:
        case get_roster_items:
        case get_roster_tags:
            return test_books::tell(*books, request, state_of, answer);
        default: {
            const result_t result =
                books.change([&](account_t& changed) { return change_books(changed, request, answer); });
            if (result == vorlix_success)
                tell_others(owner, client.number, request.changed_books());
            return result;
        }
        }
    }

    // The computers where somebody has used these books.
    void tell_others(const string_t& owner, uint64_t changed_by, const array_t<uint64_t>& books) {
        server_notification_packet_t news;
        news.value = 1;
        news.numbers = books;
        for (const uint64_t user : std::set(users_[owner])) {
            client_t* const other = relay_.find(user);
            if (other && user != changed_by)
                relay_.send(*other, news);
        }
    }

    // A new computer names itself, and enters a book.
    result_t enter(client_t& client, const register_request_t& request, register_response_t& answer) {
        result_t result = vorlix_success;
        if (request.flags & register_request_t::has_alias) {
            answer.flags = register_response_t::has_alias;
            result =
                relay_.computers().choose_alias(client.id, request.alias, request.name_space, answer.alias);
        }
        if (result.is_success() && request.flags & register_request_t::add_to_roster)
            result = add(request.roster_id, *relay_.computers().find(client.id), request.roster_tags);
        return result;
    }

    // Into any book whose number somebody has given to the computer.
    result_t add(uint64_t book_id, const computer_t& computer, const string_array_t& tags) {
        for (auto& [owner, books] : accounts_) {
            if (!books->find(book_id))
                continue;
            const result_t result = books.change([&](account_t& changed) {
                roster_item_t item;
                item.cid = computer.id;
                item.alias = computer.alias;
                for (const string_t& tag : tags)
                    item.tags.push(tag);
                uint64_t id = 0;
                return add_item(*changed.find(book_id), std::move(item), id);
            });
            if (result == vorlix_success)
                tell_others(owner, 0, {book_id});
            return result == vorlix_conflict ? vorlix_success : result; // it is there already
        }
        return vorlix_not_found;
    }

    const string_t folder_ = relay_.folder() + "/books";
    std::map<string_t, kept_t<account_t>> accounts_;
    std::map<string_t, std::set<uint64_t>> users_; // of each owner's books: the numbers of their lines
};
const subject_t::entry_t<address_books_t> entry;

} // namespace
} // namespace relay_server
