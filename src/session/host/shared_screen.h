#pragma once

#include <atomic>
#include <cstdint>
#include <set>

#include "base/names.h"
#include "display/link_quality_tuner.h"
#include "display/screen_sender.h"
#include "feature/shared_desktop.h"
#include "input/desktop_state_watch.h"
#include "input/input_receiver.h"
#include "ipc/session_channel.h"
#include "protocol/peer/session_command.h"

namespace app {

// This desktop in the eyes and hands of one viewer: the picture of a monitor, the pointer, the keyboard. At
// first he has neither.
//
// All operations may be called on any thread, without a lock.
class shared_screen_t final : private screen_output_t, private desktop_state_listener_t {
public:
    struct owner_t {
        bool dumps_keys = false;
        callable_t<void()> on_activity; // for each key and move of the viewer; it only notes it
        callable_t<void()> on_monitor;  // monitor() has changed
    };
    shared_screen_t(shared_desktop_t& desktop, worker_pool_t& pool, session_channel_t& peer, owner_t owner);
    ~shared_screen_t() override; // after the channel has stopped

    void add_guests(std::vector<pointer_guest_t*> guests); // of the viewer's pointer, before the link starts
    void stop_input();                                     // for good: the guests hear nothing more
    void start();                                          // the viewer is in, and may be told of the desktop
    void set_sending(bool on);
    void allow_input(bool on); // when that returns, he holds no key any more

    // What the viewer wants of the picture. False for a command that isn't about it.
    bool on_command(peer::session_command_t command, int32_t argument);
    void choose_monitor(uint32_t index);
    rect_t monitor() const { return sender_.monitor().rect; }     // that he sees
    void set_shown(uint8_t number) { sender_.set_shown(number); } // by the viewer

    // These two on one thread: see screen_t.
    bool fit_mode(extent_t size);
    bool restore_mode(); // of each monitor that he has fitted: by now he may see another one

    // The line
    void set_line_full(bool on) { sender_.set_line_full(on); }
    void set_route(bool is_direct, bool is_near);
    void set_line_rate(uint32_t kilobytes_per_second);

private:
    void send(const peer::record_t& record) override { peer_.send(record, record.channel()); }
    uint32_t pending_output() const override { return peer_.pending_output(); }

    void cursor_changed(const ref_ptr<cursor_shape_t>& cursor) override { sender_.send_pointer(cursor); }
    void pointer_changed(point_t place, bool is_idle) override;
    void layout_changed(uint32_t number) override;
    void active_monitor_changed(const string_t& name) override { sender_.announce_monitor(name); }
    void on_layout(const screen_layout_t& layout);
    void tell_monitor();
    void add_handlers(const std::vector<record_handler_t>& handlers);

    shared_desktop_t& desktop_;
    session_channel_t& peer_;
    const owner_t owner_;
    std::atomic<desktop_state_watch_t::pointer_mode_t> pointer_mode_ =
        desktop_state_watch_t::pointer_mode_t::never;
    std::atomic<bool> has_started_ = false;
    bool was_idle_ = true;      // only for "x11"
    std::set<string_t> fitted_; // the names of the monitors that he has fitted
    screen_sender_t sender_;
    input_receiver_t input_;
    link_quality_tuner_t tuner_;
};

} // namespace app
