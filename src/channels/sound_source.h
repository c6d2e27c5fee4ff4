#pragma once

#include "channels/pulse_stream.h"
#include "config/setting.h"

namespace app {

// What viewers hear of this computer: one recording for all of them, of what it plays, or of the device that
// its user has chosen. It runs while somebody listens, in frames of 20 ms.
class sound_source_t final : private pulse_t::user_t {
public:
    class listener_t {
    public:
        // Nothing comes any more once it has been silent for half a second.
        virtual void on_sound(pulse_stream_t::samples_t frame) = 0;

    protected:
        ~listener_t() = default;
    };

    explicit sound_source_t(config_store_t& settings);
    ~sound_source_t();

    pulse_t& pulse() { return pulse_; }

    // Only on "sound"
    void add(listener_t& listener);
    void remove(listener_t& listener);
    // Whether what is recorded contains the sound that this computer plays for its user from that other one.
    bool contains_sound_of(const string_t& fingerprint) const;

private:
    string_t choose(const sound_devices_t& devices) const;
    void choose_again();
    void hear(pulse_stream_t::samples_t samples);
    void on_devices() override;
    void tell();

    pulse_t pulse_;
    std::unique_ptr<pulse_stream_t> recording_;
    std::vector<listener_t*> listeners_;
    std::vector<sound_sample_t> frame_;
    // The beginning of a sound waits until the server has told what is being played: only then it is known
    // whether it has come from a viewer himself.
    std::vector<std::vector<sound_sample_t>> waiting_;
    bool is_asking_ = false;
    static constexpr uint32_t most_silent_frames = 25; // with which a sound dies away at the other end
    uint32_t silent_frames_ = most_silent_frames;

    msg_port_t port_{pulse_};
    setting_t<bool> hears_output_;
    setting_t<string_t> output_, source_;
};

} // namespace app
