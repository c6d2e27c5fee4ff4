#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "base/names.h"

namespace app {

struct sound_sample_t {
    int16_t left = 0, right = 0;

    bool is_silent() const { return left > -8 && left < 8 && right > -8 && right < 8; } // below -72 dB
};

// What has come over a line, and isn't played yet. It knows neither clock nor sound server.
//
//   buffer.put(decoded, now);      whenever something comes
//   buffer.take(wanted, now);      whenever the loudspeaker needs more: silence where nothing has come
//
// As much waits as the line has needed in the last seconds, 200 ms at most. A little more or less, as no two
// clocks agree, is made up for by playing up to 0.5 % faster or slower, which nobody hears; a large surplus
// is cut out at once. Where something comes late all the same, the last moment is played again. Only a short
// sound that has ended before the loudspeaker is awake waits as a whole.
class sound_buffer_t {
public:
    explicit sound_buffer_t(uint32_t samples_per_second = 48000);

    void put(std::span<const sound_sample_t> samples, double now_ms);
    void take(std::span<sound_sample_t> samples, double now_ms);
    // What comes next follows on a pause that was wanted, and not on a stall of the line.
    void begin_anew();

    double waiting_ms() const { return level() * 1000 / rate_; }

private:
    struct value_t {
        float left = 0, right = 0;
    };
    // Between what bounds the waiting samples have been for half a second, and would have been without what
    // has since made the sound later: that is `delay_`.
    struct period_t {
        double least = std::numeric_limits<double>::max();
        double most = std::numeric_limits<double>::lowest();
    };
    enum class state_t { waits, plays, is_late }; // it waits for a sound to begin, or for the rest of one

    double samples(double ms) const { return ms * rate_ / 1000; }
    double level() const { return static_cast<double>(waiting_.size()) - place_; }
    bool is_silent() const;     // for a while
    double spare_level() const; // that can be played before it has to fade out
    period_t seen() const;
    bool has_seen_enough() const;
    double need() const;    // that a sound can begin
    double surplus() const; // below 0 where too little waits
    bool can_learn() const;
    void learn(double left);
    void forget(double need);
    void cut(double count);
    double jump(double least, double most);
    size_t play(std::span<sound_sample_t> out);
    value_t value_at(double place) const;

    double rate_;
    std::vector<value_t> waiting_; // and a little of what was played, for value_at()
    double place_;                 // in it, of what is played next
    state_t state_ = state_t::waits;
    double last_put_ms_ = 0, last_take_ms_ = 0;
    double played_ = 0;   // since the sound has begun
    double repeated_ = 0; // since something has come
    uint64_t silent_ = 0;
    uint64_t silent_behind_ = 0; // samples that have come last
    bool is_whole_ = false;      // what waits: a sound that has ended before the loudspeaker was awake

    std::array<period_t, 10> periods_; // the newest first
    size_t in_newest_ = 0;             // samples taken
    size_t known_ = 0;                 // in all, since it has forgotten the earlier ones
    double delay_ = 0;
    double last_need_; // counts, too, but less with each period
};

} // namespace app
