#pragma once

#include <cstdint>

#include "base/bytes/fifo.h"
#include "base/net/http_response.h"
#include "net/stream.h"

namespace vorlix {

// These read an HTTP/1.1 answer on the stream's fiber, and not a byte more. What
// goes beyond the limit gives result_limit_exceeded, and what is no HTTP gives result_protocol_error.

result_t http_read_response(stream_t& stream, http_response_t& response, uint32_t limit,
                            deadline_t deadline = {}); // only the head

// Appends the body, sent in chunks or with its length. Where neither is told, result_not_supported.
result_t http_read_body(stream_t& stream, const http_response_t& response, byte_fifo_t& body, uint32_t limit,
                        deadline_t deadline = {});

} // namespace vorlix
