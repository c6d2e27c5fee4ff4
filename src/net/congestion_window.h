#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <deque>
#include <limits>
#include <optional>

namespace vorlix {

// How much may be on its way to the other computer: what the line carries in its shortest round trip, and for
// a moment longer. So the line is full, and hardly anything waits in the queues of a router or a relay, where
// a key would wait behind it all. The system's own congestion control sees no further than the relay, and may
// fill a router's queue.
//
// Marks leave between the bytes, and the other computer answers them. There is no limit while it answers
// none.
class congestion_window_t {
public:
    using moment_t = std::chrono::steady_clock::time_point;

    // `sent` are all bytes that have left until now.
    bool wants_mark(uint64_t sent) const;
    void add_mark(uint64_t sent, moment_t now);
    // The answer: what was sent before the mark has arrived. `has_more`: something waits to be sent.
    void set_arrived(uint64_t mark, uint64_t sent, bool has_more, moment_t now);

    bool is_full(uint64_t sent); // until the next answer
    // What the line carries, in bytes a millisecond; 0 while nothing is known of it.
    double rate() const { return std::max(busy_rate(), burst_rate_.value_or(0)); }
    // How much may wait to leave, so that the line isn't idle before whoever sends has heard that there is
    // room.
    double wanted_reserve() const { return std::max(busy_rate() * reserve_ms, is_starting_ ? size_ : 0.0); }

private:
    using milliseconds_t = std::chrono::duration<double, std::milli>;
    static constexpr milliseconds_t never{std::numeric_limits<double>::max()};

    static constexpr double reserve_ms = 30;

    struct mark_t {
        uint64_t sent;
        moment_t at;
    };
    // About a round trip, behind which the size is chosen anew
    struct round_t {
        moment_t begin;
        moment_t sent_at; // what had arrived last by then
        uint64_t arrived = 0;
        milliseconds_t round_trip = never; // the shortest one in it
        bool was_full = false;
        bool is_busy = true; // there was always more to send
    };
    // Some seconds, whose best is remembered for as long again
    struct period_t {
        milliseconds_t round_trip = never;
        double rate = 0;
    };

    void end_round(moment_t now, milliseconds_t elapsed);
    void measure(double rate);
    double wanted_size(double rate);
    void end_period(moment_t now);
    double busy_rate() const { return std::max(now_.rate, before_.rate); } // 0 while it never was
    milliseconds_t shortest() const { return std::min(now_.round_trip, before_.round_trip); }
    milliseconds_t waited() const { return round_.round_trip - shortest(); } // on the way

    std::deque<mark_t> marks_; // not answered yet
    uint64_t last_mark_ = 0;
    uint64_t arrived_ = 0;
    moment_t last_answer_;
    uint32_t size_ = UINT32_MAX;
    round_t round_;
    bool is_starting_ = true; // the line has always carried more than before

    period_t now_, before_;
    // What a fast line has carried at once, until it has been busy. Many routers let a picture through and
    // far less of what follows, so that says nothing of how much may be on its way.
    std::optional<double> burst_rate_ = 0;
    moment_t period_begin_;
    bool is_draining_ = false;
    uint32_t unsettled_rounds_ = 0;  // until the answers tell of the new size
    uint32_t rounds_since_fall_ = 0; // 0 when it hasn't fallen in this period
};

} // namespace vorlix
