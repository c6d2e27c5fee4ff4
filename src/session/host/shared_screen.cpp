#include "session/host/shared_screen.h"

#include "base/system/clocks.h"

namespace app {

using pointer_mode_t = desktop_state_watch_t::pointer_mode_t;
using peer::session_command_t;

shared_screen_t::shared_screen_t(shared_desktop_t& desktop, worker_pool_t& pool, session_channel_t& peer,
                                 owner_t owner)
    : desktop_(desktop), peer_(peer), owner_(std::move(owner)),
      sender_(pool, *this, {&desktop, &shared_desktop_t::open_monitor}),
      input_(desktop.x11, desktop.injector, desktop.local_input, {this, &shared_screen_t::send}),
      tuner_([this](const quality_preset_t& preset) {
          sender_.set_level(preset.level, false); // tiles follow as they change
          sender_.set_vp8_quality(preset.vp8_quality);
      }) {
    input_.set_dump(owner_.dumps_keys);
    add_handlers(input_.record_handlers());
}

void shared_screen_t::add_guests(std::vector<pointer_guest_t*> guests) {
    add_handlers(input_.add_guests(std::move(guests)));
}

void shared_screen_t::stop_input() {
    input_.stop();
}

void shared_screen_t::add_handlers(const std::vector<record_handler_t>& handlers) {
    for (record_handler_t handler : handlers) {
        if (handler.type != peer::ctrl_alt_del_t::packet_info.type) {
            handler.call = [this, call = handler.call](const ref_ptr<packet_t>& record) {
                owner_.on_activity();
                return call(record);
            };
        }
        peer_.add_handler(std::move(handler));
    }
}

shared_screen_t::~shared_screen_t() {
    if (has_started_) {
        desktop_.screen.remove_listener(this);
        desktop_.state.remove_listener(*this);
        desktop_.set_pointer_mode(this, pointer_mode_t::never);
    }
}

void shared_screen_t::start() {
    if (has_started_.exchange(true))
        return;
    desktop_.screen.add_listener({this, &shared_screen_t::on_layout});
    desktop_.state.add_listener(*this);
}

void shared_screen_t::set_sending(bool on) {
    sender_.set_enabled(on);
}

void shared_screen_t::allow_input(bool on) {
    input_.allow_input(on);
}

bool shared_screen_t::on_command(session_command_t command, int32_t argument) {
    const auto number = static_cast<uint32_t>(std::max(argument, 0));
    switch (command) {
    case session_command_t::level_at_once:
        sender_.set_level(number, true);
        return true;
    case session_command_t::level:
        sender_.set_level(number, false);
        return true;
    case session_command_t::vp8_quality:
        sender_.set_vp8_quality(number);
        return true;
    case session_command_t::lossless:
        sender_.set_lossless(argument != 0);
        return true;
    case session_command_t::reset:
        sender_.request_reset();
        return true;
    case session_command_t::adaptive_quality:
        tuner_.set_mode(argument, monotonic_ms());
        return true;
    case session_command_t::show_pointer:
        pointer_mode_ = number <= static_cast<uint32_t>(pointer_mode_t::while_active) ? pointer_mode_t(number)
                                                                                      : pointer_mode_t::never;
        desktop_.set_pointer_mode(this, pointer_mode_);
        desktop_.state.request_notify(); // the pointer may rest, and he hears only of moves
        return true;
    case session_command_t::move_size_help:
        return true; // how windows are moved here is their manager's choice
    case session_command_t::tell_anew:
        desktop_.state.request_notify();
        return true;
    default:
        return false;
    }
}

void shared_screen_t::choose_monitor(uint32_t index) {
    if (sender_.choose_monitor(index))
        tell_monitor();
}

bool shared_screen_t::fit_mode(extent_t size) {
    const string_t monitor = sender_.monitor().name;
    fitted_.insert(monitor);
    return desktop_.screen.fit_mode(monitor, size);
}

bool shared_screen_t::restore_mode() {
    std::erase_if(fitted_, [this](const string_t& other) { return desktop_.screen.restore_mode(other); });
    return desktop_.screen.restore_mode(sender_.monitor().name);
}

void shared_screen_t::set_route(bool is_direct, bool is_near) {
    tuner_.set_route(is_direct, is_near, monotonic_ms());
}

void shared_screen_t::set_line_rate(uint32_t kilobytes_per_second) {
    tuner_.measure(kilobytes_per_second, monotonic_ms()); // a kilobyte a second is a byte a millisecond
}

void shared_screen_t::on_layout(const screen_layout_t& layout) {
    sender_.set_layout(layout);
    tell_monitor();
}

void shared_screen_t::tell_monitor() {
    input_.set_monitor(monitor());
    desktop_.state.request_notify(); // he counts the pointer's place, and the monitors, from there
    owner_.on_monitor();
}

void shared_screen_t::pointer_changed(point_t place, bool is_idle) {
    const bool was_idle = std::exchange(was_idle_, is_idle);
    const pointer_mode_t mode = pointer_mode_;
    if (mode == pointer_mode_t::always || (mode == pointer_mode_t::while_active && !(is_idle && was_idle)))
        input_.report_pointer(place, is_idle);
}

void shared_screen_t::layout_changed(uint32_t number) {
    peer::keyboard_layout_t record;
    record.layout = number;
    send(record);
}

} // namespace app
