#include "channels/sound_buffer.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace app {

namespace {

// In milliseconds
constexpr double first_need = 30; // while nothing is known of the line: a frame, and the spare
constexpr double most_need = 200; // ten
constexpr double spare = 10;      // beyond what was needed: the next one may be a little later
constexpr double large = 50;      // a surplus that is cut out
constexpr double kept = 1000;     // while nobody takes anything
constexpr double period = 500;
constexpr double pause = 100;         // of silence, after which nothing is late
constexpr double fade = 2.5;          // where the sound breaks off, and goes on: a hard edge clicks
constexpr double blend = 5;           // from what is played to another place
constexpr double search = 10;         // for one that is alike: a wave of 100 Hz
constexpr double repeated = 20;       // at least, where the next frame is late
constexpr double most_repeated = 100; // before it falls silent
constexpr double settling = 2000;     // in which a surplus goes, but for the limit of the speed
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
    for (const sound_sample_t sample : more)
        silent_behind_ = sample.is_silent() ? silent_behind_ + 1 : 0;
    const bool is_asleep = now_ms - last_take_ms_ > large && level() > samples(most_need);
    const auto count = static_cast<double>(more.size());
    const bool has_ended = static_cast<double>(silent_behind_) - count >= samples(pause); // before these
    const bool was_whole = std::exchange(is_whole_, has_ended && (is_whole_ || is_asleep));
    if (is_whole_)
        return;                 // nobody misses the silence behind it
    if (was_whole && is_asleep) // nobody has heard it, and it would hold up the next one
        cut(level());

    last_put_ms_ = now_ms;
    repeated_ = 0;
    const double since_take = samples(now_ms - last_take_ms_); // the loudspeaker is that much further
    learn(spare_level() - since_take);
    for (const sound_sample_t sample : more)
        waiting_.push_back({static_cast<float>(sample.left), static_cast<float>(sample.right)});
    learn(spare_level() - since_take);
    if (level() > samples(kept))
        cut(level() - samples(most_need));
}

void sound_buffer_t::take(std::span<sound_sample_t> out, double now_ms) {
    const bool was_away = now_ms - std::exchange(last_take_ms_, now_ms) > large; // or it is opened only now
    if (level() > samples(most_need + large) && !is_whole_) { // after a stall of line or loudspeaker
        cut(level() - samples(most_need));
        forget(was_away ? need() : samples(most_need));
    } else if (state_ == state_t::plays && surplus() > samples(large)) {
        cut(surplus());
    }

    const double before = level();
    const auto count = static_cast<double>(out.size());
    const double after = spare_level() - count;
    if (state_ != state_t::plays && after >= 0 && after + samples(now_ms - last_put_ms_) >= need()) {
        state_ = state_t::plays;
        played_ = 0;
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

void sound_buffer_t::begin_anew() {
    const double need = last_need_;
    *this = sound_buffer_t(static_cast<uint32_t>(rate_));
    last_need_ = need;
}

// How many samples it has played. While the next ones are late, it repeats the last ones: a word that is a
// little longer is better than one with a gap. What comes next may be too late for the next call, so there is
// always enough left to repeat some, or to fade out.
size_t sound_buffer_t::play(std::span<sound_sample_t> out) {
    const double step = 1 + std::clamp(surplus() / samples(settling), -most_change, most_change);
    const double wanted = static_cast<double>(out.size()) * step;
    const bool may_repeat = !is_silent() && played_ >= samples(repeated + search);
    const double there = level() - reach + (may_repeat ? samples(most_repeated) - repeated_ : 0);
    const bool breaks_off = there < wanted + samples(blend);
    size_t count = 0;
    for (double left = std::min(there, wanted); count < out.size() && left > 0; ++count, left -= step) {
        if (may_repeat && spare_level() < step && repeated_ < samples(most_repeated))
            repeated_ -= jump(-samples(repeated + search), -samples(repeated));
        double gain = std::min(1.0, ++played_ / samples(fade));
        if (breaks_off)
            gain = std::min(gain, left / samples(fade));
        const value_t value = value_at(place_);
        out[count] = {to_sample(value.left * static_cast<float>(gain)),
                      to_sample(value.right * static_cast<float>(gain))};
        silent_ = out[count].is_silent() ? silent_ + 1 : 0;
        place_ += step;
    }
    if (const double done = std::floor(place_ - reach - samples(repeated + search)); done > 0) {
        waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<std::ptrdiff_t>(done));
        place_ -= done;
    }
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

// Nothing of the line from a silence: it may end without a word, and then all that waited is played. So is a
// whole sound, behind which nothing is put.
bool sound_buffer_t::can_learn() const {
    return !is_whole_ && (state_ == state_t::is_late || (state_ == state_t::plays && !is_silent()));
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

// What was needed before counts less and less: short sounds, too, forget a stall in the end.
double sound_buffer_t::need() const {
    const period_t all = seen();
    const double varied = known_ > 0 ? all.most - all.least + samples(spare) : 0;
    const double known = static_cast<double>(known_) / samples(period) / static_cast<double>(periods_.size());
    const double old = std::max(0.0, last_need_ - varied) * std::max(0.0, 1 - known);
    return std::min(varied + old, samples(most_need));
}

bool sound_buffer_t::is_silent() const {
    return static_cast<double>(silent_) >= samples(pause);
}

double sound_buffer_t::spare_level() const {
    return level() - samples(blend) - reach;
}

double sound_buffer_t::surplus() const {
    if (known_ == 0)
        return 0;
    const double surplus = seen().least + delay_ - samples(spare);
    const bool is_certain = surplus > 0 ? has_seen_enough() : level() < samples(most_need);
    return is_certain ? surplus : 0;
}

void sound_buffer_t::cut(double count) {
    const double most = std::min(count, spare_level());
    if (most > samples(search))
        delay_ -= jump(most - samples(search), most);
}

// Goes on at another place, so many samples ahead: at the one that is most like what would come here. Below 0
// it repeats what lies between. Returns how far it was.
double sound_buffer_t::jump(double least, double most) {
    const auto here = static_cast<std::ptrdiff_t>(place_);
    const auto length = static_cast<std::ptrdiff_t>(samples(blend));
    const auto old = waiting_.begin() + here;
    auto next = old;
    float smallest = std::numeric_limits<float>::max();
    for (auto to = old + std::lround(least), end = old + std::lround(most); to <= end; ++to) {
        float difference = 0;
        for (std::ptrdiff_t i = 0; i < length; ++i)
            difference += (old[i].left - to[i].left) * (old[i].left - to[i].left) +
                          (old[i].right - to[i].right) * (old[i].right - to[i].right);
        if (difference < smallest) {
            smallest = difference;
            next = to;
        }
    }
    std::vector<value_t> mixed(next, next + length);
    for (std::ptrdiff_t i = 0; i < length; ++i) {
        const float part = static_cast<float>(i) / static_cast<float>(length);
        mixed[i] = {old[i].left + (next[i].left - old[i].left) * part,
                    old[i].right + (next[i].right - old[i].right) * part};
    }
    const std::ptrdiff_t distance = next - old;
    if (distance > 0) {
        waiting_.erase(old, next);
    } else {
        const std::vector<value_t> again(next, old);
        waiting_.insert(old, again.begin(), again.end());
    }
    std::ranges::copy(mixed, waiting_.begin() + here);
    return static_cast<double>(distance);
}

} // namespace app
