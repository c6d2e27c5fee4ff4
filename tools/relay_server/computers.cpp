/*
 * Gives each certificate a lasting ID and finds computers by ID or alias. An ID is first_id plus
 * the place in the list, so entries must keep their order and none may be removed. Changes go
 * through all_.change(), which works on a copy that replaces the record once it is written, so a
 * pointer from find() must not be used beyond that. choose_alias() tries one name after another
 * with set_alias(), which asks find() for an owner first.
 */
#include "computers.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/format.h"

namespace relay_server {

namespace {

constexpr size_t longest_name = 25;

string_t whole_alias(char_view_t alias) {
    return alias.find('@') == alias.npos ? string_t(alias) + "@kl" : string_t(alias);
}

bool is_name(char_view_t text) {
    return !text.empty() && text.size() <= longest_name && std::all_of(text.begin(), text.end(), [](char c) {
        return is_ascii_alnum(c) || c == '-' || c == '.' || c == '_';
    });
}

} // namespace

const computer_t* computers_t::find(uint32_t id) const {
    const uint32_t index = id - first_id; // which is huge for an ID below the first
    return index < all_->computers.count() ? &all_->computers.at(index) : nullptr;
}

const computer_t* computers_t::find(char_view_t alias) const {
    // Case doesn't count. A computer without an alias is not found here, as the wanted text has at
    // least an '@'.
    const string_t whole = ascii_to_lower(whole_alias(alias));
    for (const computer_t& computer : all_->computers) {
        if (ascii_to_lower(computer.alias) == whole)
            return &computer;
    }
    return nullptr;
}

uint32_t computers_t::log_in(const blob_t& fingerprint, ipv4_t address) {
    const auto& known = all_->computers;
    const auto found = std::find_if(known.begin(), known.end(), [&](const computer_t& computer) {
        return computer.fingerprint == fingerprint;
    });
    // For a new certificate, found is the end, which makes this the next free ID: 100000003 after
    // two computers.
    const uint32_t id = first_id + static_cast<uint32_t>(found - known.begin());
    if (found != known.end() && found->address == address.value())
        return id;
    const result_t result = all_.change([&](table_t& table) {
        if (id == first_id + table.computers.count())
            table.computers.push({});
        computer_t& computer = table.computers.at(id - first_id);
        computer.id = id;
        computer.fingerprint = fingerprint;
        computer.address = address.value();
        return vorlix_success;
    });
    return result.is_success() ? id : 0;
}

result_t computers_t::set_alias(uint32_t id, char_view_t wanted, string_t& alias) {
    const string_t whole = whole_alias(wanted);
    // The first '@' divides, so a second one falls into the right half and is refused there, as in
    // "a@b@c".
    const size_t end = whole.view().find('@');
    if (!is_name(whole.view().substr(0, end)) || !is_name(whole.view().substr(end + 1)))
        return vorlix_invalid_alias;
    if (const computer_t* const owner = find(whole); owner && owner->id != id)
        return vorlix_conflict;
    alias = whole;
    return change(id, [&](computer_t& computer) { computer.alias = whole; });
}

result_t computers_t::choose_alias(uint32_t id, char_view_t wanted, char_view_t name_space, string_t& alias) {
    alias = find(id)->alias;
    if (!alias.is_empty())
        return vorlix_success;
    result_t result = vorlix_conflict;
    // Only a taken name leads to another turn. An invalid one or a failed write ends the loop with
    // its own result.
    for (uint32_t number = 1; result == vorlix_conflict; ++number) {
        const string_t ending = number == 1 ? string_t() : string_format("-%u", number);
        // The name is cut, not the number: "-12" leaves room for 22 characters of it, 25 together.
        const char_view_t name = wanted.substr(0, longest_name - ending.length());
        result = set_alias(id, string_t(name) + ending + "@" + name_space, alias);
    }
    return result;
}

} // namespace relay_server
