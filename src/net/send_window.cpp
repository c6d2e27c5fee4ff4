#include "net/send_window.h"

#include <algorithm>

namespace vorlix {

namespace {

constexpr uint32_t blocks_per_window = 6; // a key waits for the one that is leaving
constexpr uint32_t min_block_size = 2048; // bytes: below it, the heads of packets and records count

// Only a row of full blocks tells what the line carries: between others it has waited for us.
constexpr double full_part = 0.9;         // of a block, as a record's end may leave a rest
constexpr uint32_t measured_blocks = 20;  // so that one late block doesn't decide
constexpr double worthwhile_gain = 1.025; // what a level must have brought, beyond chance, to try the next

} // namespace

uint32_t send_window_t::size() const {
    if (measured_size_ <= 0 || is_fixed_)
        return (level_ + 1) * bytes_per_level;
    return static_cast<uint32_t>(
        std::clamp<double>(measured_size_, bytes_per_level, (max_level + 1) * bytes_per_level));
}

uint32_t send_window_t::block_size() const {
    return std::max(size() / blocks_per_window, min_block_size);
}

uint32_t send_window_t::set_level(int32_t level) {
    const uint32_t old = level_;
    is_fixed_ = level >= 0;
    change_level(is_fixed_ ? std::min<uint32_t>(level, max_level) : level_);
    return old;
}

void send_window_t::change_level(uint32_t level) {
    level_ = level;
    full_blocks_ = 0;
}

bool send_window_t::add_sent(uint32_t bytes, moment_t now) {
    if (is_fixed_ || bytes < full_part * block_size()) {
        full_blocks_ = 0;
        return false;
    }
    if (full_blocks_++ == 0)
        first_full_block_ = now;
    const uint32_t since_first = full_blocks_ - 1;
    const std::chrono::duration<double, std::milli> elapsed = now - first_full_block_;
    if (since_first < measured_blocks || elapsed.count() <= 0)
        return false;

    throughput_ = block_size() * since_first / elapsed.count();
    best_throughput_[level_] = std::max(best_throughput_[level_], throughput_);
    if (level_ == max_level || (level_ > 0 && throughput_ < worthwhile_gain * best_throughput_[level_ - 1]))
        return false;
    change_level(level_ + 1);
    return true;
}

} // namespace vorlix
