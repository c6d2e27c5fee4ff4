/*
 * Implements string_t on top of a std::string of UTF-8 bytes: conversion from and to wide text,
 * searching, replacing, changing case, matching wildcards and wiping. Positions and lengths are
 * bytes, not letters. Only the change of case goes through wide characters, so that letters beyond
 * ASCII are mapped too.
 */
#include "base/text/string.h"

#include <algorithm>
#include <cstring>
#include <cwctype>

#include "base/text/utf8.h"

namespace base {

namespace {

uint32_t as_position(size_t found) {
    return found == std::string::npos ? string_t::not_found : static_cast<uint32_t>(found);
}

// Maps one character to one character, so a letter whose other case takes several can't grow. The
// result depends on the C locale, as towupper and towlower do.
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

std::wstring string_t::wide() const {
    std::wstring wide;
    wide.reserve(text_.size());
    // utf8_decode moves the position on, so the loop has no step of its own.
    for (size_t position = 0; position < text_.size();)
        wide += static_cast<wchar_t>(utf8_decode(text_, position));
    return wide;
}

void string_t::append_separated(char_view_t piece, char_view_t separator) {
    // Looks at the text so far, not at the piece: an empty piece behind "a" still adds a
    // separator.
    if (!is_empty())
        text_ += separator;
    text_ += piece;
}

void string_t::wipe() {
    text_.resize(text_.capacity()); // what an earlier, longer text left behind goes too
    // Unlike memset, this isn't optimised away, though nothing reads the bytes afterwards.
    explicit_bzero(text_.data(), text_.size());
    text_.clear();
}

uint32_t string_t::find(char_view_t pattern, uint32_t start) const {
    // A start at or behind the end finds nothing, not even an empty pattern.
    return start < length() ? as_position(text_.find(pattern, start)) : not_found;
}

uint32_t string_t::rfind(char_view_t pattern, uint32_t start) const {
    // Here `start` is the lowest position allowed, whereas std::string takes the highest. The last
    // match decides: if it lies before `start`, so do all others.
    const uint32_t found = as_position(text_.rfind(pattern));
    return start < length() && found != not_found && found >= start ? found : not_found;
}

string_t string_t::substr(uint32_t start, int32_t count) const {
    // A negative count means up to the end.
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
    // Swapped in only when complete, so `text` may even be a view of this string while the loop
    // reads it.
    text_ = std::move(replaced);
}

void string_t::to_upper() {
    *this = mapped(*this, std::towupper);
}

void string_t::to_lower() {
    *this = mapped(*this, std::towlower);
}

// Matches the whole text, with "*" for any number of bytes and "?" for exactly one, so "é" takes
// two of them.
bool string_t::wildcard_match(char_view_t pattern) const {
    // On a mismatch the last star takes one byte more; earlier stars never need to be looked at again.
    size_t s = 0, p = 0, star = char_view_t::npos, star_end = 0;
    while (s < text_.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            // The star takes nothing at first, and where it stands is kept for a later retry.
            star = p++;
            star_end = s;
        } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == text_[s])) {
            ++p;
            ++s;
        } else if (star != char_view_t::npos) {
            // "a*bc" on "abbc": the "c" fails at the second "b", the star takes the first "b", and
            // "bc" then fits.
            p = star + 1;
            s = ++star_end;
        } else {
            return false;
        }
    }
    // The text is used up, so what is left of the pattern may only be stars.
    return pattern.find_first_not_of('*', p) == char_view_t::npos;
}

string_t string_strip_enclosing(char_view_t text, char mark) {
    // At least two characters, or a single mark would count as both opening and closing.
    const bool is_enclosed = text.size() >= 2 && text.front() == mark && text.back() == mark;
    return is_enclosed ? text.substr(1, text.size() - 2) : text;
}

} // namespace base
