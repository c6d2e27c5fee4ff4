#pragma once

#include <cstdint>
#include <span>

#include "base/containers/hash_table.h"
#include "base/containers/string_lists.h"

namespace base {

// The head of an HTTP/1.x answer: what a client behind a proxy needs to know.

struct http_challenge_t {
    string_t scheme;                         // lower case: "basic", "digest", "ntlm"
    hash_table_t<string_t, string_t> params; // by lower-case name; quotes and backslashes are resolved
    string_array_t qop;                      // the items of the parameter "qop", lower case, in order
};

struct http_headers_t {
    hash_table_t<string_t, string_t> fields; // by lower-case name, of a repeated field the last one

    // By scheme, from all WWW-Authenticate and Proxy-Authenticate fields. Those are not among the others.
    hash_table_t<string_t, http_challenge_t> challenges;

    bool connection_close() const; // the other end hangs up after this answer
};

struct http_response_t {
    uint32_t version_major = 0;
    uint32_t version_minor = 0;
    uint32_t status = 0;
    string_t reason;
    http_headers_t headers;
};

// Reads a head, whatever follows it. A malformed one raises http_parse_exception_t. There is no limit to its
// size: whoever receives the bytes sets one.
http_response_t http_response_parse(std::span<const uint8_t> head);

} // namespace base
