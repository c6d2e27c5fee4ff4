#pragma once

#include <array>
#include <chrono>
#include <cstdint>

namespace vorlix {

// How much may wait for a line, and how much leaves at once: the more the line carries, the more. Too little
// leaves the line idle, and too much delays what is urgent. Both follow from what congestion_window_t
// measures. With a peer who doesn't help to measure, they follow from a level, which rises for as long as the
// line carries more because of that.
class send_window_t {
public:
    using moment_t = std::chrono::steady_clock::time_point;

    static constexpr uint32_t max_level = 31;

    // A fixed level from 0 to 31; a negative one lets it rise again, from where it is. Returns the one
    // before.
    uint32_t set_level(int32_t level);
    // So many bytes have left at this moment. True when that has raised the level.
    bool add_sent(uint32_t bytes, moment_t now);

    // What congestion_window_t has found out takes the place of the level: how much is to wait, and how much
    // arrives in a millisecond.
    void set_measured(double size, double rate) {
        measured_size_ = size;
        measured_rate_ = rate;
    }

    uint32_t level() const { return level_; }
    uint32_t size() const;
    uint32_t block_size() const;
    uint32_t lower_mark() const { return size() * 2 / 3; } // with less queued, more is wanted
    uint32_t upper_mark() const { return size() * 4 / 3; } // and with more, no more
    // Bytes in a millisecond, as last measured
    double throughput() const { return measured_rate_ > 0 ? measured_rate_ : throughput_; }

private:
    static constexpr uint32_t bytes_per_level = 8192;

    void change_level(uint32_t level);

    uint32_t level_ = 0;
    double measured_size_ = 0, measured_rate_ = 0;
    bool is_fixed_ = false;
    uint32_t full_blocks_ = 0; // sent in a row
    moment_t first_full_block_;
    double throughput_ = 0;
    std::array<double, max_level + 1> best_throughput_ = {}; // at each level
};

} // namespace vorlix
