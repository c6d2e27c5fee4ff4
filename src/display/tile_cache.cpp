/*
 * Numbers are handed out during a frame and take effect at its end. place() books a new hash in
 * placed_, while the one that it displaces stays in known_, as the viewer still has those samples.
 * commit() then swaps them and puts the numbers at the back of the queue. One mutex guards all of
 * it.
 */
#include "display/tile_cache.h"

namespace app {

tile_cache_t::place_t tile_cache_t::place(uint64_t hash) {
    const std::lock_guard guard(mutex_);
    if (const auto known = known_.find(hash); known != known_.end()) {
        const uint16_t id = known->second;
        // A number that is already being replaced has left the queue: its place is end(), and
        // there is nothing to move.
        if (places_[id] != order_.end())
            order_.splice(order_.end(), order_, places_[id]);
        return {id, true};
    }
    if (const auto placed = placed_.find(hash); placed != placed_.end())
        return {placed->second, false};

    uint16_t id = spare_id;
    if (hashes_.size() < capacity_) {
        id = static_cast<uint16_t>(hashes_.size());
        hashes_.push_back(0);
        places_.push_back(order_.end());
    } else if (!order_.empty()) {
        id = order_.front();
        order_.pop_front();
        places_[id] = order_.end();
    } else {
        return {id, false}; // a single frame has used them all
    }
    placed_.emplace(hash, id);
    return {id, false};
}

std::optional<uint16_t> tile_cache_t::find(uint64_t hash) const {
    const std::lock_guard guard(mutex_);
    const auto known = known_.find(hash);
    return known == known_.end() ? std::nullopt : std::optional(known->second);
}

void tile_cache_t::commit() {
    const std::lock_guard guard(mutex_);
    for (const auto& [hash, id] : placed_) {
        // A fresh number has hash 0 here, which may be known under another number; that entry must
        // stay.
        if (const auto old = known_.find(hashes_[id]); old != known_.end() && old->second == id)
            known_.erase(old);
        hashes_[id] = hash;
        places_[id] = order_.insert(order_.end(), id);
    }
    known_.insert(placed_.begin(), placed_.end());
    placed_.clear();
}

void tile_cache_t::clear(uint32_t capacity) {
    const std::lock_guard guard(mutex_);
    capacity_ = capacity;
    known_.clear();
    placed_.clear();
    hashes_.clear();
    order_.clear();
    places_.clear();
}

} // namespace app
