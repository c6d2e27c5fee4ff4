#include "channels/pulse_stream.h"

#include <algorithm>

namespace app {

namespace {

constexpr pa_sample_spec format = {PA_SAMPLE_S16NE, 48000, 2};
constexpr uint32_t ms = 48 * sizeof(sound_sample_t);
constexpr uint32_t server_chooses = UINT32_MAX;
// With the server's own values the sound would be up to two seconds late.
constexpr pa_buffer_attr heard = {server_chooses, 0, 0, 0, 20 * ms};
constexpr pa_buffer_attr played = {server_chooses, 40 * ms, server_chooses, server_chooses, 0};

constexpr uint64_t retry_ms = 1000;

} // namespace

pulse_stream_t::pulse_stream_t(pulse_t& pulse, way_t way)
    : pulse_(pulse), library_(*pulse.library_), way_(std::move(way)) {
    pulse_.add(*this);
}

pulse_stream_t::~pulse_stream_t() {
    pulse_.remove(*this);
    close();
}

void pulse_stream_t::set_open(bool on) {
    if (std::exchange(is_wanted_, on) != on)
        settle(false);
}

void pulse_stream_t::choose_again() {
    settle(true);
}

// Has the stream where it is wanted, whatever has happened.
void pulse_stream_t::settle(bool is_chosen) {
    if (stream_ && !is_good())
        close();
    if (!pulse_.context_ || library_.context_get_state(pulse_.context_) != PA_CONTEXT_READY)
        return;
    const sound_devices_t& now = pulse_.known();
    const sound_devices_t::list_t& devices = way_.hear ? now.sources : now.outputs;
    const string_t wanted = way_.device(now);
    if (stream_ && library_.stream_get_state(stream_) == PA_STREAM_READY) {
        const char* const name = library_.stream_get_device_name(stream_);
        const string_t place = name ? string_t(name) : place_;
        // The server moves streams, too: when their device goes, or another one becomes the standard.
        const bool is_users_move = place != place_ && devices.find(place_) && pulse_.is_settled();
        if (is_users_move)
            moved_to_ = place == wanted ? string_t() : place;
        place_ = place;
    }
    if (is_chosen)
        moved_to_ = {};
    const string_t target = !is_wanted_ ? string_t() : devices.find(moved_to_) ? moved_to_ : wanted;
    if (target != place_ || (stream_ && keeps_awake_ != is_microphone(target))) {
        close();
        if (!target.is_empty())
            open(target);
    }
    is_moving_ = false;
}

bool pulse_stream_t::is_good() const {
    return PA_STREAM_IS_GOOD(library_.stream_get_state(stream_));
}

bool pulse_stream_t::is_microphone(const string_t& device) const {
    const auto& outputs = pulse_.known().outputs.all;
    return way_.hear && std::ranges::find(outputs, device, &sound_device_t::monitor) == outputs.end();
}

void pulse_stream_t::open(const string_t& device) {
    log_write_l6(log_, "%s %S", way_.hear ? "hears" : "plays on", device);
    pa_proplist* const properties = library_.proplist_new();
    if (way_.fingerprint)
        library_.proplist_sets(properties, computer_property, way_.fingerprint().c_str());
    stream_ = library_.stream_new_with_proplist(
        pulse_.context_, way_.hear ? "Kelvane" : "pc_audio", &format, nullptr, properties);
    library_.proplist_free(properties);
    if (!stream_)
        return pulse_.look_within(retry_ms);
    place_ = device;
    library_.stream_set_state_callback(
        stream_, [](pa_stream*, void* self) { static_cast<pulse_stream_t*>(self)->on_state(); }, this);
    library_.stream_set_moved_callback(
        stream_, [](pa_stream*, void* self) { static_cast<pulse_stream_t*>(self)->on_moved(); }, this);
    library_.stream_set_read_callback(
        stream_, [](pa_stream*, size_t, void* self) { static_cast<pulse_stream_t*>(self)->read(); }, this);
    library_.stream_set_write_callback(
        stream_,
        [](pa_stream*, size_t bytes, void* self) { static_cast<pulse_stream_t*>(self)->write(bytes); },
        this);
    // An output that nobody uses may sleep: it has nothing to be heard. A microphone would fall silent.
    keeps_awake_ = is_microphone(device);
    const int flags =
        PA_STREAM_ADJUST_LATENCY | (keeps_awake_ ? PA_STREAM_NOFLAGS : PA_STREAM_DONT_INHIBIT_AUTO_SUSPEND);
    const int error = way_.hear
                          ? library_.stream_connect_record(
                                stream_, device.c_str(), &heard, static_cast<pa_stream_flags_t>(flags))
                          : library_.stream_connect_playback(
                                stream_, device.c_str(), &played, PA_STREAM_ADJUST_LATENCY, nullptr, nullptr);
    if (error < 0)
        pulse_.look_within(retry_ms);
}

void pulse_stream_t::close() {
    place_ = {};
    if (!stream_)
        return;
    // What the server is still making can only be ended once it is there. Else it would record for ever.
    const auto on_state = [](pa_stream* stream, void*) {
        if (pulse_library()->stream_get_state(stream) == PA_STREAM_READY)
            pulse_library()->stream_disconnect(stream);
    };
    const bool is_ready = library_.stream_get_state(stream_) == PA_STREAM_READY;
    library_.stream_set_state_callback(stream_, is_ready ? nullptr : +on_state, nullptr);
    library_.stream_set_moved_callback(stream_, nullptr, nullptr);
    library_.stream_set_read_callback(stream_, nullptr, nullptr);
    library_.stream_set_write_callback(stream_, nullptr, nullptr);
    if (is_ready)
        library_.stream_disconnect(stream_);
    library_.stream_unref(stream_); // the connection has it, too
    stream_ = nullptr;
}

void pulse_stream_t::on_state() {
    if (!is_good()) // its device may be gone, which the server tells a little later
        pulse_.look_within(retry_ms / 4);
}

void pulse_stream_t::on_moved() {
    is_moving_ = true;
    pulse_.look_within(retry_ms / 10);
}

void pulse_stream_t::read() {
    while (library_.stream_readable_size(stream_) > 0) {
        const void* data = nullptr;
        size_t bytes = 0;
        if (library_.stream_peek(stream_, &data, &bytes) < 0 || bytes == 0)
            return;
        if (data && !is_moving_)
            way_.hear({static_cast<const sound_sample_t*>(data), bytes / sizeof(sound_sample_t)});
        library_.stream_drop(stream_);
    }
}

void pulse_stream_t::write(size_t bytes) {
    played_.resize(bytes / sizeof(sound_sample_t));
    way_.play(played_);
    library_.stream_write(
        stream_, played_.data(), played_.size() * sizeof(sound_sample_t), nullptr, 0, PA_SEEK_RELATIVE);
}

} // namespace app
