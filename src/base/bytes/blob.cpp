#include "base/bytes/blob.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "base/errors/exception.h"

namespace base {

blob_t::blob_t(std::span<const uint8_t> bytes) {
    if (bytes.size() > UINT32_MAX)
        throw out_of_memory_exception_t();
    *this = blob_alloc(static_cast<uint32_t>(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), writable());
}

void blob_t::wipe() {
    if (block_)
        explicit_bzero(block_.get(), block_size_);
}

blob_t blob_t::slice(uint32_t start, uint32_t count) const {
    blob_t window = *this;
    start = std::min(start, size_);
    window.offset_ += start;
    window.size_ = std::min(count, size_ - start);
    return window;
}

bool operator==(const blob_t& a, const blob_t& b) {
    return a.is_set() == b.is_set() && std::ranges::equal(a.bytes(), b.bytes());
}

blob_t blob_alloc(uint32_t size) {
    blob_t blob;
    try {
        blob.block_ = std::make_shared_for_overwrite<uint8_t[]>(size);
    } catch (const std::bad_alloc&) {
        throw out_of_memory_exception_t();
    }
    blob.block_size_ = blob.size_ = size;
    return blob;
}

blob_t blob_concat(std::span<const blob_t> parts) {
    uint64_t size = 0;
    for (const blob_t& part : parts)
        size += part.size();
    if (size > UINT32_MAX)
        throw out_of_memory_exception_t();
    blob_t whole = blob_alloc(static_cast<uint32_t>(size));
    uint8_t* end = whole.writable();
    for (const blob_t& part : parts)
        end = std::ranges::copy(part.bytes(), end).out;
    return whole;
}

blob_t blob_concat(std::initializer_list<blob_t> parts) {
    return blob_concat(std::span(parts.begin(), parts.size()));
}

} // namespace base
