#include "channels/sound_sender.h"

#include <opus/opus.h>

#include "base/system/clocks.h"
#include "channels/sound_record.h"

namespace app {

namespace {

constexpr uint32_t most_bytes = 1275; // of an Opus frame
constexpr uint64_t pause_ms = 500;    // after which a sound begins anew

} // namespace

sound_sender_t::sound_sender_t(feature_session_t& session, std::shared_ptr<sound_source_t> source)
    : session_feature_t({permission_id_t::audio}), session_(session), source_(std::move(source)),
      own_fingerprint_(session.process().settings.read_text("kl.vorlix.fpr")),
      is_adaptive_(session.process().settings.is_on("kl.features.quality_adaptive")),
      encoder_(nullptr, opus_encoder_destroy), port_(source_->pulse()),
      tuner_([this](const quality_preset_t& preset) {
          port_.post([this, level = preset.sound] { set_level(level); });
      }),
      may_send_(session.process().settings, layer_id_t::user, "kl.audio.transmit",
                {&session, &feature_session_t::check_settings}),
      mode_(session.process().settings, layer_id_t::user, "kl.audio.transmit_mode",
            {&session, &feature_session_t::check_settings}) {
    port_.open();
    source_->pulse().add(*this);
}

sound_sender_t::~sound_sender_t() {
    port_.close();
    source_->pulse().remove(*this);
    source_->pulse().send([this] { source_->remove(*this); });
}

bool sound_sender_t::offers(permission_id_t /*permission*/) const {
    const uint32_t mode = mode_.get(); // 0 never; 1 and 3 while there is a source; 2 always, as one may come
    return may_send_.get() && !is_own_computer_ && (mode == 2 || ((mode == 1 || mode == 3) && has_source_));
}

std::vector<record_handler_t> sound_sender_t::service_handlers() {
    return {record_handler<local::route_t>([this](const auto& route) {
                tuner_.set_route(route->is_direct, route->is_near, monotonic_ms());
                port_.post([this, route] { fingerprint_ = route->fingerprint; });
                const bool is_own = !own_fingerprint_.is_empty() && own_fingerprint_ == route->fingerprint;
                if (is_own_computer_.exchange(is_own) != is_own)
                    session_.check_settings();
            }),
            record_handler<local::line_rate_t>(
                [this](const auto& line) { tuner_.measure(line->kilobytes_per_second, monotonic_ms()); })};
}

void sound_sender_t::set_active(bool on) {
    is_active_ = on;
    port_.post([this, on] {
        source_->remove(*this);
        if (on) {
            begin();
            source_->add(*this);
        }
    });
}

// The screen takes both commands, too: it answers.
std::optional<session_feature_t::answer_t> sound_sender_t::on_command(session_command_t command,
                                                                      int32_t argument) {
    if (command == session_command_t::adaptive_quality && is_adaptive_)
        tuner_.set_mode(argument, monotonic_ms());
    if (command != session_command_t::reset)
        return {};
    port_.post([this] {
        if (!is_active_ || !encoder_)
            return;
        opus_encoder_ctl(encoder_.get(), OPUS_RESET_STATE);
        peer::stream_control_t record;
        record.stream = peer::stream_control_t::sound;
        record.number = number_++;
        record.flags = peer::stream_control_t::reset;
        session_.send(record);
    });
    return {};
}

void sound_sender_t::on_devices() {
    const bool has_source = !source_->pulse().known().sources.standard.is_empty();
    if (has_source_.exchange(has_source) != has_source)
        session_.check_settings();
}

// --- On "sound"

void sound_sender_t::begin() {
    int error = OPUS_OK;
    encoder_.reset(opus_encoder_create(48000, 2, OPUS_APPLICATION_AUDIO, &error));
    number_ = 0;
    if (!encoder_)
        log_write_l4(log_, "Could not create opus encoder.");
    set_level(level_);
}

void sound_sender_t::set_level(uint32_t level) {
    level_ = level;
    if (encoder_ && level > 0)
        opus_encoder_ctl(encoder_.get(), OPUS_SET_BITRATE(static_cast<int>(level * 511500 / 63 + 500)));
}

void sound_sender_t::on_sound(pulse_stream_t::samples_t frame) {
    const uint64_t now = monotonic_ms();
    if (!is_active_ || !encoder_ || goes_in_circles(now))
        return;
    last_ms_ = now;
    peer::sound_t record;
    if (!session_.has_room(record.channel())) // what waited for a thin line would be heard later and later
        return;
    record.number = number_++;
    record.frame = blob_alloc(most_bytes);
    const int32_t bytes = opus_encode(encoder_.get(),
                                      &frame.front().left,
                                      static_cast<int>(frame.size()),
                                      record.frame.writable(),
                                      most_bytes);
    if (bytes <= 0)
        return log_write_l4(log_, "a frame can't be coded: %i", bytes);
    record.frame.truncate(static_cast<uint32_t>(bytes));
    session_.send(record);
}

// Where both computers begin at once, that with the lower fingerprint goes on, and the other one's sound
// stops.
bool sound_sender_t::goes_in_circles(uint64_t now_ms) {
    const bool contains_his = source_->contains_sound_of(fingerprint_);
    const bool is_sounding = now_ms - last_ms_ < pause_ms;
    if (!std::exchange(contains_his_, contains_his))
        was_first_ = is_sounding && own_fingerprint_ < fingerprint_;
    return contains_his && !(was_first_ && is_sounding);
}

feature_maker_t sound_for_viewers(config_store_t& settings) {
    return [&settings, shared = std::make_shared<std::weak_ptr<sound_source_t>>()](
               feature_session_t& session) -> std::unique_ptr<session_feature_t> {
        std::shared_ptr<sound_source_t> source = shared->lock();
        if (!source)
            *shared = source = std::make_shared<sound_source_t>(settings);
        return source->pulse().is_installed() ? std::make_unique<sound_sender_t>(session, source) : nullptr;
    };
}

} // namespace app
