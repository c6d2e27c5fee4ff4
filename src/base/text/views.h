#pragma once

#include <string_view>

namespace base {

// Borrowed characters: they must outlive the view. Positions and lengths may be anything in the functions
// below, which cut at the ends where the standard's own members would raise or run over.
using char_view_t = std::string_view;
using wide_view_t = std::wstring_view;

template <class C>
constexpr std::basic_string_view<C> view_from(std::basic_string_view<C> view, size_t n) {
    return n < view.size() ? view.substr(n) : std::basic_string_view<C>();
}

template <class C>
constexpr std::basic_string_view<C> view_without_last(std::basic_string_view<C> view, size_t n) {
    return n < view.size() ? view.substr(0, view.size() - n) : std::basic_string_view<C>();
}

template <class C>
constexpr std::basic_string_view<C> view_substr(std::basic_string_view<C> view, size_t start, size_t count) {
    return view_from(view, start).substr(0, count);
}

// Without the white space at both ends (the C locale's blanks, tabs and line breaks).
constexpr char_view_t view_trim(char_view_t view, char_view_t unwanted = " \t\n\v\f\r") {
    const size_t first = view.find_first_not_of(unwanted);
    return first == view.npos ? char_view_t()
                              : view.substr(first, view.find_last_not_of(unwanted) - first + 1);
}

} // namespace base
