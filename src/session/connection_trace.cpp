#include "session/connection_trace.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "base/bytes/blob.h"
#include "base/errors/log.h"
#include "base/errors/result.h"
#include "base/files/directories.h"
#include "base/files/file.h"
#include "base/files/owner_rights.h"
#include "base/text/display_text.h"
#include "base/threads/waitable.h"

namespace app {

namespace {

string_t kind_text(connection_trace_kind kind, bool is_incoming) {
    switch (kind) {
    case connection_trace_kind::token:
        return "Token              ";
    case connection_trace_kind::password:
        return "Passwd             ";
    case connection_trace_kind::user:
        return "User               ";
    case connection_trace_kind::user_switch:
        return "UserSwitch         ";
    case connection_trace_kind::restored:
        return "Restored           ";
    case connection_trace_kind::rejected:
        return "REJECTED           ";
    case connection_trace_kind::invitation:
        return is_incoming ? "Invitation Received" : "Invitation Sent    ";
    case connection_trace_kind::invitation_rejected:
        return "Invitation REJECTED";
    case connection_trace_kind::invitation_canceled:
        return "Invitation Canceled";
    }
    return "?";
}

// On the right of 20 characters. A peer chooses this text, so it can't begin a line of its own.
string_t peer_text(char_view_t peer) {
    constexpr size_t width = 20;
    std::string text(peer);
    for (char& c : text) {
        if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f)
            c = '?';
    }
    const auto length = static_cast<size_t>(
        std::ranges::count_if(text, [](char c) { return (static_cast<unsigned char>(c) & 0xc0) != 0x80; }));
    return std::string(width - std::min(width, length), ' ') + text;
}

} // namespace

// The system appends each write as a whole, so the file needs no lock, which any user could hold. It may be a
// link, as to a folder for logs.
void write_connection_trace(bool is_system_wide, char_view_t peer, uint32_t peer_id,
                            connection_trace_kind kind, bool is_incoming) {
    static const log_source_t log("connection trace");
    const string_t line = string_format("%s    %S    %S    %S    %i\r\n",
                                        is_incoming ? "Incoming" : "Outgoing",
                                        local_time_stamp(),
                                        kind_text(kind, is_incoming),
                                        peer_text(peer),
                                        static_cast<int32_t>(peer_id));
    constexpr char name[] = "connection_trace.txt";
    const string_t path = is_system_wide ? system_config_path("", name) : user_config_path("", name);
    if (path.is_empty())
        return;
    const owner_rights_t rights(path);
    const fd_handle_t file(open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NONBLOCK, 0644));
    if (!file.is_valid() || write_fully(file.fd(), bytes_of(line)) < line.length())
        log_write_l5(log, "%S: %S", path, errno_to_result(errno).to_string());
}

} // namespace app
