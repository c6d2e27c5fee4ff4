#pragma once

#include <atomic>
#include <cstdint>

#include "base/containers/array.h"
#include "base/names.h"

namespace app {

// Memory for the names of files that others make this process hold: how many they ask for, or tell of, is up
// to them. All of it together has one limit. It is given back with its owner.
class name_memory_t {
public:
    name_memory_t() = default;
    ~name_memory_t();
    name_memory_t(const name_memory_t&) = delete;
    name_memory_t& operator=(const name_memory_t&) = delete;

    // On any thread. False where there is too much already.
    [[nodiscard]] bool take(uint64_t bytes);
    [[nodiscard]] bool take(const array_t<string_t>& names);

private:
    std::atomic<uint64_t> taken_ = 0;
};

} // namespace app
