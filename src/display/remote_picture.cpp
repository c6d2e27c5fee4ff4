/*
 * Lets one thread draw the next picture while others read the last, by exchanging two surfaces
 * through an index. Drawing starts with hidden(), which brings the surface up to date, and ends
 * with show() or discard(). Two block maps keep apart what the hidden surface lacks and what the
 * reader hasn't seen.
 */
#include "display/remote_picture.h"

#include <cstring>
#include <utility>

namespace app {

remote_picture_t::remote_picture_t(extent_t size) : size_(size), stale_(size), unread_(size) {
    for (surface_t& surface : surfaces_) {
        surface = surface_t(size, pixel_format_t::x8r8g8b8);
        for (int32_t y = 0; y < size.height; ++y)
            std::memset(surface.row(y), 0, static_cast<size_t>(surface.stride()));
    }
    unread_.fill();
}

bool remote_picture_t::read(
    const callable_t<void(const surface_t& picture, const block_map_t& changed)>& look) {
    const std::lock_guard guard(mutex_);
    if (!surfaces_[shown_].has_pixels())
        return false;
    look(surfaces_[shown_], unread_);
    unread_.clear();
    return true;
}

void remote_picture_t::read_anew() {
    const std::lock_guard guard(mutex_);
    unread_.fill();
}

surface_t& remote_picture_t::hidden() {
    surface_t& surface = surfaces_[1 - shown_];
    if (!surface.has_pixels())
        surface = surface_t(size_, pixel_format_t::x8r8g8b8);
    if (stale_.is_marked())
        surface.copy_blocks(shown(), stale_);
    stale_.clear();
    return surface;
}

void remote_picture_t::show(const block_map_t& drawn) {
    const std::lock_guard guard(mutex_);
    shown_ = 1 - shown_;
    unread_.merge(drawn);
    // The surface that is hidden now was shown before, and lacks just these blocks.
    stale_.merge(drawn);
}

void remote_picture_t::rest() {
    surfaces_[1 - shown_] = {};
    // The next hidden() allocates a new surface, which needs every block copied.
    stale_.fill();
}

void remote_picture_t::give_up() {
    const std::lock_guard guard(mutex_);
    for (surface_t& surface : surfaces_)
        surface = {};
}

void remote_picture_t::discard(const block_map_t& drawn) {
    // The next hidden() overwrites these blocks with the shown ones.
    stale_.merge(drawn);
}

} // namespace app
