#include "channels/sound_buffer.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace app {

namespace {

// In milliseconds
constexpr double first_need = 30; // while nothing is known of the line: a frame, and the spare
constexpr double most_need = 200; // ten
constexpr double spare = 10;      // beyond what was needed: the next one may be a little later
constexpr double large = 50;      // a surplus that is cut out
constexpr double kept = 1000;     // while nobody takes anything
constexpr double period = 500;
constexpr double pause = 100;     // of silence, after which nothing is late
constexpr double fade = 2.5;      // where the sound breaks off, and goes on: a hard edge clicks
constexpr double blend = 5;       // from one side of a cut to the other
constexpr double search = 10;     // for a place where both sides are alike: a wave of 100 Hz
constexpr double settling = 2000; // in which a surplus goes, but for the limit of the speed
constexpr double most_change = 0.005;

// The value between two samples is made from eight on each side: a sinc with a Hann window, in 256 steps.
constexpr size_t reach = 8;
constexpr size_t steps = 256;
using taps_t = std::array<float, 2 * reach>;

std::array<taps_t, steps + 1> make_filter() {
    std::array<taps_t, steps + 1> filter;
    for (size_t step = 0; step <= steps; ++step) {
        std::array<double, 2 * reach> taps;
        double sum = 0;
        for (size_t i = 0; i < taps.size(); ++i) {
            const double x = static_cast<double>(i) - (reach - 1) - static_cast<double>(step) / steps;
            const double angle = std::numbers::pi * x;
            taps[i] = (x == 0 ? 1 : std::sin(angle) / angle) * (0.5 + 0.5 * std::cos(angle / reach));
            sum += taps[i];
        }
        for (size_t i = 0; i < taps.size(); ++i)
            filter[step][i] = static_cast<float>(taps[i] / sum);
    }
    return filter;
}

int16_t to_sample(float value) {
    return static_cast<int16_t>(std::lrint(std::clamp(value, -32768.0F, 32767.0F)));
}

} // namespace

sound_buffer_t::sound_buffer_t(uint32_t samples_per_second)
    : rate_(samples_per_second), waiting_(reach), place_(reach), last_need_(samples(first_need)) {}

void sound_buffer_t::put(std::span<const sound_sample_t> more, double now_ms) {
    last_put_ms_ = now_ms;
    const double since_take = samples(now_ms - last_take_ms_); // the loudspeaker is that much further
    learn(spare_level() - since_take);
    for (const sound_sample_t sample : more)
        waiting_.push_back({static_cast<float>(sample.left), static_cast<float>(sample.right)});
    learn(spare_level() - since_take);
    if (level() > samples(kept))
        cut(level() - samples(most_need));
}

void sound_buffer_t::take(std::span<sound_sample_t> out, double now_ms) {
    last_take_ms_ = now_ms;
    if (level() > samples(most_need + large)) { // after a stall of the line, or of the loudspeaker
        cut(level() - samples(most_need));
        forget(samples(most_need));
    } else if (state_ == state_t::plays && surplus() > samples(large)) {
        cut(surplus());
    }

    const double before = level();
    const auto count = static_cast<double>(out.size());
    const double after = spare_level() - count;
    if (state_ != state_t::plays && after >= 0 && after + samples(now_ms - last_put_ms_) >= need()) {
        state_ = state_t::plays;
        faded_in_ = 0;
    }
    const size_t played = state_ == state_t::plays ? play(out) : 0;
    std::ranges::fill(out.subspan(played), sound_sample_t());
    silent_ += out.size() - played;
    if (state_ == state_t::waits)
        return;
    learn(after);
    delay_ += count - (before - level());
    if (can_learn()) {
        in_newest_ += out.size();
        known_ += out.size();
    }
}

// How many samples it has played. What comes next may be too late for the next call, so there is always
// enough left to fade out.
size_t sound_buffer_t::play(std::span<sound_sample_t> out) {
    const double step = 1 + std::clamp(surplus() / samples(settling), -most_change, most_change);
    const double there = level() - reach;
    const double wanted = static_cast<double>(out.size()) * step;
    const bool breaks_off = there < wanted + samples(fade);
    const double end = place_ + std::min(there, wanted);
    size_t count = 0;
    for (; count < out.size() && place_ < end; ++count, place_ += step) {
        double gain = std::min(1.0, ++faded_in_ / samples(fade));
        if (breaks_off)
            gain = std::min(gain, (end - place_) / samples(fade));
        const value_t value = value_at(place_);
        out[count] = {to_sample(value.left * static_cast<float>(gain)),
                      to_sample(value.right * static_cast<float>(gain))};
        silent_ = out[count].is_silent() ? silent_ + 1 : 0;
    }
    const auto done = static_cast<std::ptrdiff_t>(place_) - static_cast<std::ptrdiff_t>(reach);
    waiting_.erase(waiting_.begin(), waiting_.begin() + done);
    place_ -= static_cast<double>(done);
    if (breaks_off) {
        state_ = is_silent() ? state_t::waits : state_t::is_late;
        if (is_silent())
            forget(need());
    }
    return count;
}

