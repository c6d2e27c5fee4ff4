/*
 * Builds the shared wide kernels without AVX2, as the SSE2 set.
 */
#include "display/pixel_kernels_wide.h"

namespace app {

const pixel_kernels_t pixel_kernels_sse2 = wide_pixel_kernels;

} // namespace app
