#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/system/geometry.h"
#include "base/threads/msg_port.h"
#include "base/threads/timers.h"
#include "input/input_injector.h"
#include "input/local_input_monitor.h"
#include "input/pointer_guest.h"
#include "protocol/peer/records.h"
#include "protocol/record_handlers.h"

namespace app {

// What one viewer types and points at, from his records to this desktop:
//
//   input_receiver_t input(x11, injector, local_input, [&](const peer::record_t& record) {
//       channel.send(record, record.channel());
//   });
//   for (const record_handler_t& handler : input.record_handlers())
//       channel.add_handler(handler);
//   input.set_monitor(monitor.rect);
//   input.allow_input(true);
//
// A press counts only while he may control this computer and its own user has left keyboard and mouse alone
// for two seconds. A release always counts.
//
// All operations may be called on any thread, without a lock. Keys and clicks are played in the order in
// which they came.
class input_receiver_t {
public:
    // Gets what the viewer has to know, on "x11": keys and clicks that were refused, and where the pointer
    // is.
    using send_t = callable_t<void(const peer::record_t& record)>;
    input_receiver_t(x_dispatcher_t& x11, input_injector_t& injector,
                     const local_input_monitor_t& local_input, send_t send);
    ~input_receiver_t(); // lets go of all that he holds

    // For all records of his keyboard and pointer. The caller removes them before this goes.
    std::vector<record_handler_t> record_handlers();

    // They hear of his pointer from now on, in this order. The caller adds the handlers to those above.
    std::vector<record_handler_t> add_guests(std::vector<pointer_guest_t*> guests);
    // Plays nothing any more, and forgets them.
    void stop();

    void allow_input(bool on);             // at first it is off; when that returns, he holds nothing any more
    void set_monitor(const rect_t& place); // the one that he sees, on the X screen
    void set_dump(bool on);                // has the log name his keys, but never characters

    void report_pointer(point_t place, bool is_idle); // as from a desktop_state_listener_t

private:
    struct step_t {
        bool is_done = true;
        uint32_t wait_us = 0; // before the next one
    };
    static constexpr uint32_t record_size = 256; // about what one takes here
    struct queued_t {
        callable_t<step_t()> play;
        bool is_key = false;
        uint32_t size = record_size;
    };

    void push(const queued_t& queued);
    void run();
    void clear_keys();

    step_t play_key(const peer::key_t& record);
    step_t play_virtual_key(const peer::virtual_key_t& record);
    step_t play_text(const std::u32string& text, size_t& position);
    step_t play_pointer(const peer::pointer_t& record);
    bool may_type() const { return is_allowed_ && !local_input_.is_keyboard_busy(); }
    void refuse(uint32_t code);

    const log_source_t log_{"remote input"};
    x_dispatcher_t& x11_;
    input_injector_t& injector_;
    const local_input_monitor_t& local_input_;
    const send_t send_;
    std::atomic<bool> is_allowed_ = false;
    std::atomic<bool> dumps_ = false;
    std::atomic<uint32_t> size_ = 0; // of all that waits
    std::atomic<bool> has_lost_ = false;

    // Only "x11" touches what follows.
    std::deque<queued_t> queue_;
    std::vector<pointer_guest_t*> guests_;
    rect_t monitor_;
    bool pointer_works_ = false; // as the viewer was told
    timer_thread_t timer_;
    msg_port_t port_;
};

} // namespace app
