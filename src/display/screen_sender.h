#pragma once

#include <cstdint>
#include <memory>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/threads/worker_pool.h"
#include "display/cursor_shape.h"
#include "display/frame_exchange.h"
#include "display/picture_coder.h"
#include "display/screen_layout.h"

namespace app {

// Where a screen_sender_t sends its records to: the session's channel to the other computer.
class screen_output_t {
public:
    virtual ~screen_output_t() = default;
    virtual void
    send(const peer::record_t& record) = 0;      // in this order, on the record's channel, without a key
    virtual uint32_t pending_output() const = 0; // bytes that wait to leave this process
};

// The screen of this computer for one viewer: takes the pictures of a monitor from its capture, has them
// coded, and sends them with all that belongs to their stream. At first it is off.
//
//   screen_sender_t sender(pool, output, [&](const string_t& monitor, callable_t<void()> notify) {
//       return capture.create_consumer(monitor, std::move(notify));
//   });
//   screen.add_listener({&sender, &screen_sender_t::set_layout});
//   sender.set_enabled(true);
//
// All operations may be called on any thread, without a lock. They only note what is wanted; the work is done
// on the pool's workers. While nothing changes, nothing runs.
class screen_sender_t {
public:
    using open_monitor_t =
        callable_t<std::unique_ptr<frame_consumer_t>(const string_t& monitor, callable_t<void()> notify)>;

    screen_sender_t(worker_pool_t& pool, screen_output_t& output, open_monitor_t open);
    ~screen_sender_t();

    void set_enabled(bool on);
    void set_layout(const screen_layout_t& layout); // the viewer gets a list of the monitors

    // The one that is sent, of the list; false, and nothing changes, where there is none. At first, and while
    // the chosen one is gone, it is the primary one.
    bool choose_monitor(uint32_t index);
    monitor_t monitor() const; // that is sent; without a name before the first layout

    void set_line_full(bool on); // until it is free again, no frame is begun
    // The viewer has shown the frame: peer::stream_control_t::shown. Who does that late gets fewer frames.
    void set_shown(uint8_t number);

    void set_level(uint32_t level, bool at_once); // 0 to 9; else each tile at its next change
    void set_lossless(bool on);                   // 4:4:4, which is exact at level 9
    void set_vp8_quality(uint32_t quality);       // 0 to 63

    // The viewer has lost the thread: peer::session_command_t::reset.
    void request_reset();

    void send_pointer(const ref_ptr<cursor_shape_t>& shape); // each one that the pointer takes
    void announce_monitor(const string_t& name);             // the one with the active window

private:
    class worker_t;
    const std::unique_ptr<worker_t> worker_;
};

} // namespace app
