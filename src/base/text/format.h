#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <type_traits>

#include "base/text/string.h"

namespace base {

// The printf-style formatter with which every message of the system is built:
//
//   string_format("%S=%i", key, 5)
//
// "%S" and "%s" both take any text. Each argument brings its own type, so length letters ("%llu") are
// accepted and not needed. A format that doesn't fit its arguments doesn't compile.
//
// A format that is known only at run time, such as a translated text, is wrapped in runtime_format(). Where
// it doesn't fit the arguments, the conversion stands in the result as it was written.

enum class format_kind_t : uint8_t { integer, floating, text, pointer };

struct format_spec_t {
    static constexpr uint32_t max_number = 9999; // for width and precision

    bool left = false, zero = false, plus = false, blank = false, alternate = false;
    uint32_t width = 0;
    int32_t precision = -1;
    uint8_t bytes = 0; // the size that "h" and "hh" cut an integer to
    char conversion = 0;

    // Reads what stands behind a "%" and returns the end, or null for what is no conversion.
    constexpr const char* parse(const char* p);
    constexpr bool takes(format_kind_t kind) const;
};

struct format_arg_t {
    format_kind_t kind;
    uint8_t bytes = 0; // an integer's size in memory
    union {
        uint64_t integer; // sign-extended
        double floating;
        char_view_t text;
        const void* pointer;
    };

    template <class T>
    static constexpr format_kind_t kind_of();
    template <class T>
    format_arg_t(const T& value);
};

struct runtime_format_t {
    const char* text;
};
inline runtime_format_t runtime_format(const char* text) {
    return {text};
}
inline runtime_format_t runtime_format(const string_t& text) {
    return {text.c_str()};
}

void format_does_not_fit_its_arguments(); // never defined: naming it stops the compiler

template <class... Args>
struct format_text_t {
    const char* text;

    consteval format_text_t(const char* format) : text(format) {
        constexpr std::array<format_kind_t, sizeof...(Args) + 1> kinds = {format_arg_t::kind_of<Args>()...};
        size_t used = 0;
        for (const char* p = format; *p;) {
            if (*p++ != '%')
                continue;
            if (*p == '%') {
                ++p;
                continue;
            }
            format_spec_t spec;
            p = spec.parse(p);
            if (!p || used == sizeof...(Args) || !spec.takes(kinds[used++]))
                format_does_not_fit_its_arguments();
        }
        if (used != sizeof...(Args))
            format_does_not_fit_its_arguments();
    }
    format_text_t(runtime_format_t format) : text(format.text) {}
};

// Collects a result on the stack for as long as it is short.
class format_output_t {
public:
    void append(char_view_t text) {
        if (size_ + text.size() <= inline_.size() && overflow_.empty())
            size_ += text.copy(inline_.data() + size_, text.size());
        else
            append_overflow(text);
    }
    void append(size_t count, char fill);
    char_view_t view() const { return overflow_.empty() ? char_view_t(inline_.data(), size_) : overflow_; }

private:
    void append_overflow(char_view_t text);

    std::array<char, 512> inline_; // left as it is until written
    size_t size_ = 0;
    std::string overflow_; // everything, once it no longer fits
};

void format_to(format_output_t& out, const char* format, const format_arg_t* args, size_t count);

template <class... Args>
string_t string_format(format_text_t<std::type_identity_t<Args>...> format, const Args&... args) {
    const std::array<format_arg_t, sizeof...(Args)> list = {format_arg_t(args)...};
    format_output_t out;
    format_to(out, format.text, list.data(), list.size());
    return out.view();
}

constexpr const char* format_spec_t::parse(const char* p) {
    for (;; ++p) {
        if (*p == '-')
            left = true;
        else if (*p == '0')
            zero = true;
        else if (*p == '+')
            plus = true;
        else if (*p == ' ')
            blank = true;
        else if (*p == '#')
            alternate = true;
        else
            break;
    }
    const auto number = [&p] {
        uint32_t n = 0;
        for (; *p >= '0' && *p <= '9'; ++p)
            n = n <= max_number ? n * 10 + (*p - '0') : n;
        return n;
    };
    width = number();
    if (*p == '.') {
        ++p;
        precision = static_cast<int32_t>(number());
    }
    if (*p == 'h')
        bytes = p[1] == 'h' ? 1 : 2;
    while (*p == 'h' || *p == 'l' || *p == 'z' || *p == 'j' || *p == 't')
        ++p;
    if (width > max_number || precision > static_cast<int32_t>(max_number))
        return nullptr;
    conversion = *p;
    return *p && char_view_t("diouxXcsSpfFeEgG").find(*p) != char_view_t::npos ? p + 1 : nullptr;
}

constexpr bool format_spec_t::takes(format_kind_t kind) const {
    switch (conversion) {
    case 's':
    case 'S':
        return kind == format_kind_t::text;
    case 'p':
        return kind == format_kind_t::pointer;
    case 'f':
    case 'F':
    case 'e':
    case 'E':
    case 'g':
    case 'G':
        return kind == format_kind_t::floating;
    default:
        return kind == format_kind_t::integer;
    }
}

template <class T>
constexpr format_kind_t format_arg_t::kind_of() {
    using value_t = std::decay_t<T>;
    if constexpr (std::is_integral_v<value_t> || std::is_enum_v<value_t>)
        return format_kind_t::integer;
    else if constexpr (std::is_floating_point_v<value_t>)
        return format_kind_t::floating;
    else if constexpr (std::is_convertible_v<value_t, char_view_t>)
        return format_kind_t::text;
    else {
        static_assert(std::is_pointer_v<value_t>, "this type has no text form");
        return format_kind_t::pointer;
    }
}

template <class T>
format_arg_t::format_arg_t(const T& value) : kind(kind_of<T>()) {
    if constexpr (kind_of<T>() == format_kind_t::integer) {
        integer = static_cast<uint64_t>(value);
        bytes = sizeof(T);
    } else if constexpr (kind_of<T>() == format_kind_t::floating) {
        floating = value;
    } else if constexpr (kind_of<T>() == format_kind_t::pointer) {
        pointer = value;
    } else if constexpr (std::is_pointer_v<T>) {
        text = value ? char_view_t(value) : char_view_t();
    } else {
        text = value;
    }
}

} // namespace base
