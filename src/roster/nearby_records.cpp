#include "roster/nearby_records.h"

namespace ipc {

void address_question_t::fields(record_io_t& io) {
    io.u32(number).u8(wish);
    if (wish != wish_t::nothing_more)
        io.own_form(address);
}

void address_answer_t::fields(record_io_t& io) {
    io.u32(number).result(result).record(who);
}

} // namespace ipc
