#pragma once

#include "protocol/packet.h"

namespace local {

using namespace base;

// What the session's process here wants to be recorded, the viewer's window or the host's backend.
struct recording_order_t : packet_class_t<recording_order_t, 4, 0> {
    bool is_on = false;
    bool is_new_stream = false; // the host's backend has just started, and nothing of its screen has come yet
    string_t folder;            // where that user wants to have it

    void fields(record_io_t& io) override { io.boolean(is_on, is_new_stream).string(folder); }
};

// The answer, and again after each change.
struct recording_state_t : packet_class_t<recording_state_t, 78, 0> {
    enum state_t : uint8_t { off, on, failed }; // the last: nothing can be written there, or not any more

    state_t state = off;

    recording_state_t() = default;
    explicit recording_state_t(state_t its_state) : state(its_state) {}
    void fields(record_io_t& io) override { io.u8(state); }
};

} // namespace local
