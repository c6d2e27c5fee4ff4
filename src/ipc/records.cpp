#include "ipc/records.h"

namespace ipc {

void session_request_t::fields(record_io_t& io) {
    if (io.writer())
        address.write(*io.writer());
    else
        address.read(*io.reader());
    io.string(name).blob(picture).u32(channel_mask).boolean(is_relay_only).blob(token);
}

} // namespace ipc
