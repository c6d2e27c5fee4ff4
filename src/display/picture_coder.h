#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/names.h"
#include "display/change_rate_map.h"
#include "display/surface.h"
#include "display/tile_coding.h"

namespace base {
class worker_pool_t;
}

namespace app {

struct coding_settings_t {
    pixel_mode_t mode;         // of what stands still
    uint32_t vp8_quality = 15; // of what changes as often as a video does: 0 to 63
    bool gets_sharp = false;   // whatever the mode, once it has stood still and the line has room
};

// Turns the pictures of a monitor into batches for one viewer. It remembers what he has, and codes only what
// is new. It needs no thread or clock of its own, and belongs to one thread at a time.
class picture_coder_t {
public:
    struct news_t {
        const surface_t& frame;     // of 4 bytes a pixel
        const block_map_t& changed; // since the frame before
        const block_map_t& moved;   // those that stood elsewhere then: see frame_consumer_t
        point_t displacement;
        const change_rate_map_t& rates;
        // What the line takes soon, in bytes: of more, a part is left for the next frames. See line_room_t.
        uint32_t room = UINT32_MAX;
    };
    using batches_t = std::vector<ref_ptr<peer::batch_t>>;

    explicit picture_coder_t(worker_pool_t* pool = nullptr); // whose workers help with larger frames
    ~picture_coder_t();

    void reset();   // the viewer has forgotten everything
    void restart(); // the next frame is of another monitor
    // Codes everything anew: with the next frame, or each tile when it changes next. The latter happens by
    // itself when the mode changes.
    void refresh(bool at_once);

    // Comes before the code() of each frame, with what holds for this one. True when the viewer must be told
    // of a format (peer::format_t) first.
    bool begin(const surface_t& frame, const coding_settings_t& settings);

    // The batches of the frame; none when there is nothing to send. All must reach the viewer, in the order
    // of the frames. The sender fills in number and monitor.
    batches_t code(const news_t& news, uint64_t now_ms);

    // Whether something is left to be sent though nothing changes: what had no room, or was a video and gets
    // sharp when it has stood still for a moment.
    bool has_more() const;
    // In how many milliseconds to code() the same frame again then, without changes; 0 when nothing is left,
    // not even to be sharpened.
    uint32_t pause_ms() const;

    // Frees what only a video needs, once there has been none for a while. Returns in how many milliseconds
    // to call it again, also when nothing changes; 0 when there is nothing to free.
    uint64_t tidy(uint64_t now_ms);

private:
    struct state_t;
    const std::unique_ptr<state_t> state_;
};

} // namespace app
