#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>

#include "base/text/string.h"

namespace base {

// A shared block of bytes, or a window of one. Copies and slices refer to the same bytes and cost no copy, so
// whoever allocated a block fills it before anyone else gets it; from then on it only is read.
//
// "No block" differs from a block of 0 bytes, as null differs from an empty text.
class blob_t {
public:
    blob_t() = default;
    explicit blob_t(std::span<const uint8_t> bytes); // a block of its own with these bytes

    bool is_set() const { return block_ != nullptr; }
    uint32_t size() const { return size_; }
    bool is_empty() const { return size_ == 0; }
    const uint8_t* data() const { return block_.get() + offset_; }
    std::span<const uint8_t> bytes() const { return {data(), size_}; }
    operator std::span<const uint8_t>() const { return bytes(); }

    uint8_t* writable() { return block_.get() + offset_; } // for its first owner only
    void truncate(uint32_t n) { size_ = n < size_ ? n : size_; }
    void reset() { *this = {}; }
    void wipe(); // overwrites the whole block, beyond this window too

    // Positions and counts are cut to the window.
    blob_t slice_from(uint32_t start) const { return slice(start, size_); }
    blob_t slice(uint32_t start, uint32_t count) const;

    // Both without a block, or both with one and the same bytes.
    friend bool operator==(const blob_t& a, const blob_t& b);

private:
    friend blob_t blob_alloc(uint32_t size);

    std::shared_ptr<uint8_t[]> block_;
    uint32_t block_size_ = 0;
    uint32_t offset_ = 0;
    uint32_t size_ = 0;
};

blob_t blob_alloc(uint32_t size); // the bytes are not initialised; raises out_of_memory_exception_t
blob_t blob_concat(std::span<const blob_t> parts);
blob_t blob_concat(std::initializer_list<blob_t> parts);

inline std::span<const uint8_t> bytes_of(char_view_t text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline char_view_t text_of(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Walks a block in pieces: for (chunk_iterator_t it(blob, 16, false); it.valid(); it.next())
// use(it.current());
class chunk_iterator_t {
public:
    chunk_iterator_t(blob_t source, uint32_t chunk_size, bool whole_chunks_only)
        : source_(std::move(source)), chunk_size_(chunk_size), whole_chunks_only_(whole_chunks_only) {}

    bool valid() const {
        return position_ < source_.size() &&
               (!whole_chunks_only_ || source_.size() - position_ >= chunk_size_);
    }
    blob_t current() const { return source_.slice(position_, chunk_size_); }
    void next() {
        position_ += chunk_size_ < source_.size() - position_ ? chunk_size_ : source_.size() - position_;
    }

private:
    blob_t source_;
    uint32_t chunk_size_;
    bool whole_chunks_only_;
    uint32_t position_ = 0;
};

} // namespace base
