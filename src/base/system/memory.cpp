/*
 * Tunes glibc's malloc to keep up to 16 MiB free at the heap's top.
 */
#include "base/system/memory.h"

#include <malloc.h>

namespace base {

void keep_freed_memory() {
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
    mallopt(M_TRIM_THRESHOLD, 16 << 20);
    mallopt(M_TOP_PAD, 1 << 20);
}

void return_freed_memory() {
    malloc_trim(0);
}

} // namespace base
