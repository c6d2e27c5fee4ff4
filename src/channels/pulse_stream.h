#pragma once

#include <span>
#include <vector>

#include "channels/pulse.h"
#include "channels/sound_buffer.h"

namespace app {

// By this property of a stream that plays another computer's sound, its fingerprint, every process here knows
// whose sound it is.
constexpr const char* computer_property = "kelvane.computer";

// A stream to a loudspeaker or from a microphone, in stereo with 48000 samples a second. It finds its way to
// the device that is wanted whenever that, or the server, comes back. Where the user moves it in his mixer,
// it stays, until he chooses another device in the settings. It belongs to "sound".
class pulse_stream_t final : private pulse_t::user_t {
public:
    using samples_t = std::span<const sound_sample_t>;
    struct way_t {
        callable_t<string_t(const sound_devices_t&)> device; // by the settings; none: silence
        callable_t<void(samples_t)> hear = {};               // a stream has one of these two
        callable_t<void(std::span<sound_sample_t>)> play = {};
        callable_t<string_t()> fingerprint = {}; // of the computer whose sound is played
    };
    pulse_stream_t(pulse_t& pulse, way_t way);
    ~pulse_stream_t();

    // None of these is for `hear` or `play`.
    void set_open(bool on); // at first it is closed
    void choose_again();    // the settings have changed

    const string_t& place() const { return place_; } // the device; none while there is no stream

private:
    void on_devices() override { settle(false); }
    void settle(bool is_chosen);
    bool is_good() const;
    bool is_microphone(const string_t& device) const;
    void open(const string_t& device);
    void close();
    void on_state();
    void on_moved();
    void read();
    void write(size_t bytes);

    const log_source_t log_{"sound"};
    pulse_t& pulse_;
    const pulse_library_t& library_;
    const way_t way_;
    pa_stream* stream_ = nullptr;
    bool is_wanted_ = false;
    string_t place_;
    string_t moved_to_;        // by the user
    bool keeps_awake_ = false; // its device, though nobody else uses that
    bool is_moving_ = false;   // nobody knows yet whether it may hear what is there
    std::vector<sound_sample_t> played_;
};

} // namespace app
