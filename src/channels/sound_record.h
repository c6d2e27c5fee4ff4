#pragma once

#include "protocol/peer/records.h"

namespace peer {

// 20 ms of a computer's sound, in stereo, as Opus codes them. While all is silent, none travels.
struct sound_t : record_class_t<sound_t, 18, 1> {
    uint8_t number = 0; // counts on from 0
    blob_t frame;       // an empty one starts the decoder anew: recordings have them

    void fields(record_io_t& io) override { io.u8(number).blob(frame); }
};

} // namespace peer
