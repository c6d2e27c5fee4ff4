/*
 * Runs a byte queue in a circle over a vector. Writing takes its room from write_window, which
 * grows the storage first if it must and moves the write position; reading copies the unread
 * pieces and skips them. Equal positions mean empty, so one byte of the storage always stays free.
 */
#include "base/bytes/ring_buffer.h"

#include <algorithm>

#include "base/errors/exception.h"

namespace base {

namespace {

// With 10 bytes of storage, 5 from position 8 are the 2 at the end and the 3 at the front.
template <class T>
std::array<std::span<T>, 2> pieces(std::span<T> storage, size_t start, size_t n) {
    const size_t first = std::min(n, storage.size() - start);
    return {storage.subspan(start, first), storage.first(n - first)};
}

} // namespace

uint32_t ring_buffer_t::size() const {
    // Once wrapped, a write position of 100 and a read position of 4000 in 4096 bytes make 196.
    return static_cast<uint32_t>(write_ >= read_ ? write_ - read_ : write_ + storage_.size() - read_);
}

void ring_buffer_t::write(std::span<const uint8_t> bytes) {
    const auto [first, second] = write_window(bytes.size());
    std::ranges::copy(bytes.first(first.size()), first.begin());
    std::ranges::copy(bytes.last(second.size()), second.begin());
}

void ring_buffer_t::read(std::span<uint8_t> out, bool peek) {
    if (out.size() > size())
        throw invalid_argument_exception_t("size");
    const auto [first, second] = pieces<const uint8_t>(storage_, read_, out.size());
    std::ranges::copy(second, std::ranges::copy(first, out.begin()).out);
    if (!peek)
        skip(out.size());
}

void ring_buffer_t::skip(size_t n) {
    if (n > size())
        throw invalid_argument_exception_t("size");
    read_ = static_cast<uint32_t>((read_ + n) % storage_.size());
}

std::array<std::span<const uint8_t>, 2> ring_buffer_t::read_window() const {
    return pieces<const uint8_t>(storage_, read_, size());
}

std::array<std::span<uint8_t>, 2> ring_buffer_t::write_window(size_t n) {
    // Subtracting avoids a sum that a huge n could overflow.
    if (n >= max_capacity - size())
        throw out_of_memory_exception_t();
    size_t needed = storage_.size();
    // Also doubles when the bytes would fill the storage exactly, which would look empty.
    while (needed <= size() + n)
        needed *= 2;
    if (needed > storage_.size())
        resize(needed);

    const auto window = pieces<uint8_t>(storage_, write_, n);
    write_ = static_cast<uint32_t>((write_ + n) % storage_.size());
    return window;
}

void ring_buffer_t::resize(size_t capacity) {
    if (capacity > max_capacity)
        throw out_of_memory_exception_t();
    std::vector<uint8_t> storage(std::max<size_t>(capacity, min_capacity));
    const auto kept = static_cast<uint32_t>(std::min<size_t>(size(), storage.size() - 1));
    // Must run before the swap, as it copies out of the old storage.
    read(std::span(storage).first(kept));
    storage_.swap(storage);
    read_ = 0;
    write_ = kept;
}

} // namespace base
