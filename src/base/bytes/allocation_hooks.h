#pragma once

#include <cstddef>

// For tests: the sanitizers call back when memory is taken and before it is freed. In other builds these
// functions are null.
extern "C" {
int __sanitizer_install_malloc_and_free_hooks(void (*on_malloc)(const volatile void* block, size_t size),
                                              void (*on_free)(const volatile void* block))
    __attribute__((weak)); // 0 when it fails
size_t __sanitizer_get_allocated_size(const volatile void* block) __attribute__((weak));
}
