#include "net/http_io.h"

#include <charconv>
#include <string>
#include <system_error>

#include "base/errors/exception.h"
#include "base/errors/log.h"
#include "base/text/ascii.h"
#include "base/text/parse.h"

namespace vorlix {

namespace {

constexpr uint32_t max_trailer = 8192;
constexpr uint32_t max_size_line = 255;

const log_source_t log{"http"};

result_t read_byte(stream_t& stream, std::string& text, deadline_t deadline) {
    uint8_t byte = 0;
    const result_t result = stream_read_exact(stream, {&byte, 1}, deadline);
    if (result.is_success())
        text += static_cast<char>(byte);
    return result;
}

// Up to an empty line behind a line feed.
result_t http_read_head(stream_t& stream, std::string& head, uint32_t limit, deadline_t deadline) {
    while (!head.ends_with("\n\n") && !head.ends_with("\n\r\n")) {
        if (head.size() > limit)
            return result_limit_exceeded;
        if (const result_t result = read_byte(stream, head, deadline); !result.is_success())
            return result;
    }
    return result_success;
}

// "1a2b;name=value", with blanks around the number.
result_t read_chunk_size(stream_t& stream, uint32_t& size, deadline_t deadline) {
    std::string line;
    while (!line.ends_with('\n')) {
        if (line.size() == max_size_line)
            return result_limit_exceeded;
        if (const result_t result = read_byte(stream, line, deadline); !result.is_success())
            return result;
    }
    const char_view_t digits = view_trim(char_view_t(line).substr(0, line.find(';')));
    const char* const end = digits.data() + digits.size();
    const auto [stop, error] = std::from_chars(digits.data(), end, size, 16);
    if (error == std::errc::result_out_of_range)
        return result_limit_exceeded;
    return error == std::errc() && stop == end ? result_success : result_protocol_error;
}

result_t read_block(stream_t& stream, uint32_t size, byte_fifo_t& body, deadline_t deadline) {
    const result_t result = stream_read_exact(stream, {body.reserve(size), size}, deadline);
    if (result.is_success())
        body.commit(size);
    return result;
}

result_t http_read_chunked(stream_t& stream, byte_fifo_t& body, uint32_t limit, deadline_t deadline) {
    for (uint32_t left = limit;;) {
        uint32_t size = 0;
        result_t result = read_chunk_size(stream, size, deadline);
        if (!result.is_success())
            return result;
        if (size == 0)
            break;
        if (size > left)
            return result_limit_exceeded;
        left -= size;

        std::string line_end;
        result = read_block(stream, size, body, deadline);
        if (result.is_success())
            result = read_byte(stream, line_end, deadline);
        if (result.is_success() && line_end == "\r")
            result = read_byte(stream, line_end, deadline);
        if (!result.is_success())
            return result;
        if (line_end != "\r\n" && line_end != "\n")
            return result_protocol_error;
    }
    std::string trailer = "\n"; // the end of the line with the size: mostly an empty one follows at once
    return http_read_head(stream, trailer, max_trailer, deadline);
}

} // namespace

result_t http_read_response(stream_t& stream, http_response_t& response, uint32_t limit,
                            deadline_t deadline) {
    std::string head;
    const result_t result = http_read_head(stream, head, limit, deadline);
    if (!result.is_success())
        return result;
    try {
        response = http_response_parse(bytes_of(head));
    } catch (const http_parse_exception_t& error) {
        log_write_l4(log, "This is no HTTP answer: %S", error.message());
        return result_protocol_error;
    }
    return result_success;
}

result_t http_read_body(stream_t& stream, const http_response_t& response, byte_fifo_t& body, uint32_t limit,
                        deadline_t deadline) {
    const auto& fields = response.headers.fields;
    const auto encoding = fields.find("transfer-encoding");
    if (encoding != fields.end() && ascii_to_lower(encoding->second).find("chunked") != string_t::not_found)
        return http_read_chunked(stream, body, limit, deadline);

    const auto length = fields.find("content-length");
    if (length == fields.end())
        return result_not_supported;
    uint64_t size = 0;
    if (!string_parse_uint64(view_trim(length->second), size))
        return encoding == fields.end() ? result_success : result_not_supported;
    return size > limit ? result_limit_exceeded
                        : read_block(stream, static_cast<uint32_t>(size), body, deadline);
}

} // namespace vorlix
