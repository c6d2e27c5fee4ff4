#pragma once

#include "base/containers/callable.h"
#include "base/threads/dispatcher.h"
#include "relay/vorlix_client.h"

namespace app {

using namespace base;

// Files that the relay network holds ready. The calling fiber waits, also for the line to come back where it
// is cut: what has arrived stays. The relay's digest tells whether they are whole, not whether they are good.

struct relay_file_t {
    string_t name;
    uint32_t size = 0;
    uint32_t block_size = 0;
    blob_t sha256;
};
result_t relay_file_find(vorlix::vorlix_client& relay, const string_t& name, uint32_t max_size,
                         relay_file_t& file);

// Into a file of this computer, which is there before as it was, or else whole and new. The relay's name for
// it has no part in its path. Another thread reads and writes; progress is called with a percentage below
// 100.
result_t relay_file_fetch(vorlix::vorlix_client& relay, dispatcher_t& disk, const relay_file_t& file,
                          const string_t& path, const callable_t<void(uint32_t percent)>& progress = {});

// A small one, into memory.
result_t relay_file_read(vorlix::vorlix_client& relay, const string_t& name, uint32_t max_size,
                         blob_t& content);

} // namespace app
