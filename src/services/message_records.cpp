#include "services/message_records.h"

namespace ipc {

namespace {

void whole(record_io_t& io, packet_t& packet) {
    io.writer() ? packet.write_body(*io.writer()) : packet.read_body(*io.reader());
}

} // namespace

void message_request_t::fields(record_io_t& io) {
    whole(io, *request);
}

void message_answer_t::fields(record_io_t& io) {
    io.u32(channel).result(result).blob(picture);
    whole(io, *response);
}

} // namespace ipc
