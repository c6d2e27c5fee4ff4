#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "base/files/shared_memory.h"
#include "base/names.h"

namespace app {

// One direction of a link. The positions count all bytes that ever passed, modulo 2^32. Each word is written
// by one side only, but for those that say who sleeps: the other side clears them when it wakes the sleeper.
// As they seldom change, they lie apart, where looking costs nothing.
enum link_sleep_t : uint32_t {
    awake,
    until_byte, // comes through the socket
    until_wake, // of this word, a futex: the shorter way, for a thread that waits for a moment only
};

struct link_ring_t {
    static constexpr uint32_t size = 1 << 20;

    alignas(64) std::atomic<uint32_t> written;       // the writer's
    std::atomic<uint32_t> words;                     // his, too: see link_t::has_unheard()
    alignas(64) std::atomic<uint32_t> read;          // the reader's
    alignas(64) std::atomic<uint32_t> writer_sleeps; // until there is room
    alignas(64) std::atomic<uint32_t> reader_sleeps; // until there are bytes
    alignas(64) std::array<uint8_t, size> bytes;
};

struct link_memory_t {
    link_ring_t to_service;
    link_ring_t from_service;

    // Returns the descriptor for the other process.
    static fd_handle_t create(shared_memory_t& memory) {
        fd_handle_t descriptor = memory.create(sizeof(link_memory_t));
        if (descriptor.is_valid()) {
            auto* const made = static_cast<link_memory_t*>(memory.data());
            made->to_service.reader_sleeps = made->from_service.reader_sleeps = until_byte;
        }
        return descriptor;
    }
};
static_assert(std::atomic<uint32_t>::is_always_lock_free); // or processes couldn't share them

} // namespace app
