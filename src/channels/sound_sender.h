#pragma once

#include <atomic>

#include "channels/sound_source.h"
#include "display/link_quality_tuner.h"
#include "feature/session_feature.h"

struct OpusEncoder;

namespace app {

// Lets one viewer hear this computer, as well as his line can carry it. With two computers whose users see
// each other, it sends nobody his own sound back.
class sound_sender_t final : public session_feature_t,
                             private sound_source_t::listener_t,
                             private pulse_t::user_t {
public:
    sound_sender_t(feature_session_t& session, std::shared_ptr<sound_source_t> source);
    ~sound_sender_t() override;

private:
    std::vector<record_handler_t> service_handlers() override;
    void set_active(bool on) override;
    bool offers(permission_id_t permission) const override;
    std::optional<answer_t> on_command(session_command_t command, int32_t argument) override;

    void on_devices() override;
    void on_sound(pulse_stream_t::samples_t frame) override;
    bool goes_in_circles(uint64_t now_ms);
    void begin();
    void set_level(uint32_t level);

    const log_source_t log_{"sound"};
    feature_session_t& session_;
    const std::shared_ptr<sound_source_t> source_;
    const string_t own_fingerprint_;
    const bool is_adaptive_;
    std::atomic<bool> is_active_ = false;
    std::atomic<bool> has_source_ = false;
    std::atomic<bool> is_own_computer_ = false;

    // Only for "sound"
    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> encoder_;
    uint32_t level_ = 0; // 0: as Opus thinks best
    uint8_t number_ = 0;
    string_t fingerprint_; // the viewer's
    uint64_t last_ms_ = 0; // when a frame was sent
    bool contains_his_ = false;
    bool was_first_ = false;

    msg_port_t port_; // to "sound"
    link_quality_tuner_t tuner_;
    setting_t<bool> may_send_;
    setting_t<uint32_t> mode_;
};

// For a process that is seen: all of its sessions share one recording. While it has none, it leaves the sound
// server alone.
feature_maker_t sound_for_viewers(config_store_t& settings);

} // namespace app
