#include "net/congestion_window.h"

#include <utility>

namespace vorlix {

namespace {

using milliseconds_t = std::chrono::duration<double, std::milli>;

constexpr uint32_t least_size = 4096, first_size = 32 << 10, most_size = 64 << 20;
constexpr uint32_t marks_in_window = 8;
constexpr uint32_t least_between_marks = 2048;

// What may wait on the way. With less the line would be idle whenever one end is late.
constexpr milliseconds_t wanted_queue{25};
constexpr milliseconds_t short_queue{10}; // the line may carry more
constexpr milliseconds_t long_queue{80};  // it carries less than before, or others fill it, too

constexpr milliseconds_t shortest_round{50}; // a router that lets several packets through at once says little
constexpr milliseconds_t shortest_period{2000};
constexpr double rounds_in_period = 20;
constexpr milliseconds_t least_pause{10}; // between the last answer and more bytes: the line waits for us
constexpr double fast_rate = 1500; // bytes a ms: a line that carries so much is never busy with a picture
constexpr milliseconds_t shortest_burst{20}; // of such a line
constexpr uint32_t settling_rounds = 4;      // after a queue was drained, or should have been

} // namespace

bool congestion_window_t::wants_mark(uint64_t sent) const {
    if (size_ == UINT32_MAX)
        return marks_.empty();
    return sent - last_mark_ >= std::max(size_ / marks_in_window, least_between_marks);
}

void congestion_window_t::add_mark(uint64_t sent, moment_t now) {
    round_.is_busy &= !marks_.empty() || now - last_answer_ < least_pause;
    marks_.push_back({sent, now});
    last_mark_ = sent;
}

bool congestion_window_t::is_full(uint64_t sent) {
    const bool is_full = sent - arrived_ >= size_;
    round_.was_full |= is_full;
    return is_full;
}

void congestion_window_t::set_arrived(uint64_t arrived, uint64_t sent, bool has_more, moment_t now) {
    const auto found = std::ranges::find(marks_, arrived, &mark_t::sent);
    if (found == marks_.end())
        return;
    const moment_t sent_at = found->at;
    const milliseconds_t round_trip = now - sent_at;
    marks_.erase(marks_.begin(), found + 1);
    arrived_ = arrived;
    last_answer_ = now;
    now_.round_trip = std::min(now_.round_trip, round_trip);
    round_.round_trip = std::min(round_.round_trip, round_trip);
    round_.is_busy &= has_more;

    // What waited for a lost packet arrives all at once, but no faster than it was sent.
    const milliseconds_t elapsed = std::max(now - round_.begin, sent_at - round_.sent_at);
    if (size_ == UINT32_MAX) {
        size_ = first_size;
        arrived_ = last_mark_ = sent; // what is on its way already has no marks
        period_begin_ = now;
    } else if (now - round_.begin < std::max(shortest_round, round_trip)) {
        const double burst =
            static_cast<double>(arrived_ - round_.arrived) / std::max(elapsed, shortest_burst).count();
        if (burst_rate_ && burst > fast_rate)
            burst_rate_ = std::max(*burst_rate_, burst);
        return;
    } else {
        end_round(now, elapsed);
    }
    round_ = {.begin = now, .sent_at = sent_at, .arrived = arrived_};
}

void congestion_window_t::end_round(moment_t now, milliseconds_t elapsed) {
    const double rate_before = busy_rate();
    measure(static_cast<double>(arrived_ - round_.arrived) / elapsed.count());
    is_starting_ &= waited() < short_queue || busy_rate() > 1.25 * rate_before;
    if (round_.is_busy && !is_starting_)
        burst_rate_.reset();
    double size = wanted_size(busy_rate());
    if (is_draining_) {
        end_period(now);
    } else if (round_.is_busy &&
               now - period_begin_ >= std::max(shortest_period, rounds_in_period * shortest())) {
        // For a moment nothing waits on the way, or that would pass for a part of it.
        is_draining_ = true;
        unsettled_rounds_ = settling_rounds;
        size = busy_rate() * (shortest() * 0.75 + milliseconds_t(2)).count();
    }
    size_ = static_cast<uint32_t>(std::clamp<double>(size, least_size, most_size));
}

void congestion_window_t::measure(double rate_now) {
    rounds_since_fall_ += rounds_since_fall_ > 0;
    if (round_.is_busy && waited() > long_queue && rounds_since_fall_ == 0) {
        rounds_since_fall_ = 1;
        now_.rate = before_.rate = 0;
    } else if (waited() > long_queue && rounds_since_fall_ == settling_rounds) {
        // It was no use: the way has become longer, or others fill that queue, and who always gives way to
        // them gets nothing.
        now_.round_trip = before_.round_trip = round_.round_trip;
        is_starting_ = true;
    }
    if (round_.is_busy || (busy_rate() > 0 && rate_now > busy_rate())) // else the line has waited for us
        now_.rate = std::max(now_.rate, rate_now);
}

double congestion_window_t::wanted_size(double rate) {
    const double size = rate * (shortest() + wanted_queue).count();
    unsettled_rounds_ -= unsettled_rounds_ > 0;
    if (round_.was_full && waited() < short_queue && unsettled_rounds_ == 0) {
        unsettled_rounds_ = is_starting_ ? 0 : 2;
        return std::max(size, size_ * (is_starting_ ? 2 : 1.25));
    }
    return round_.is_busy ? size : std::max<double>(size, size_);
}

void congestion_window_t::end_period(moment_t now) {
    is_draining_ = false;
    rounds_since_fall_ = 0;
    period_begin_ = now;
    before_.round_trip = std::exchange(now_.round_trip, never);
    if (now_.rate > 0)
        before_.rate = std::exchange(now_.rate, 0);
}

} // namespace vorlix
