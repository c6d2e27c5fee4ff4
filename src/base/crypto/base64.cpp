#include "base/crypto/base64.h"

#include <openssl/evp.h>

#include <string>

#include "base/crypto/openssl.h"

namespace base {

string_t base64_encode(std::span<const uint8_t> bytes) {
    std::string text((bytes.size() + 2) / 3 * 4, '\0'); // OpenSSL writes a NUL behind it, too
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), bytes.data(), openssl_int(bytes.size()));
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

} // namespace base
