#pragma once

#include <cstdint>
#include <memory>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/text/string.h"
#include "display/block_map.h"
#include "display/change_rate_map.h"
#include "display/scroll_detector.h"
#include "display/surface.h"

namespace app {

// Brings the pictures of one monitor from its capture to any number of coders, each at its own pace:
//
//   capture thread                                         coder's thread
//   producer.submit(frame, &damage)  -->  newest frame  -->  consumer->fetch()
//                                          + what changed      frame(), changed(), moved()
//                                            since each
//                                            consumer's last
//
// Frames are never copied. Whoever holds one may read it without a lock; a buffer whose surface no longer
// is_shared() is free for the capture's next picture.

struct frame_exchange_t;
struct frame_listener_t;

// Takes the newest frame whenever it likes, and learns what changed since the one it had. It belongs to one
// thread at a time, and may outlive the producer.
class frame_consumer_t {
public:
    ~frame_consumer_t(); // returns when its callback doesn't run any more

    const string_t& name() const; // the monitor's
    bool is_live() const;         // false when the monitor's capture has ended: no other frame will come

    // Whether the capture shall work for this consumer; at first it needn't. While it does, the callback that
    // create_consumer was given is called once for each new frame and for the end of the capture: on the
    // capture's thread, or at once for a frame that is there when this switches it on. It posts, and never
    // waits.
    void want_frames(bool on);

    // Moves on to the newest frame. False, and nothing changed, when the consumer has it already.
    bool fetch();

    const surface_t& frame() const { return frame_; } // without pixels before the first fetch
    // The blocks in which it differs from the frame before; all of them in a first one, or after a new size.
    const block_map_t& changed() const { return changed_; }
    // Those among them that only moved: their pixels at p stood at p - displacement() in the frame before.
    const block_map_t& moved() const { return moved_; }
    point_t displacement() const { return displacement_; }

    // Of all captured frames, also of those that this consumer has left out.
    change_rate_map_t change_rates() const;

private:
    friend class frame_producer_t;
    friend struct frame_exchange_t;
    frame_consumer_t(ref_ptr<frame_exchange_t> exchange, callable_t<void()> notify);
    void gather(const block_map_t& changed, point_t displacement, bool is_all_new);

    const ref_ptr<frame_exchange_t> exchange_;
    const std::shared_ptr<frame_listener_t> listener_;

    surface_t frame_;
    block_map_t changed_;
    block_map_t moved_;
    point_t displacement_;

    // Guarded by the exchange's mutex: what has gathered since the last fetch.
    bool wants_frames_ = false;
    bool is_all_new_ = true;
    uint64_t fetched_number_ = 0;
    block_map_t gathered_changes_;
    point_t gathered_displacement_;
};

// The capture's end. Its other operations belong to the capture's thread.
class frame_producer_t {
public:
    // `demand_changed` is called on a consumer's thread when one comes, goes, or changes its mind about
    // frames. It posts, and never waits.
    explicit frame_producer_t(string_t name, callable_t<void()> demand_changed = {});
    ~frame_producer_t(); // returns when the callback doesn't run any more

    // These three on any thread.
    std::unique_ptr<frame_consumer_t> create_consumer(callable_t<void()> notify = {});
    bool has_consumers() const; // that want frames
    bool is_used() const;       // by any consumer, whether it wants frames or not

    // Publishes a frame of 4 bytes a pixel. Nobody writes to it any more while its surface is shared.
    //
    // `damage` marks every block in which it may differ from the frame submitted before. That is all that was
    // fetched from the screen for it, also what came along with the damaged part: changes that aren't marked
    // give the consumers wrong pixels. Without `damage`, all blocks are looked at.
    //
    // Returns the blocks that have really changed, until the next call. When none has, no consumer hears of
    // the frame, and its buffer is free at once.
    const block_map_t& submit(const surface_t& frame, const block_map_t* damage = nullptr);

private:
    const ref_ptr<frame_exchange_t> exchange_;
    scroll_detector_t scroll_detector_;
    block_map_t changed_;
};

} // namespace app
