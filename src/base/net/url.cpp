#include "base/net/url.h"

#include <algorithm>
#include <optional>

#include "base/errors/exception.h"
#include "base/text/format.h"
#include "base/text/parse.h"

namespace base {

namespace {

using enum url_part_t;

bool is_scheme(char_view_t text) {
    return text == "https" || text == "file" || text == "mailto";
}

bool has_slashes(char_view_t scheme) { // "https://host/path", but "mailto:user@host"
    return scheme != "mailto";
}

string_t with_slashes(url_path_t segments) {
    segments.set_separator("/");
    return segments.text();
}

// The form in which a part is kept. Raises where the text doesn't fit it.
string_t stored_form(url_part_t part, char_view_t text, const char* separator) {
    uint16_t number = 0;
    if ((part == scheme && !is_scheme(text)) || (part == port && !string_parse_uint16(text, number)))
        throw exception_t();
    if (part == query)
        return keyvalue_list_parse(text).to_query();
    return part == path ? with_slashes(url_path_t(separator, text)) : string_t(text);
}

// Takes the mark and what follows it off the text, and returns what followed; nothing without a mark.
std::optional<char_view_t> cut_tail(char_view_t& text, char mark) {
    const size_t position = text.find(mark);
    if (position == text.npos)
        return std::nullopt;
    const char_view_t tail = text.substr(position + 1);
    text = text.substr(0, position);
    return tail;
}

} // namespace

url_t::url_t(char_view_t text, bool backslash) {
    try {
        parse(text, backslash);
    } catch (const exception_t&) {
        parts_.clear();
    }
}

void url_t::parse(char_view_t text, bool backslash) {
    const auto add = [&](url_part_t part, std::optional<char_view_t> value) {
        if (value)
            add_part(part, *value, backslash);
    };

    char_view_t rest = cut_tail(text, ':').value_or("");
    add(scheme, text);
    char_view_t ends = "?#";
    if (has_slashes(text)) {
        if (rest.size() < 2 || rest.find_first_not_of("/\\") < 2)
            throw exception_t();
        rest.remove_prefix(2);
        ends = backslash ? "\\?#" : "/?#";
    }

    size_t end = std::min(rest.find_first_of(ends), rest.size());
    if (rest.substr(end).starts_with('#') && rest.substr(0, end).ends_with(':')) // a hexadecimal port
        end = std::min(rest.find_first_of(ends, end + 1), rest.size());
    char_view_t server = rest.substr(0, end);
    rest.remove_prefix(end);

    if (const auto behind_login = cut_tail(server, '@')) {
        const auto secret = cut_tail(server, ':');
        add(user, server);
        add(password, secret);
        server = *behind_login;
    }
    add(port, cut_tail(server, ':'));
    if (!server.empty())
        add(host, server);

    add(fragment, cut_tail(rest, '#'));
    add(query, cut_tail(rest, '?'));
    if (!rest.empty())
        add(path, rest);
}

void url_t::add_part(url_part_t part, char_view_t text, bool backslash) {
    if (has_part(part))
        throw duplicate_key_exception_t(string_format("%d", part));
    set_part(part, text, backslash);
}

void url_t::set_part(url_part_t part, char_view_t text, bool backslash) {
    try {
        parts_.insert_or_assign(part, stored_form(part, text, backslash ? "\\" : "/"));
    } catch (const exception_t&) {
        throw invalid_state_exception_t(string_format("Incorrect value '%S' for the key '%d'", text, part));
    }
}

void url_t::set_path(const url_path_t& segments) {
    if (has_part(path))
        throw duplicate_key_exception_t("Path");
    parts_.emplace(path, with_slashes(segments));
}

void url_t::set_query(const kv_list_t& list) {
    if (has_part(query))
        throw duplicate_key_exception_t("Query");
    parts_.emplace(query, list.to_query());
}

const string_t& url_t::get_part(url_part_t part) const {
    const auto found = parts_.find(part);
    if (found == parts_.end())
        throw key_not_found_exception_t(static_cast<int>(part));
    return found->second;
}

url_path_t url_t::get_path(char_view_t separator) const {
    url_path_t segments("/", get_part(path));
    segments.set_separator(separator);
    return segments;
}

string_t url_t::to_text(char_view_t separator) const {
    if (is_empty())
        return {};
    const auto with_mark = [this](const char* mark, url_part_t part) { // nothing for an empty part
        const string_t value = part_or_empty(part);
        return value.is_empty() ? value : mark + value;
    };

    string_t text = get_part(scheme) + ":";
    const bool with_path = has_slashes(get_part(scheme));
    if (with_path)
        text += string_t(separator) + separator;
    if (const string_t name = part_or_empty(host); !name.is_empty()) {
        if (const string_t login = part_or_empty(user); !login.is_empty())
            text += login + with_mark(":", password) + "@";
        text += name + with_mark(":", port);
    }
    if (has_part(path))
        text += get_path(separator).text();
    else if (with_path && (has_part(query) || has_part(fragment)))
        text += separator;
    return text + with_mark("?", query) + with_mark("#", fragment);
}

} // namespace base
