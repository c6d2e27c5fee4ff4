/*
 * Walks through a format, copies the literal text and writes one argument for each conversion that
 * fits. format_to lets the spec parse itself and checks it against the kind of the next argument;
 * the append functions then lay out sign, zeros, digits and padding. Integers and pointers are
 * written here, while floating-point numbers go to the C library. The output starts in a fixed
 * buffer and moves to a string when that is full.
 */
#include "base/text/format.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

namespace base {

namespace {

// The width counts bytes, not letters: "é" in "%5s" gets three blanks, not four.
void append_padded(format_output_t& out, const format_spec_t& spec, char_view_t text) {
    const size_t padding = spec.width > text.size() ? spec.width - text.size() : 0;
    if (!spec.left)
        out.append(padding, ' ');
    out.append(text);
    if (spec.left)
        out.append(padding, ' ');
}

void append_integer(format_output_t& out, const format_spec_t& spec, uint64_t value, uint8_t bytes) {
    if (spec.conversion == 'c') {
        const char c = static_cast<char>(value);
        return append_padded(out, spec, {&c, 1});
    }

    if (spec.bytes && spec.bytes < bytes)
        bytes = spec.bytes;
    // Shifting up and down again drops the bits above the argument's size and, for signed
    // conversions, repeats the sign bit: one byte 9C becomes -100 for "%i" and 156 for "%u".
    const int unused_bits = 64 - 8 * bytes;
    const bool is_signed = spec.conversion == 'd' || spec.conversion == 'i';
    value <<= unused_bits;
    value =
        is_signed ? static_cast<uint64_t>(static_cast<int64_t>(value) >> unused_bits) : value >> unused_bits;
    const bool is_negative = is_signed && static_cast<int64_t>(value) < 0;
    // Negated as unsigned, since the lowest 64-bit number has no positive counterpart in int64_t.
    if (is_negative)
        value = 0 - value;

    const bool is_hex = spec.conversion == 'x' || spec.conversion == 'X';
    const int base = is_hex ? 16 : spec.conversion == 'o' ? 8 : 10;
    std::array<char, 24> digits;
    char* end = std::to_chars(digits.data(), digits.data() + digits.size(), value, base).ptr;
    // As in C, a zero with precision 0 has no digits at all.
    if (value == 0 && spec.precision == 0)
        end = digits.data();
    if (spec.conversion == 'X')
        std::transform(digits.data(), end, digits.data(), [](char digit) {
            return digit >= 'a' ? static_cast<char>(digit - ('a' - 'A')) : digit;
        });
    const char_view_t number(digits.data(), end - digits.data());

    char_view_t prefix;
    if (is_signed)
        prefix = is_negative ? "-" : spec.plus ? "+" : spec.blank ? " " : "";
    else if (spec.alternate && is_hex && value)
        prefix = spec.conversion == 'x' ? "0x" : "0X";

    // Without a precision it is -1, and the signed comparison then gives no zeros.
    size_t zeros = spec.precision > static_cast<int32_t>(number.size()) ? spec.precision - number.size() : 0;
    // Octal gets its "0" only where no zero leads already. The empty number from above also gets
    // one, so "%#.0o" of 0 is "0".
    if (spec.alternate && spec.conversion == 'o' && zeros == 0 && !number.starts_with('0'))
        prefix = "0";
    size_t padding = prefix.size() + zeros + number.size();
    padding = spec.width > padding ? spec.width - padding : 0;
    // The blanks become zeros behind the sign: -42 in "%05i" has a padding of 2 and gives "-0042".
    // "-" or a precision turns this off, as in C.
    if (spec.zero && !spec.left && spec.precision < 0)
        std::swap(zeros, padding);
    if (!spec.left)
        out.append(padding, ' ');
    out.append(prefix);
    out.append(zeros, '0');
    out.append(number);
    if (spec.left)
        out.append(padding, ' ');
}

void append_floating(format_output_t& out, char_view_t written, double value) {
    std::string format = "%";
    for (const char c : written) {
        // The value is passed as a double, so length letters, which belong to other types, must
        // not reach snprintf.
        if (char_view_t("hlzjt").find(c) == char_view_t::npos)
            format += c;
    }
    // The first call only measures. The second is told one byte more, for the zero that ends the
    // string anyway.
    std::string text(std::snprintf(nullptr, 0, format.c_str(), value), '\0');
    std::snprintf(text.data(), text.size() + 1, format.c_str(), value);
    out.append(text);
}

} // namespace

void format_output_t::append(size_t count, char fill) {
    for (; count; --count)
        append(char_view_t(&fill, 1));
}

void format_output_t::append_overflow(char_view_t text) {
    // The first overflow takes over what the buffer holds. From then on the string isn't empty, so
    // append() sends even short pieces here and the order is kept.
    if (overflow_.empty())
        overflow_.assign(inline_.data(), size_);
    overflow_ += text;
}

void format_to(format_output_t& out, const char* format, const format_arg_t* args, size_t count) {
    const format_arg_t* const args_end = args + count;
    while (true) {
        const char* literal = format;
        while (*format && *format != '%')
            ++format;
        out.append({literal, static_cast<size_t>(format - literal)});
        if (!*format)
            return;

        const char* written = ++format;
        if (*format == '%') {
            out.append("%");
            ++format;
            continue;
        }
        format_spec_t spec;
        const char* end = spec.parse(format);
        // Only the "%" is written, and `format` still stands right behind it, so the rest follows
        // as literal text. The argument isn't used up and waits for the next conversion.
        if (!end || args == args_end || !spec.takes(args->kind)) {
            out.append("%");
            continue;
        }
        format = end;
        const format_arg_t& arg = *args++;
        switch (arg.kind) {
        case format_kind_t::text:
            // A missing precision, -1, becomes the greatest size_t, so the whole text is taken.
            append_padded(out, spec, arg.text.substr(0, static_cast<size_t>(spec.precision)));
            break;
        case format_kind_t::integer:
            append_integer(out, spec, arg.integer, arg.bytes);
            break;
        case format_kind_t::floating:
            append_floating(out, {written, static_cast<size_t>(end - written)}, arg.floating);
            break;
        case format_kind_t::pointer:
            // Only the width is kept of what was written. Null comes out as a bare "0", as the
            // prefix is left out for zero.
            append_integer(out,
                           {.alternate = true, .width = spec.width, .conversion = 'x'},
                           reinterpret_cast<uintptr_t>(arg.pointer),
                           sizeof(void*));
            break;
        }
    }
}

} // namespace base
