#include "roster/records.h"

namespace ipc {

namespace {

void whole(record_io_t& io, packet_t& packet) {
    io.writer() ? packet.write_body(*io.writer()) : packet.read_body(*io.reader());
}

} // namespace

void book_request_t::fields(record_io_t& io) {
    io.u32(number).blob(token);
    whole(io, *request);
}

void book_answer_t::fields(record_io_t& io) {
    io.u32(number).result(result);
    whole(io, *response);
}

} // namespace ipc
