#pragma once

#include <sys/socket.h>
#include <unistd.h>

#include <optional>

#include "base/bytes/blob.h"
#include "base/names.h"

// For tests only.
namespace app {

// What a test and its clipboard_helper say to each other.
struct test_frame_t {
    enum kind_t : uint8_t {
        record, // from or for the other end of the session
        right,  // to use the clipboard: 1 or 0
        copy,   // this text, in a window of its own
        take,   // the files that are offered
        end,    // of the session
    };
    uint8_t session;
    kind_t kind;
    blob_t bytes;
};

inline void write_frame(int descriptor, uint8_t session, test_frame_t::kind_t kind,
                        std::span<const uint8_t> bytes) {
    const auto write_all = [&](const void* data, size_t size) {
        for (const char* next = static_cast<const char*>(data); size > 0;) {
            const ssize_t written = send(descriptor, next, size, MSG_NOSIGNAL);
            if (written <= 0)
                return;
            next += written;
            size -= static_cast<size_t>(written);
        }
    };
    const uint32_t head[] = {session, kind, static_cast<uint32_t>(bytes.size())};
    write_all(head, sizeof(head));
    write_all(bytes.data(), bytes.size());
}

inline std::optional<test_frame_t> read_frame(int descriptor) { // none at the end
    const auto read_all = [&](void* data, size_t size) {
        for (char* next = static_cast<char*>(data); size > 0;) {
            const ssize_t count = read(descriptor, next, size);
            if (count <= 0)
                return false;
            next += count;
            size -= static_cast<size_t>(count);
        }
        return true;
    };
    uint32_t head[3];
    if (!read_all(head, sizeof(head)))
        return {};
    test_frame_t frame{static_cast<uint8_t>(head[0]), test_frame_t::kind_t(head[1]), blob_alloc(head[2])};
    if (!read_all(frame.bytes.writable(), head[2]))
        return {};
    return frame;
}

} // namespace app
