/*
 * Lists a session request's fields in the order they travel.
 */
#include "ipc/records.h"

namespace ipc {

void session_request_t::fields(record_io_t& io) {
    io.own_form(address).string(name).blob(picture).u32(channel_mask).boolean(is_relay_only).blob(token);
}

} // namespace ipc
