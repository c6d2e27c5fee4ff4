#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace base {

// The growable first-in, first-out byte buffer on which records are built and in which received
// streams collect.
//
//   0            start           end         capacity
//   |  consumed  |  unread bytes  |   room   |
//
// It is not a ring: the unread bytes always lie in one piece, so they can go to a parser, a codec or
// a system call without a copy. Pointers and spans into it hold until the next call that adds bytes.
class byte_fifo_t {
public:
    static constexpr uint32_t initial_capacity = 4096;
    static constexpr uint32_t max_capacity = 1u << 31;

    explicit byte_fifo_t(uint32_t capacity = initial_capacity);
    byte_fifo_t(byte_fifo_t&& other) noexcept { swap(other); } // which is left empty and usable
    byte_fifo_t& operator=(byte_fifo_t&& other) noexcept;
    void swap(byte_fifo_t& other) noexcept;

    uint32_t size() const { return end_ - start_; }
    bool is_empty() const { return start_ == end_; }
    std::span<const uint8_t> unread() const { return {data_.get() + start_, size()}; }

    // Room for n more bytes behind the unread ones; commit() then makes the bytes written there unread.
    // Past max_capacity it raises out_of_memory_exception_t and leaves the buffer as it was.
    uint8_t* reserve(size_t n) { return n <= capacity_ - end_ ? data_.get() + end_ : make_room(n); }
    void commit(uint32_t n) {
        assert(n <= capacity_ - end_);
        end_ += n;
    }

    void append(std::span<const uint8_t> bytes);
    void consume(uint32_t n) {
        assert(n <= size());
        start_ += n;
    }

    // Moves the tail and returns the old size. A length word is patched in front of a finished body by
    // setting the size back to it, writing it again, and setting the size forward.
    uint32_t set_size(uint32_t n);

private:
    uint8_t* make_room(size_t n);

    std::unique_ptr<uint8_t[]> data_;
    uint32_t capacity_ = 0;
    uint32_t start_ = 0;
    uint32_t end_ = 0;
};

} // namespace base
