#include "base/net/kv_list.h"

#include <algorithm>
#include <cctype>

#include "base/errors/exception.h"
#include "base/net/url_path.h"
#include "base/text/format.h"
#include "base/text/percent.h"
#include "base/text/tokenizer.h"

namespace base {

namespace {

// Leaves what a query has encoded already: "%" with two digits, and "+" for a blank.
string_t encode_rest(char_view_t value) {
    const auto is_digit = [&](size_t i) {
        return i < value.size() && std::isxdigit(static_cast<unsigned char>(value[i]));
    };
    string_t encoded;
    for (size_t i = 0; i < value.size(); ++i) {
        const bool is_escape = value[i] == '+' || (value[i] == '%' && is_digit(i + 1) && is_digit(i + 2));
        encoded += is_escape ? string_t(1, value[i]) : percent_encode(value.substr(i, 1));
    }
    return encoded;
}

string_t encode_valid(char_view_t key, char_view_t value) {
    string_t encoded = percent_encode(value);
    if (!kv_pair_is_valid(key, encoded))
        throw invalid_state_exception_t(string_format("Invalid key '%S' or value '%S'", key, encoded));
    return encoded;
}

} // namespace

bool kv_pair_is_valid(char_view_t key, char_view_t value) {
    return !key.empty() && url_path_segment_is_valid(key) && url_path_segment_is_valid(value);
}

const kv_list_t::pair_t* kv_list_t::find(char_view_t key) const {
    const auto found =
        std::find_if(pairs_.begin(), pairs_.end(), [key](const pair_t& pair) { return pair.key == key; });
    return found == pairs_.end() ? nullptr : &*found;
}

kv_list_t& kv_list_t::add(char_view_t key, char_view_t value) {
    string_t encoded = encode_valid(key, value);
    if (find(key))
        throw duplicate_key_exception_t(key);
    pairs_.push({key, std::move(encoded)});
    return *this;
}

void kv_list_t::set(char_view_t key, char_view_t value) {
    string_t encoded = encode_valid(key, value);
    for (pair_t& pair : pairs_) {
        if (pair.key == key) {
            pair.value = std::move(encoded);
            return;
        }
    }
    pairs_.push({key, std::move(encoded)});
}

void kv_list_t::add_all(const kv_list_t& other) {
    for (const pair_t& pair : other.pairs_) {
        if (find(pair.key))
            throw duplicate_key_exception_t(pair.key);
    }
    pairs_.append_all(other.pairs_);
}

const string_t& kv_list_t::get(char_view_t key) const {
    const pair_t* pair = find(key);
    if (!pair)
        throw exception_t(string_format("Key '%S' is not found", key));
    return pair->value;
}

string_t kv_list_t::to_query() const {
    string_t query;
    for (const pair_t& pair : pairs_)
        query.append_separated(pair.key + "=" + pair.value, "&");
    return query;
}

kv_list_t keyvalue_list_parse(char_view_t query) {
    kv_list_t list;
    for (tokenizer_t pieces(query, "&", true); pieces.has_token(); pieces.next()) {
        const string_t piece = pieces.token();
        const size_t equals = std::min(piece.view().find('='), piece.view().size());
        const char_view_t key = piece.view().substr(0, equals);
        const string_t value = encode_rest(view_from(piece.view(), equals + 1));
        if (!kv_pair_is_valid(key, value))
            throw invalid_state_exception_t(
                string_format("Incorrect query for parsing. Key '%S' or value '%S' is invalid", key, value));
        if (!list.find(key))
            list.pairs_.push({key, value});
    }
    return list;
}

} // namespace base
