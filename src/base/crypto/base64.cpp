#include "base/crypto/base64.h"

#include <openssl/evp.h>

#include <algorithm>
#include <string>

#include "base/crypto/openssl.h"

namespace base {

string_t base64_encode(std::span<const uint8_t> bytes, bool with_lines) {
    constexpr size_t line_size = 48; // bytes that make a line of 64 characters
    std::string text;
    text.reserve((bytes.size() / line_size + 1) * 65);
    while (!bytes.empty()) {
        const auto line = bytes.first(std::min(bytes.size(), line_size));
        unsigned char characters[65];
        text.append(reinterpret_cast<const char*>(characters),
                    EVP_EncodeBlock(characters, line.data(), static_cast<int>(line.size())));
        if (with_lines)
            text += '\n';
        bytes = bytes.subspan(line.size());
    }
    return text;
}

blob_t base64_decode(char_view_t text) {
    text = view_trim(text);
    const size_t data_size = text.find_last_not_of('=') + 1;
    const size_t padding = text.size() - data_size;
    if (text.empty() || text.size() % 4 != 0 || padding > 2 || text.find('=') < data_size)
        return {};

    blob_t bytes = blob_alloc(static_cast<uint32_t>(text.size() / 4 * 3));
    const int count = EVP_DecodeBlock(bytes.writable(), bytes_of(text).data(), openssl_int(text.size()));
    if (count != static_cast<int>(bytes.size()))
        return {};
    bytes.truncate(static_cast<uint32_t>(count - padding));
    return bytes;
}

string_t string_to_base64(const string_t& text, code_unit_kind_t kind, bool with_lines) {
    const blob_t units = blob_from_string(text, kind);
    const uint32_t terminator = kind == code_unit_kind_t::unit_wide ? sizeof(wchar_t) : 1;
    return base64_encode(units.slice(0, units.size() - terminator), with_lines);
}

string_t string_from_base64(char_view_t text, code_unit_kind_t kind) {
    return string_from_blob(base64_decode(text), kind);
}

} // namespace base
