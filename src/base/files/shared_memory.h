#pragma once

#include <cstddef>
#include <utility>

#include "base/errors/log.h"
#include "base/threads/waitable.h"

namespace base {

// Memory that two processes share:
//
//   const fd_handle_t descriptor = memory.create(4096);    one makes it, and passes the descriptor over a
//   socket memory.open(descriptor);                               to the other
//
// It has no name, so nobody else finds it. And it is sealed: whoever maps memory that others can cut short is
// killed when he reaches for what is gone. Still, the other process may write to all of it at any time.
class shared_memory_t {
public:
    shared_memory_t() = default;
    shared_memory_t(shared_memory_t&& other) noexcept { swap(other); }
    shared_memory_t& operator=(shared_memory_t&& other) noexcept {
        shared_memory_t(std::move(other)).swap(*this);
        return *this;
    }
    ~shared_memory_t();

    // Both replace what was mapped before, and leave nothing mapped when they fail.
    fd_handle_t create(size_t size); // all zero
    bool open(const fd_handle_t& descriptor);

    bool is_valid() const { return data_ != nullptr; }
    void* data() const { return data_; }
    size_t size() const { return size_; }

private:
    void swap(shared_memory_t& other) noexcept {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
    }

    void* data_ = nullptr;
    size_t size_ = 0;
};

} // namespace base
