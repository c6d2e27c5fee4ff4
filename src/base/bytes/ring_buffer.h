#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace base {

// A growable first-in, first-out buffer that uses its storage in circles, for streams such as sound: what it
// holds is moved only when it grows, and lies in up to two pieces.
//
//   0            write         read           capacity
//   |  unread: 2  |    room     |  unread: 1  |
class ring_buffer_t {
public:
    static constexpr uint32_t min_capacity = 4096;
    static constexpr uint32_t max_capacity = 1u << 31;

    uint32_t size() const;
    bool is_empty() const { return read_ == write_; }
    void clear() { read_ = write_ = 0; }

    void write(std::span<const uint8_t> bytes);
    void read(std::span<uint8_t> out, bool peek = false); // more than there is raises "size"
    void skip(size_t n);

    // The unread bytes, and room for n more that count as unread at once, both in order.
    std::array<std::span<const uint8_t>, 2> read_window() const;
    std::array<std::span<uint8_t>, 2> write_window(size_t n);

    // Keeps the oldest bytes, as many as fit while one byte stays free.
    void resize(size_t capacity);

private:
    std::vector<uint8_t> storage_ = std::vector<uint8_t>(min_capacity);
    uint32_t read_ = 0;
    uint32_t write_ = 0;
};

} // namespace base
