// These come before the pragma: the functions of shared headers must run on every processor.
#include <immintrin.h>

#include <cstring>
#include <type_traits>

#include "display/pixel_kernels.h"

#ifdef __clang__ // it has another pragma for the same
#pragma clang attribute push(__attribute__((target("avx2"))), apply_to = function)
#else
#pragma GCC target("avx2")
#endif
#define KELVANE_WITH_AVX2 // __AVX2__ isn't set in source that was preprocessed before
#include "display/pixel_kernels_wide.h"

namespace app {

const pixel_kernels_t pixel_kernels_avx2 = wide_pixel_kernels;

} // namespace app

#ifdef __clang__
#pragma clang attribute pop
#endif
