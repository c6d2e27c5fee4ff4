#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/text/views.h"

namespace base {

// The one text type of the system: a value holding UTF-8 bytes. It may hold NUL bytes; c_str() is never
// null, and a null pointer given for a text is the empty text. Anything that only reads a text takes a
// char_view_t, to which a string_t converts by itself.
class string_t {
public:
    static constexpr uint32_t not_found = UINT32_MAX;

    string_t() = default;
    string_t(const char* text) : text_(or_empty(text)) {}
    string_t(char_view_t text) : text_(text) {}
    string_t(std::string text) : text_(std::move(text)) {}
    explicit string_t(wide_view_t text); // what is no character becomes U+FFFD
    string_t(uint32_t count, char fill) : text_(count, fill) {}

    uint32_t length() const { return static_cast<uint32_t>(text_.size()); }
    bool is_empty() const { return text_.empty(); }
    const char* c_str() const { return text_.c_str(); }
    operator char_view_t() const { return text_; }
    char_view_t view() const { return text_; }
    std::wstring wide() const; // malformed UTF-8 becomes U+FFFD
    const char* begin() const { return text_.data(); }
    const char* end() const { return text_.data() + text_.size(); }

    string_t& operator+=(char_view_t other) {
        text_ += other;
        return *this;
    }
    string_t& operator+=(const char* other) { return *this += or_empty(other); }
    void append(char_view_t other) { text_ += other; }
    void append(char c) { text_ += c; }
    // The separator goes between: it is left out while this text is empty, but not for an empty piece.
    void append_separated(char_view_t piece, char_view_t separator);
    void reserve(uint32_t length) { text_.reserve(length); }
    void clear() { text_.clear(); }
    void wipe(); // clears a secret: its bytes are overwritten first
    void swap(string_t& other) noexcept { text_.swap(other.text_); }

    uint32_t find(char_view_t pattern, uint32_t start = 0) const;
    // The last occurrence that begins at or after start.
    uint32_t rfind(char_view_t pattern, uint32_t start = 0) const;
    // Both are clamped to the text; a negative count means "to the end".
    string_t substr(uint32_t start, int32_t count = -1) const;
    bool starts_with(char_view_t prefix) const { return text_.starts_with(prefix); }
    bool ends_with(char_view_t suffix) const { return text_.ends_with(suffix); }

    void replace_char(char from, char to);
    void replace_char_with_text(char from, char_view_t text);
    void to_upper(); // character by character under the process locale
    void to_lower();

    // "*" stands for any run of bytes, "?" for exactly one; the whole text must match.
    bool wildcard_match(char_view_t pattern) const;

    friend bool operator==(const string_t& a, const string_t& b) { return a.text_ == b.text_; }
    friend bool operator==(const string_t& a, char_view_t b) { return a.text_ == b; }
    friend bool operator==(const string_t& a, const char* b) { return a.text_ == or_empty(b); }
    friend std::strong_ordering operator<=>(const string_t& a, const string_t& b) {
        return a.text_ <=> b.text_;
    }
    friend std::strong_ordering operator<=>(const string_t& a, char_view_t b) { return a.view() <=> b; }
    friend std::strong_ordering operator<=>(const string_t& a, const char* b) { return a <=> or_empty(b); }

    friend string_t operator+(string_t a, const string_t& b) { return std::move(a += b); }
    friend string_t operator+(string_t a, char_view_t b) { return std::move(a += b); }
    friend string_t operator+(string_t a, const char* b) { return std::move(a += b); }
    friend string_t operator+(const char* a, const string_t& b) { return string_t(a) += b; }
    friend string_t operator+(char_view_t a, const string_t& b) { return string_t(a) += b; }

private:
    static char_view_t or_empty(const char* text) { return text ? text : ""; }

    std::string text_;
};

inline const string_t empty_string;

string_t string_strip_enclosing(char_view_t text, char mark); // only where both ends carry the mark

} // namespace base
