#pragma once

#include <atomic>
#include <limits>

#include "base/system/clocks.h"
#include "channels/pulse_stream.h"
#include "channels/sound_record.h"
#include "feature/session_feature.h"

struct OpusDecoder;

namespace app {

// Lets the viewer hear the other computer, where he wants to. The choice is stored for each computer.
class sound_receiver_t final : public session_feature_t {
public:
    sound_receiver_t(feature_session_t& session, std::shared_ptr<pulse_t> pulse);
    ~sound_receiver_t() override;
    bool can_play() const { return pulse_->is_installed() && may_play_.get(); } // any session; on any thread

private:
    std::vector<record_handler_t> peer_handlers() override;
    void set_active(bool on) override;
    std::optional<bool> choice(permission_id_t permission) const override;
    void choose(permission_id_t permission, bool on) override;
    bool can_choose(permission_id_t permission) const override {
        return permission != permission_id_t::audio || !mode_.is_fixed();
    }
    bool is_for_recordings() const override { return true; }
    bool is_wanted() const { return can_play() && mode_.get() != 0; }

    void on_sound(const ref_ptr<peer::sound_t>& record);
    void on_control(const ref_ptr<peer::stream_control_t>& record);
    void begin();
    void decode(const blob_t& frame);
    void play(std::span<sound_sample_t> samples);
    bool is_silent() const; // for a while
    double now_ms() const { return static_cast<double>(clock_.elapsed()) / 1000; }

    const log_source_t log_{"sound"};
    feature_session_t& session_;
    const std::shared_ptr<pulse_t> pulse_;
    const stopwatch_t clock_;
    std::atomic<uint32_t> waiting_frames_ = 0; // for "sound"

    // Only for "sound"
    std::unique_ptr<OpusDecoder, void (*)(OpusDecoder*)> decoder_;
    sound_buffer_t buffer_;
    double last_put_ms_ = 0;
    double last_heard_ms_ = std::numeric_limits<double>::lowest(); // when something came that can be heard
    bool is_paused_ = false;
    std::unique_ptr<pulse_stream_t> stream_; // open while something sounds

    msg_port_t port_; // to "sound"
    peer_setting_t<uint32_t> mode_;
    setting_t<bool> may_play_;
    setting_t<string_t> device_;
};

// For a process that sees others: all of its sessions share one connection to the sound server.
feature_maker_t sound_of_hosts();

} // namespace app