sound_buffer_t::value_t sound_buffer_t::value_at(double place) const {
    static const auto filter = make_filter();
    const auto whole = static_cast<size_t>(place);
    const double step = (place - static_cast<double>(whole)) * steps;
    const auto row = static_cast<size_t>(step);
    const auto part = static_cast<float>(step - static_cast<double>(row));
    const taps_t &low = filter[row], &high = filter[row + 1];
    const value_t* const first = &waiting_[whole + 1 - reach];
    value_t value;
    for (size_t i = 0; i < low.size(); ++i) {
        const float tap = low[i] + (high[i] - low[i]) * part;
        value.left += first[i].left * tap;
        value.right += first[i].right * tap;
    }
    return value;
}

// --- How much has to wait

// Nothing of the line from a silence: it may end without a word, and then all that waited is played.
bool sound_buffer_t::can_learn() const {
    return state_ == state_t::is_late || (state_ == state_t::plays && !is_silent());
}

void sound_buffer_t::learn(double left) {
    if (!can_learn())
        return;
    if (static_cast<double>(in_newest_) >= samples(period)) {
        std::shift_right(periods_.begin(), periods_.end(), 1);
        periods_.front() = {};
        in_newest_ = 0;
    }
    periods_.front().least = std::min(periods_.front().least, left - delay_);
    periods_.front().most = std::max(periods_.front().most, left - delay_);
}

void sound_buffer_t::forget(double need) {
    last_need_ = need;
    periods_ = {};
    in_newest_ = known_ = 0;
    delay_ = 0;
}

sound_buffer_t::period_t sound_buffer_t::seen() const {
    period_t all;
    for (const period_t& each : periods_)
        all = {std::min(all.least, each.least), std::max(all.most, each.most)};
    return all;
}

bool sound_buffer_t::has_seen_enough() const {
    return static_cast<double>(known_) >= samples(period) * static_cast<double>(periods_.size());
}

double sound_buffer_t::need() const {
    const period_t all = seen();
    const double varied = known_ > 0 ? all.most - all.least + samples(spare) : 0;
    return std::min(has_seen_enough() ? varied : std::max(varied, last_need_), samples(most_need));
}

bool sound_buffer_t::is_silent() const {
    return static_cast<double>(silent_) >= samples(pause);
}

double sound_buffer_t::spare_level() const {
    return level() - samples(fade) - reach;
}

double sound_buffer_t::surplus() const {
    if (known_ == 0)
        return 0;
    const double surplus = seen().least + delay_ - samples(spare);
    const bool is_certain = surplus > 0 ? has_seen_enough() : level() < samples(most_need);
    return is_certain ? surplus : 0;
}

// Takes that many samples away, or a little less: where both sides of the cut are most alike.
void sound_buffer_t::cut(double count) {
    const auto here = static_cast<size_t>(place_);
    const auto length = static_cast<size_t>(samples(blend));
    const auto most = static_cast<size_t>(count);
    if (most == 0 || here + most + length + reach > waiting_.size())
        return;
    const size_t least = std::max<size_t>(1, most - std::min(most, static_cast<size_t>(samples(search))));
    size_t best = most;
    float smallest = std::numeric_limits<float>::max();
    for (size_t gone = least; gone <= most; ++gone) {
        float difference = 0;
        for (size_t i = 0; i < length; ++i) {
            const value_t &old = waiting_[here + i], &next = waiting_[here + gone + i];
            difference += (old.left - next.left) * (old.left - next.left) +
                          (old.right - next.right) * (old.right - next.right);
        }
        if (difference < smallest) {
            smallest = difference;
            best = gone;
        }
    }
    for (size_t i = 0; i < length; ++i) {
        const value_t& old = waiting_[here + i];
        value_t& next = waiting_[here + best + i];
        const float part = static_cast<float>(i) / static_cast<float>(length);
        next = {old.left + (next.left - old.left) * part, old.right + (next.right - old.right) * part};
    }
    // What lies before the place is from the old side, too.
    const auto begin = waiting_.begin() + static_cast<std::ptrdiff_t>(here);
    waiting_.erase(begin, begin + static_cast<std::ptrdiff_t>(best));
    delay_ -= static_cast<double>(best);
}

} // namespace app
