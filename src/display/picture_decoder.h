#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/names.h"
#include "display/surface.h"
#include "display/tile_coding.h"

namespace base {
class worker_pool_t;
}

namespace app {

// Rebuilds the pictures that a picture_coder_t has coded. It belongs to one thread at a time.
class picture_decoder_t {
public:
    explicit picture_decoder_t(worker_pool_t* pool = nullptr); // whose workers help with larger frames
    ~picture_decoder_t();

    void reset(); // forgets everything, as the coder does
    // For a new format (peer::format_t); what is known stays. With a frame of 4:2:0, it never takes more than
    // `room`. A video may take most of that, as each of its tiles has a stream: on a very large picture, some
    // tiles then stay as they were until the video has ended.
    void restart(extent_t size, uint64_t room = UINT64_MAX);

    // How many bytes it takes once it has decoded these batches, too.
    uint64_t memory_with(std::span<const ref_ptr<peer::batch_t>> batches) const;
    void forget_samples(); // for a coder that can't start anew: what it refers to isn't known any more

    // Draws all batches of a frame. `target` has the pixels of `previous`, the picture before; both have the
    // size of the last restart(). Marks the blocks that it draws in `drawn`.
    //
    // False when the frame is malformed, or speaks of something that isn't known here. Then `target` is half
    // drawn, and only a reset on both sides helps. For a coder that can't do that there is `is_lenient`: what
    // can be read is drawn, and the rest stays as it was.
    [[nodiscard]] bool decode(std::span<const ref_ptr<peer::batch_t>> batches, const surface_t& previous,
                              surface_t& target, block_map_t& drawn, bool is_lenient = false);

private:
    struct state_t;
    const std::unique_ptr<state_t> state_;
};

} // namespace app
