#include "channels/sound_source.h"

#include <algorithm>

namespace app {

namespace {

constexpr size_t frame_size = 960;
constexpr size_t most_waiting = 10; // the server is busy
} // namespace

sound_source_t::sound_source_t(config_store_t& settings)
    : hears_output_(settings, layer_id_t::user, "kl.audio.transmit_use_monitor",
                    {this, &sound_source_t::choose_again}),
      output_(settings, layer_id_t::user, "kl.audio.playback_device", {this, &sound_source_t::choose_again}),
      source_(settings, layer_id_t::user, "kl.audio.transmit_source", {this, &sound_source_t::choose_again}) {
    port_.open();
    pulse_.add(*this);
}

sound_source_t::~sound_source_t() {
    port_.close();
    pulse_.remove(*this);
    pulse_.send([this] { recording_.reset(); });
}

// Nothing takes the place of a chosen device that is gone: it might be a microphone that nobody has chosen.
string_t sound_source_t::choose(const sound_devices_t& devices) const {
    const auto& [outputs, sources, visitors] = devices;
    if (!hears_output_.get()) {
        const string_t chosen = source_.get();
        return chosen.is_empty() ? sources.standard : sources.find(chosen) ? chosen : string_t();
    }
    const sound_device_t* output = outputs.find(output_.get());
    if (!output)
        output = outputs.find(outputs.standard);
    return output ? output->monitor : string_t();
}

void sound_source_t::choose_again() {
    port_.post([this] {
        if (recording_)
            recording_->choose_again();
    });
}

void sound_source_t::add(listener_t& listener) {
    listeners_.push_back(&listener);
    if (!recording_)
        recording_ =
            std::make_unique<pulse_stream_t>(pulse_,
                                             pulse_stream_t::way_t{.device = {this, &sound_source_t::choose},
                                                                   .hear = {this, &sound_source_t::hear}});
    recording_->set_open(true);
}

void sound_source_t::remove(listener_t& listener) {
    std::erase(listeners_, &listener);
    if (recording_ && listeners_.empty())
        recording_->set_open(false);
}

bool sound_source_t::contains_sound_of(const string_t& fingerprint) const {
    const sound_devices_t& devices = pulse_.known();
    return std::ranges::any_of(devices.visitors, [&](const sound_devices_t::visitor_t& visitor) {
        const auto output = std::ranges::find(devices.outputs.all, visitor.output, &sound_device_t::number);
        return visitor.fingerprint == fingerprint && output != devices.outputs.all.end() &&
               output->monitor == recording_->place();
    });
}

void sound_source_t::hear(pulse_stream_t::samples_t samples) {
    while (!samples.empty()) {
        const size_t count = std::min(frame_size - frame_.size(), samples.size());
        frame_.insert(frame_.end(), samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(count));
        samples = samples.subspan(count);
        if (frame_.size() < frame_size)
            return;
        const bool is_silent = std::ranges::all_of(frame_, &sound_sample_t::is_silent);
        if (!is_silent && silent_frames_ >= most_silent_frames) { // whose sound begins?
            is_asking_ = true;
            pulse_.look_within(0);
        }
        silent_frames_ = is_silent ? silent_frames_ + 1 : 0;
        if (silent_frames_ <= most_silent_frames)
            waiting_.push_back(std::move(frame_));
        frame_.clear();
        if (!is_asking_ || waiting_.size() > most_waiting)
            tell();
    }
}

void sound_source_t::on_devices() {
    if (std::exchange(is_asking_, false))
        tell();
}

void sound_source_t::tell() {
    for (const auto& frame : std::exchange(waiting_, {})) {
        for (listener_t* const listener : listeners_)
            listener->on_sound(frame);
    }
}

} // namespace app
