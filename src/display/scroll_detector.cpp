#include "display/scroll_detector.h"

#include <algorithm>
#include <cstring>

#include "base/errors/exception.h"
#include "base/system/random.h"

namespace app {

namespace {

constexpr uint64_t follow_ms = 250; // a movement that pauses for longer has ended

uint32_t pixel_at(const uint8_t* row, int32_t x) {
    uint32_t pixel = 0;
    std::memcpy(&pixel, row + size_t{4} * static_cast<uint32_t>(x), sizeof(pixel));
    return pixel & color_bits;
}

// Whether a pattern can have moved at all. A typed line is too low for it, and must cost next to nothing.
bool is_large(const block_map_t& changed, int32_t pattern_size) {
    const auto blocks = static_cast<uint32_t>(pattern_size / block_size);
    uint32_t top = changed.rows(), bottom = 0, left = changed.columns(), right = 0;
    for (uint32_t y = 0; y < changed.rows(); ++y) {
        if (!changed.is_row_marked(y))
            continue;
        const uint8_t* row = changed.row(y);
        for (uint32_t x = 0; x < changed.columns(); ++x) {
            if (!row[x])
                continue;
            top = std::min(top, y);
            bottom = y + 1;
            left = std::min(left, x);
            right = std::max(right, x + 1);
        }
    }
    return top + blocks <= bottom && left + blocks <= right;
}

} // namespace

point_t scroll_detector_t::detect(const surface_t& previous, const surface_t& next,
                                  const block_map_t& changed, uint64_t now_ms) {
    if (!previous.has_shape_of(next) || bytes_per_pixel(next.format()) != 4 || changed.size() != next.size())
        throw invalid_argument_exception_t("surface");

    if (is_following_ && now_ms - last_moved_ms_ < follow_ms) {
        if (const auto displacement = follow_pattern(next)) {
            if (*displacement != point_t())
                last_moved_ms_ = now_ms;
            return *displacement; // (0, 0) for a page that pauses
        }
    }
    is_following_ = false;

    if (!is_large(changed, pattern_size))
        return {};
    const std::span<const uint8_t> marks = changed.marks();
    const auto count = static_cast<uint32_t>(marks.size() - std::count(marks.begin(), marks.end(), 0));
    // Two places are tried: amid the changed blocks, and anywhere among them.
    for (const bool is_amid : {true, false}) {
        uint32_t skipped = is_amid ? count / 2 : random_below(count);
        uint32_t block = 0;
        while (!marks[block] || skipped-- > 0)
            ++block;
        const uint32_t row = block / changed.columns();
        uint32_t column = block % changed.columns();
        if (is_amid) { // far from the edges of what has moved
            uint32_t first = column;
            uint32_t last = column;
            while (first > 0 && changed.row(row)[first - 1])
                --first;
            while (last + 1 < changed.columns() && changed.row(row)[last + 1])
                ++last;
            column = (first + last) / 2;
        }
        const point_t center = {static_cast<int32_t>(column) * block_size + block_size / 2,
                                static_cast<int32_t>(row) * block_size + block_size / 2};
        if (!take_pattern(previous, center))
            continue;
        const auto displacement = follow_pattern(next);
        if (displacement && *displacement != point_t()) {
            is_following_ = true;
            last_moved_ms_ = now_ms;
            return *displacement;
        }
    }
    return {};
}

// False where there is none, or nothing but background.
bool scroll_detector_t::take_pattern(const surface_t& frame, point_t center) {
    const point_t corner = center - point_t{pattern_size / 2, pattern_size / 2};
    if (!rect_t(frame.size()).contains_rect({corner, {pattern_size, pattern_size}}))
        return false;
    pattern_center_ = center;
    uint32_t background = 0; // the colour of most pixels, if one has so many: each other pixel takes a vote
    int32_t votes = 0;
    for (int32_t y = 0; y < pattern_size; ++y) {
        const uint8_t* pixels = frame.row(corner.y + y);
        for (int32_t x = 0; x < pattern_size; ++x) {
            const uint32_t pixel = pattern_[y][x] = pixel_at(pixels, corner.x + x);
            if (votes == 0)
                background = pixel;
            votes += pixel == background ? 1 : -1;
        }
    }
    for (int32_t y = 0; y < pattern_size; ++y) {
        const auto found = std::ranges::find_if(pattern_[y], [&](uint32_t p) { return p != background; });
        if (found != pattern_[y].end()) {
            landmark_ = {static_cast<int32_t>(found - pattern_[y].begin()), y};
            return true;
        }
    }
    return false;
}

std::optional<point_t> scroll_detector_t::follow_pattern(const surface_t& frame) {
    const point_t c = pattern_center_;
    constexpr int32_t h = pattern_size / 2;
    // Most pages scroll by lines. The narrow areas are quick to search, and reach further.
    const rect_t areas[] = {
        {c.x - h, c.y - 5 * h, c.x + h, c.y - h},
        {c.x - h, c.y + h, c.x + h, c.y + 5 * h},
        {c.x - 3 * h, c.y - 3 * h, c.x + 3 * h, c.y + 3 * h},
    };
    for (const rect_t& area : areas) {
        if (const auto found = find_pattern(frame, area)) {
            pattern_center_ = *found;
            return *found - c;
        }
    }
    return std::nullopt;
}

bool scroll_detector_t::is_pattern_at(const surface_t& frame, point_t corner, uint32_t& compared_rows) const {
    for (int32_t i = 0; i < pattern_size; ++i) { // first the landmark's row: others are more often alike
        const int32_t y = (landmark_.y + i) % pattern_size;
        const uint8_t* pixels = frame.row(corner.y + y);
        uint32_t difference = 0;
        for (int32_t x = 0; x < pattern_size; ++x)
            difference |= pattern_[y][x] ^ pixel_at(pixels, corner.x + x);
        ++compared_rows;
        if (difference)
            return false;
    }
    return true;
}

// The center of the only square in the area that looks like the pattern. One that is there twice tells
// nothing.
std::optional<point_t> scroll_detector_t::find_pattern(const surface_t& frame,
                                                       const rect_t& wanted_area) const {
    constexpr uint32_t most_rows = 16 * 1024; // stripes and dots look alike in many places
    rect_t area;
    if (!rect_intersect(wanted_area, rect_t(frame.size()), &area))
        return std::nullopt;
    const uint32_t landmark = pattern_[landmark_.y][landmark_.x];
    uint32_t compared_rows = 0;
    std::optional<point_t> found;
    for (int32_t y = area.top; y + pattern_size <= area.bottom; ++y) {
        const uint8_t* pixels = frame.row(y + landmark_.y);
        for (int32_t x = area.left; x + pattern_size <= area.right; ++x) {
            if (pixel_at(pixels, x + landmark_.x) != landmark || !is_pattern_at(frame, {x, y}, compared_rows))
                continue;
            if (found)
                return std::nullopt;
            found = {x + pattern_size / 2, y + pattern_size / 2};
        }
        if (compared_rows > most_rows)
            return std::nullopt;
    }
    return found;
}

} // namespace app
