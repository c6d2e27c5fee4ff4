#pragma once

#include "protocol/packet.h"

namespace ipc {

using namespace base;

// Asks something of the service itself.
struct service_command_t : packet_class_t<service_command_t, 18, 0> {
    enum : uint8_t { update = 3 };

    uint8_t command = 0;
    uint32_t first = 0;  // for an update: as updater_t::kind_t has it
    uint32_t second = 0; // and the session in which somebody waits for it

    void fields(record_io_t& io) override { io.u8(command).u32(first, second); }
};

// Whether an update that somebody has asked for is on its way.
struct update_answer_t : packet_class_t<update_answer_t, 20, 0> {
    string_t obstacle; // empty where it is, or where there is nothing newer

    void fields(record_io_t& io) override { io.string(obstacle); }
};

} // namespace ipc
