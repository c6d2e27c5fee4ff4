#include "base/text/string.h"

#include <algorithm>
#include <cstring>
#include <cwctype>
#include <stdexcept>

#include "base/text/ascii.h"
#include "base/text/tokenizer.h"
#include "base/text/utf8.h"

namespace base {

namespace {

uint32_t as_position(size_t found) {
    return found == std::string::npos ? string_t::not_found : static_cast<uint32_t>(found);
}

string_t mapped(const string_t& text, wint_t (*map)(wint_t)) {
    std::wstring wide = text.wide();
    for (wchar_t& c : wide)
        c = static_cast<wchar_t>(map(static_cast<wint_t>(c)));
    return string_t(wide_view_t(wide));
}

} // namespace

string_t::string_t(wide_view_t text) {
    text_.reserve(text.size());
    for (const wchar_t c : text)
        utf8_append(text_, static_cast<char32_t>(c));
}

string_t string_t::from_units(code_unit_kind_t kind, const void* source, int32_t size) {
    if (!source || size == 0)
        return {};

    if (kind == code_unit_kind_t::unit_wide) {
        const auto* wide = static_cast<const wchar_t*>(source);
        wide_view_t text = size < 0 ? wide_view_t(wide) : wide_view_t(wide, size / sizeof(wchar_t));
        return string_t(text.substr(0, text.find(L'\0')));
    }

    const auto* bytes = static_cast<const char*>(source);
    if (size < 0)
        return string_t(bytes);
    char_view_t text(bytes, size);
    if (kind == code_unit_kind_t::unit_narrow_bom && text.starts_with("\xEF\xBB\xBF"))
        text.remove_prefix(3);
    if (text.ends_with('\0'))
        text.remove_suffix(1);
    return string_t(text);
}

std::wstring string_t::wide() const {
    std::wstring wide;
    wide.reserve(text_.size());
    for (size_t position = 0; position < text_.size();)
        wide += static_cast<wchar_t>(utf8_decode(text_, position));
    return wide;
}

char string_t::char_at(uint32_t index) const {
    if (index > length())
        throw std::out_of_range("An index past the end of a text");
    return text_.c_str()[index];
}

uint32_t string_t::to_units(code_unit_kind_t kind, void* destination, uint32_t size) const {
    const bool is_wide = kind == code_unit_kind_t::unit_wide;
    const std::wstring wide_text = is_wide ? wide() : std::wstring();
    const uint32_t unit = is_wide ? sizeof(wchar_t) : 1;
    const auto units = static_cast<uint32_t>(is_wide ? wide_text.size() : text_.size());
    if (!destination || size < unit)
        return (units + 1) * unit;

    const uint32_t written = std::min(units, size / unit - 1) * unit;
    std::memcpy(destination, is_wide ? static_cast<const void*>(wide_text.data()) : text_.data(), written);
    std::memset(static_cast<char*>(destination) + written, 0, unit);
    return 0;
}

void string_t::append_separated(char_view_t piece, char_view_t separator) {
    if (!is_empty())
        text_ += separator;
    text_ += piece;
}

void string_t::wipe() {
    text_.resize(text_.capacity()); // what an earlier, longer text left behind goes too
    explicit_bzero(text_.data(), text_.size());
    text_.clear();
}

uint32_t string_t::find(char_view_t pattern, uint32_t start) const {
    return start < length() ? as_position(text_.find(pattern, start)) : not_found;
}

uint32_t string_t::rfind(char_view_t pattern, uint32_t start) const {
    const uint32_t found = as_position(text_.rfind(pattern));
    return start < length() && found != not_found && found >= start ? found : not_found;
}

string_t string_t::substr(uint32_t start, int32_t count) const {
    return view_substr(view(), start, count < 0 ? std::string::npos : static_cast<size_t>(count));
}

void string_t::replace_char(char from, char to) {
    std::replace(text_.begin(), text_.end(), from, to);
}

void string_t::replace_char_with_text(char from, char_view_t text) {
    std::string replaced;
    for (const char c : text_) {
        if (c == from)
            replaced += text;
        else
            replaced += c;
    }
    text_ = std::move(replaced);
}

void string_t::to_upper() {
    *this = mapped(*this, std::towupper);
}

void string_t::to_lower() {
    *this = mapped(*this, std::towlower);
}

bool string_t::wildcard_match(char_view_t pattern) const {
    // On a mismatch the last star takes one byte more; earlier stars never need to be looked at again.
    size_t s = 0, p = 0, star = char_view_t::npos, star_end = 0;
    while (s < text_.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            star_end = s;
        } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == text_[s])) {
            ++p;
            ++s;
        } else if (star != char_view_t::npos) {
            p = star + 1;
            s = ++star_end;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', p) == char_view_t::npos;
}

int string_t::compare_mode(const string_t& other, uint32_t mode) const {
    switch (mode & 0xFF) {
    case 1:
    case 3:
        return std::strcoll(c_str(), other.c_str());
    case 2:
        return std::strcmp(ascii_to_lower(text_).c_str(), ascii_to_lower(other.text_).c_str());
    default:
        return text_.compare(other.text_);
    }
}

string_t string_quote(char_view_t text, char quote) {
    string_t quoted(1, quote);
    quoted += text;
    quoted.append(quote);
    return quoted;
}

string_t string_strip_enclosing(char_view_t text, char mark) {
    const bool is_enclosed = text.size() >= 2 && text.front() == mark && text.back() == mark;
    return is_enclosed ? text.substr(1, text.size() - 2) : text;
}

string_t string_snake_to_camel(char_view_t text) {
    string_t camel;
    for (tokenizer_t parts(text, "_", true); parts.has_token(); parts.next()) {
        const string_t part = parts.token();
        camel.append(ascii_to_upper(part.char_at(0)));
        camel += part.substr(1);
    }
    return camel;
}

} // namespace base
