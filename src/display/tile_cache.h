#pragma once

#include <cstdint>
#include <list>
#include <mutex>
#include <optional>
#include <vector>

#include "base/containers/hash_table.h"
#include "base/names.h"
#include "display/tile_coding.h"

namespace app {

// The coder's book about which samples the viewer has under which number. The numbers run out at some point:
// then new samples replace those that haven't been needed for longest. Batches may use it side by side.
class tile_cache_t {
public:
    struct place_t {
        uint16_t id;
        bool is_known; // else the samples must be sent
    };

    // What these samples have, or get from the next frame on. Twice the same in one frame get the same
    // number.
    place_t place(uint64_t hash);
    // The number under which the viewer has them now.
    std::optional<uint16_t> find(uint64_t hash) const;

    void commit();                 // at the end of a frame: the viewer has all that was placed
    void clear(uint32_t capacity); // with so many numbers from now on

private:
    mutable std::mutex mutex_;
    uint32_t capacity_ = spare_id; // the numbers below it
    hash_table_t<uint64_t, uint16_t> known_;
    hash_table_t<uint64_t, uint16_t> placed_; // in this frame
    std::vector<uint64_t> hashes_;            // by number
    std::list<uint16_t> order_;               // the last needed behind; without those that are being replaced
    std::vector<std::list<uint16_t>::iterator> places_; // in it, by number
};

} // namespace app
