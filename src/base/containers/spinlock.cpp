#include "base/containers/spinlock.h"

#if defined(__x86_64__) || defined(__i386__)
#include <immintrin.h>
#endif

namespace base {

void spinlock_t::lock() {
    while (!try_lock()) {
        while (held_.load(std::memory_order_relaxed)) {
#if defined(__x86_64__) || defined(__i386__)
            _mm_pause();
#endif
        }
    }
}

} // namespace base
