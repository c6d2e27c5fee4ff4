#include "channels/sound_receiver.h"

#include <opus/opus.h>

#include <algorithm>
#include <utility>

namespace app {

namespace {

constexpr size_t most_samples = 5760;         // of an Opus frame
constexpr uint32_t most_waiting_frames = 500; // ten seconds
constexpr double most_silence_ms = 3000;      // with which a stream is kept open
constexpr double longest_gap_ms = 500;        // between two frames of a film that plays on

} // namespace

sound_receiver_t::sound_receiver_t(feature_session_t& session, std::shared_ptr<pulse_t> pulse)
    : session_feature_t({permission_id_t::audio}), session_(session), pulse_(std::move(pulse)),
      decoder_(nullptr, opus_decoder_destroy), port_(*pulse_),
      mode_(session.choices(), "kl.session.audio.playback", "kl.audio.playback_mode"),
      may_play_(session.process().settings, layer_id_t::user, "kl.audio.playback",
                {&session, &feature_session_t::check_settings}),
      device_(session.process().settings, layer_id_t::user, "kl.audio.playback_device", [this] {
          port_.post([this] {
              if (stream_)
                  stream_->choose_again();
          });
      }) {
    port_.open();
}

sound_receiver_t::~sound_receiver_t() {
    port_.close();
    pulse_->send([this] { stream_.reset(); });
}

std::vector<record_handler_t> sound_receiver_t::peer_handlers() {
    return {record_handler<peer::sound_t>(this, &sound_receiver_t::on_sound),
            record_handler<peer::stream_control_t>(this, &sound_receiver_t::on_control)};
}

std::optional<bool> sound_receiver_t::choice(permission_id_t permission) const {
    return permission == permission_id_t::audio ? std::optional(is_wanted()) : std::nullopt;
}
void sound_receiver_t::choose(permission_id_t permission, bool on) {
    if (permission == permission_id_t::audio)
        mode_.set(on);
}

void sound_receiver_t::set_active(bool on) {
    if (!pulse_->is_installed())
        return;
    port_.post([this, on] {
        stream_.reset();
        if (on)
            begin();
    });
}

void sound_receiver_t::on_sound(const ref_ptr<peer::sound_t>& record) {
    if (!is_wanted() || waiting_frames_ > most_waiting_frames)
        return;
    ++waiting_frames_;
    port_.post([this, record] {
        --waiting_frames_;
        decode(record->frame);
    });
}

void sound_receiver_t::on_control(const ref_ptr<peer::stream_control_t>& record) {
    using control_t = peer::stream_control_t;
    if (record->stream != control_t::sound || !pulse_->is_installed())
        return;
    port_.post([this, flags = record->flags] {
        if (flags & (control_t::reset | control_t::enable))
            is_paused_ = false;
        if (flags & control_t::disable)
            is_paused_ = true;
        if (flags & control_t::reset)
            decode({});
    });
}

// --- On "sound"

void sound_receiver_t::begin() {
    int error = OPUS_OK;
    decoder_.reset(opus_decoder_create(48000, 2, &error));
    if (!decoder_)
        return log_write_l4(log_, "Could not create opus decoder.");
    buffer_ = sound_buffer_t();
    is_paused_ = false;
    const auto device = [this](const sound_devices_t& devices) {
        const string_t chosen = device_.get();
        return devices.outputs.find(chosen) ? chosen : devices.outputs.standard;
    };
    const auto fingerprint = [this] {
        const ref_ptr<local::route_t> route = session_.route();
        return route ? route->fingerprint : string_t();
    };
    stream_ = std::make_unique<pulse_stream_t>(*pulse_,
                                               pulse_stream_t::way_t{.device = device,
                                                                     .play = {this, &sound_receiver_t::play},
                                                                     .fingerprint = fingerprint});
}

void sound_receiver_t::decode(const blob_t& frame) {
    if (!stream_ || is_paused_)
        return;
    if (frame.is_empty()) {
        opus_decoder_ctl(decoder_.get(), OPUS_RESET_STATE);
        return;
    }
    std::array<sound_sample_t, most_samples> samples;
    const int count = opus_decode(
        decoder_.get(), frame.data(), static_cast<int>(frame.size()), &samples.front().left, most_samples, 0);
    if (count < 0)
        return log_write_l5(log_, "a frame can't be decoded: %i", count);
    const std::span heard(samples.data(), static_cast<size_t>(count));
    if (!std::ranges::all_of(heard, &sound_sample_t::is_silent))
        last_heard_ms_ = now_ms();
    if (is_silent()) // some hosts send that, too, and for ever
        return;
    const double now = now_ms();
    const bool was_interrupted = now - std::exchange(last_put_ms_, now) > longest_gap_ms;
    if (was_interrupted && session_.is_recording()) // by its user: no line was late
        buffer_.begin_anew();
    buffer_.put(heard, now);
    stream_->set_open(true);
}

void sound_receiver_t::play(std::span<sound_sample_t> samples) {
    if (!is_silent())
        return buffer_.take(samples, now_ms());
    std::ranges::fill(samples, sound_sample_t()); // what still waits is long past: there was no loudspeaker
    port_.post([this] {
        if (stream_ && is_silent())
            stream_->set_open(false);
    });
}

bool sound_receiver_t::is_silent() const {
    return now_ms() - last_heard_ms_ > most_silence_ms;
}

feature_maker_t sound_of_hosts() {
    return [pulse = std::make_shared<pulse_t>()](feature_session_t& session) {
        return std::make_unique<sound_receiver_t>(session, pulse);
    };
}

} // namespace app
