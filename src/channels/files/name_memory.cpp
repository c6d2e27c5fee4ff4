/*
 * Counts bytes against one limit for all owners, without a lock: each adds first, and takes back
 * what went beyond.
 */
#include "channels/files/name_memory.h"

namespace app {

namespace {

constexpr uint64_t most_taken = 512 << 20; // some 15 million files
std::atomic<uint64_t> all_taken = 0;

} // namespace

name_memory_t::~name_memory_t() {
    all_taken -= taken_;
}

bool name_memory_t::take(uint64_t bytes) {
    // Decided by the sum that this very addition gave, so two threads can't both take the last
    // bytes.
    if ((all_taken += bytes) > most_taken) {
        all_taken -= bytes;
        return false;
    }
    taken_ += bytes;
    return true;
}

bool name_memory_t::take(const array_t<string_t>& names) {
    uint64_t size = 0;
    for (const string_t& name : names)
        size += sizeof(name) + name.length();
    return take(size);
}

} // namespace app
