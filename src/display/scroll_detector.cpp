#include "display/scroll_detector.h"

#include <algorithm>
#include <cstring>

#include "base/errors/exception.h"
#include "base/system/random.h"

namespace app {

namespace {

constexpr int32_t pattern_size = 64;
constexpr int32_t half_pattern = pattern_size / 2;
constexpr uint64_t follow_ms = 250; // a movement that pauses for longer has ended

// A row's hash is a polynomial over its pixels, that of a square the same one over its rows. So a window one
// pixel further costs two multiplications, whatever its size.
constexpr uint32_t factor = 37;
constexpr uint32_t leaving_factor = [] {
    uint32_t power = 1;
    for (int32_t i = 0; i < pattern_size; ++i)
        power *= factor;
    return 0 - power;
}();

uint32_t pixel_at(const uint8_t* row, int32_t x) {
    uint32_t pixel = 0;
    std::memcpy(&pixel, row + size_t{4} * static_cast<uint32_t>(x), sizeof(pixel));
    return pixel & color_bits;
}

uint32_t row_hash(const uint8_t* row, int32_t left) {
    uint32_t hash = 0;
    for (int32_t x = left; x < left + pattern_size; ++x)
        hash = hash * factor + pixel_at(row, x);
    return hash;
}

// Whether a pattern can have moved at all. A typed line is too low for it, and must cost next to nothing.
bool is_large(const block_map_t& changed) {
    constexpr uint32_t blocks = pattern_size / block_size;
    uint32_t top = changed.rows(), bottom = 0, left = changed.columns(), right = 0;
    for (uint32_t y = 0; y < changed.rows(); ++y) {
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

    if (!is_large(changed))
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

bool scroll_detector_t::take_pattern(const surface_t& frame, point_t center) {
    const point_t corner = center - point_t{half_pattern, half_pattern};
    if (!rect_t(frame.size()).contains_rect({corner, {pattern_size, pattern_size}}))
        return false;
    pattern_center_ = center;
    pattern_hash_ = 0;
    for (int32_t y = 0; y < pattern_size; ++y)
        pattern_hash_ = pattern_hash_ * factor + row_hash(frame.row(corner.y + y), corner.x);
    return true;
}

std::optional<point_t> scroll_detector_t::follow_pattern(const surface_t& frame) {
    const point_t c = pattern_center_;
    constexpr int32_t h = half_pattern;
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

// The center of the only square in the area with the pattern's hash. One that is there twice, such as a plain
// background, tells nothing.
std::optional<point_t> scroll_detector_t::find_pattern(const surface_t& frame, const rect_t& wanted_area) {
    rect_t area;
    if (!rect_intersect(wanted_area, rect_t(frame.size()), &area) || area.width() < pattern_size ||
        area.height() < pattern_size)
        return std::nullopt;

    // The hashes of every row's windows, and behind them those of the squares that end in the current row.
    const auto places = static_cast<size_t>(area.width() - pattern_size + 1);
    const auto rows = static_cast<size_t>(area.height());
    window_hashes_.resize(std::max(window_hashes_.size(), places * (rows + 1)));
    uint32_t* squares = window_hashes_.data() + places * rows;
    std::fill_n(squares, places, 0);
    std::optional<point_t> found;
    for (size_t y = 0; y < rows; ++y) {
        const uint8_t* pixels = frame.row(area.top + static_cast<int32_t>(y));
        uint32_t* windows = window_hashes_.data() + places * y;
        windows[0] = row_hash(pixels, area.left);
        for (size_t x = 1; x < places; ++x) {
            const int32_t leaving = area.left + static_cast<int32_t>(x) - 1;
            windows[x] = windows[x - 1] * factor + pixel_at(pixels, leaving + pattern_size) +
                         pixel_at(pixels, leaving) * leaving_factor;
        }
        const uint32_t* above = y >= pattern_size ? windows - places * pattern_size : nullptr;
        for (size_t x = 0; x < places; ++x)
            squares[x] = squares[x] * factor + windows[x] + (above ? above[x] * leaving_factor : 0);
        if (y + 1 < pattern_size)
            continue;
        for (size_t x = 0; x < places; ++x) {
            if (squares[x] != pattern_hash_)
                continue;
            if (found)
                return std::nullopt;
            found = {area.left + static_cast<int32_t>(x) + half_pattern,
                     area.top + static_cast<int32_t>(y) + 1 - half_pattern};
        }
    }
    return found;
}

} // namespace app
