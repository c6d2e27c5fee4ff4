#pragma once

#include <cstdint>
#include <vector>

#include "display/block_map.h"

namespace app {

// Finds the blocks that differ from the frames before, by a hash of each. A frame has 4 bytes a pixel.
class block_hash_map_t {
public:
    // Looks at the blocks marked in `damage`, or at all without it, and returns those with other pixels than
    // when they were last looked at. All of them are new in a first frame, and in one of another size or
    // format.
    block_map_t update(const surface_t& frame, const block_map_t* damage = nullptr);

private:
    extent_t size_;
    pixel_format_t format_ = pixel_format_t::undefined;
    std::vector<uint64_t> hashes_;
};

} // namespace app
