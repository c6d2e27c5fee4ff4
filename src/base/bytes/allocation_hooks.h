#pragma once

#include <algorithm>
#include <cstddef>

// For tests: the sanitizers call back when memory is taken and before it is freed. In other builds these
// functions are null.
extern "C" {
int __sanitizer_install_malloc_and_free_hooks(void (*on_malloc)(const volatile void* block, size_t size),
                                              void (*on_free)(const volatile void* block))
    __attribute__((weak)); // 0 when it fails
size_t __sanitizer_get_allocated_size(const volatile void* block) __attribute__((weak));
}

namespace base {

// The largest block that this thread has taken since it last set this to 0; always 0 in other builds.
inline thread_local size_t largest_allocation = 0;

inline void watch_allocations() { // to be called first
    [[maybe_unused]] static const bool watches =
        __sanitizer_install_malloc_and_free_hooks && __sanitizer_install_malloc_and_free_hooks(
                                                         [](const volatile void*, size_t size) {
                                                             largest_allocation =
                                                                 std::max(largest_allocation, size);
                                                         },
                                                         [](const volatile void*) {});
}

} // namespace base
