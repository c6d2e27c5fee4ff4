/*
 * Finds room in the byte buffer and moves its contents between owners. An append reserves, copies
 * and commits; only when the room behind the unread bytes is too short does make_room() shift them
 * to the front or move them to a larger block.
 */
#include "base/bytes/fifo.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "base/errors/exception.h"

namespace base {

byte_fifo_t::byte_fifo_t(uint32_t capacity) : data_(new uint8_t[capacity]), capacity_(capacity) {}

byte_fifo_t& byte_fifo_t::operator=(byte_fifo_t&& other) noexcept {
    // The temporary takes the other's block and leaves with the old one, which it frees. Moving a
    // buffer onto itself keeps its bytes.
    byte_fifo_t(std::move(other)).swap(*this);
    return *this;
}

void byte_fifo_t::swap(byte_fifo_t& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(capacity_, other.capacity_);
    std::swap(start_, other.start_);
    std::swap(end_, other.end_);
}

uint8_t* byte_fifo_t::make_room(size_t n) {
    const uint32_t unread = size();
    // Subtracting can't wrap, whereas unread + n could.
    if (n > max_capacity - unread) // n may be a length that a peer sent
        throw out_of_memory_exception_t();

    if (unread + n > capacity_) {
        // Capacity is 0 after a move, and doubling 0 would never end.
        size_t grown = capacity_ ? capacity_ : initial_capacity;
        while (grown < unread + n)
            grown *= 2;
        // Doubling may overshoot the maximum, but the check above ensures that the maximum is
        // enough.
        grown = std::min<size_t>(grown, max_capacity);

        std::unique_ptr<uint8_t[]> larger(new (std::nothrow) uint8_t[grown]);
        if (!larger)
            throw out_of_memory_exception_t();
        std::copy_n(data_.get() + start_, unread, larger.get());
        data_ = std::move(larger);
        capacity_ = static_cast<uint32_t>(grown);
    } else {
        // The old and new places may overlap, which memcpy doesn't allow.
        std::memmove(data_.get(), data_.get() + start_, unread);
    }
    start_ = 0;
    end_ = unread;
    return data_.get() + end_;
}

void byte_fifo_t::append(std::span<const uint8_t> bytes) {
    std::copy(bytes.begin(), bytes.end(), reserve(bytes.size()));
    commit(static_cast<uint32_t>(bytes.size()));
}

uint32_t byte_fifo_t::set_size(uint32_t n) {
    // n counts from start_, not from the front of the block.
    assert(n <= capacity_ - start_);
    return std::exchange(end_, start_ + n) - start_;
}

} // namespace base
