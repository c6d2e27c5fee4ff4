#include "roster/records.h"

namespace ipc {

void book_request_t::fields(record_io_t& io) {
    io.u32(number).blob(token);
    request->body(io);
}

void book_answer_t::fields(record_io_t& io) {
    io.u32(number).result(result);
    response->body(io);
}

} // namespace ipc
