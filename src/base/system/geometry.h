#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace base {

// Points, sizes and rectangles in whole pixels.

struct point_t {
    int32_t x = 0;
    int32_t y = 0;

    constexpr point_t& operator+=(point_t other) { return *this = {x + other.x, y + other.y}; }
    constexpr point_t& operator-=(point_t other) { return *this = {x - other.x, y - other.y}; }
    friend constexpr point_t operator+(point_t a, point_t b) { return a += b; }
    friend constexpr point_t operator-(point_t a, point_t b) { return a -= b; }
    friend constexpr point_t operator-(point_t a) { return {-a.x, -a.y}; }
    friend constexpr bool operator==(point_t, point_t) = default;
};

struct extent_t {
    int32_t width = 0;
    int32_t height = 0;

    extent_t scale_rounded(double factor) const {
        return {static_cast<int32_t>(std::lround(width * factor)),
                static_cast<int32_t>(std::lround(height * factor))};
    }
    friend constexpr bool operator==(extent_t, extent_t) = default;
};

// The right and bottom edges lie just outside. Edges may be in the wrong order, as when a frame is drawn from
// its bottom right corner: sizes are the same then, and no point is inside.
struct rect_t {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    constexpr rect_t() = default;
    constexpr rect_t(int32_t l, int32_t t, int32_t r, int32_t b) : left(l), top(t), right(r), bottom(b) {}
    constexpr explicit rect_t(extent_t size) : rect_t(point_t(), size) {}
    constexpr rect_t(point_t corner, extent_t size)
        : rect_t(corner.x, corner.y, corner.x + size.width, corner.y + size.height) {}

    constexpr int32_t width() const { return right > left ? right - left : left - right; }
    constexpr int32_t height() const { return bottom > top ? bottom - top : top - bottom; }
    constexpr extent_t extent() const { return {width(), height()}; }
    constexpr point_t top_left() const { return {left, top}; }
    constexpr point_t center() const { return {left + width() / 2, top + height() / 2}; }

    constexpr bool is_empty() const { return left >= right || top >= bottom; }
    constexpr bool is_set() const { return *this != rect_t(); }
    constexpr bool contains_point(point_t p) const {
        return left <= p.x && p.x < right && top <= p.y && p.y < bottom;
    }
    constexpr bool contains_rect(const rect_t& other) const {
        return contains_point(other.top_left()) && contains_point({other.right - 1, other.bottom - 1});
    }

    constexpr void offset(int32_t dx, int32_t dy) { *this = {left + dx, top + dy, right + dx, bottom + dy}; }
    constexpr void offset_point(point_t by) { offset(by.x, by.y); }

    constexpr void inflate(int32_t dl, int32_t dt, int32_t dr, int32_t db) {
        *this = {left - dl, top - dt, right + dr, bottom + db};
    }
    constexpr void inflate(int32_t d) { inflate(d, d, d, d); }

    friend constexpr bool operator==(const rect_t&, const rect_t&) = default;
};

// The smallest rectangle that covers both, in whatever order their edges are; b alone while a is unset.
constexpr rect_t rect_union(const rect_t& a, const rect_t& b) {
    if (!a.is_set())
        return b;
    return {std::min({a.left, a.right, b.left, b.right}),
            std::min({a.top, a.bottom, b.top, b.bottom}),
            std::max({a.left, a.right, b.left, b.right}),
            std::max({a.top, a.bottom, b.top, b.bottom})};
}

// False, and an unset rectangle, where they share no pixel.
constexpr bool rect_intersect(const rect_t& a, const rect_t& b, rect_t* out = nullptr) {
    const bool overlap = a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;
    if (out && overlap)
        *out = {std::max(a.left, b.left),
                std::max(a.top, b.top),
                std::min(a.right, b.right),
                std::min(a.bottom, b.bottom)};
    else if (out)
        *out = {};
    return overlap;
}

} // namespace base
