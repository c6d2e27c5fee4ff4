/*
 * Numbers the classes of messages from 1 on, whichever thread asks for them first.
 */
#include "actor/message.h"

#include <atomic>

namespace fiber {

uint32_t msg_type_id_next() {
    static std::atomic<uint32_t> next = 1;
    return next++;
}

uint32_t msg_t::type_id() {
    static const uint32_t id = msg_type_id_next();
    return id;
}

} // namespace fiber
