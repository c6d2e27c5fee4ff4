#pragma once

#include <cstdint>
#include <memory>

#include "base/names.h"
#include "base/threads/worker_pool.h"
#include "display/cursor_shape.h"
#include "display/remote_picture.h"
#include "display/tile_coding.h"

namespace app {

// What a screen_receiver_t tells its session. All calls come on the thread that delivers the records.
class screen_receiver_listener_t {
public:
    virtual ~screen_receiver_listener_t() = default;

    virtual void on_monitors(const peer::monitors_t& monitors) = 0;
    // Pictures of this monitor come now. The object stays the same until the next call for the monitor; null
    // when it is gone.
    virtual void on_monitor(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) = 0;
    virtual void on_picture(uint8_t monitor) = 0; // a new one is whole
    virtual void on_frame(extent_t /*picture*/, std::span<const ref_ptr<peer::batch_t>> /*frame*/) {
    } // what it was made of
    // The other computer wants to hear of this picture: peer::stream_control_t::shown.
    virtual void on_shown(uint8_t /*number*/) {}
    virtual void on_paused(bool is_paused) = 0; // whether the other computer sends pictures
    virtual void on_pointer(const ref_ptr<cursor_shape_t>& shape) = 0;

    virtual void request_reset() = 0; // to be sent as peer::command_t 18
    virtual void on_broken() = 0;     // not even that has helped: the session ends
};

// The screen of the other computer. The session hands it the records of the screen in the order in which they
// came; it knows nothing of windows and GL.
//
// Each call returns when the record has been dealt with. While a frame is decoded the caller takes no other
// record, so a viewer that is slow holds up the line, and in the end the coder.
class screen_receiver_t {
public:
    // `can_reset`: the other computer has peer::capability_t::encoder_reset. `ram`: the memory of this one,
    // in bytes; where that is large, pictures of very large monitors may take more of it.
    screen_receiver_t(worker_pool_t* pool, screen_receiver_listener_t& listener, bool can_reset,
                      uint64_t ram = 0);
    ~screen_receiver_t();

    void handle(const ref_ptr<peer::monitors_t>& record);
    void handle(const ref_ptr<peer::format_t>& record);
    void handle(const ref_ptr<peer::batch_t>& record);
    void handle(const ref_ptr<peer::cursor_t>& record);
    void handle(const ref_ptr<peer::stream_control_t>& record); // those of the screen; others are left alone

private:
    struct state_t;
    const std::unique_ptr<state_t> state_;
};

} // namespace app
