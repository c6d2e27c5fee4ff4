#include "services/message_records.h"

namespace ipc {

void message_request_t::fields(record_io_t& io) {
    request->body(io);
}

void message_answer_t::fields(record_io_t& io) {
    io.u32(channel).result(result).blob(picture);
    response->body(io);
}

} // namespace ipc
