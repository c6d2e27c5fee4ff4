#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace base {

// Points, sizes and rectangles in whole pixels. Scaled numbers are cut towards zero, not rounded.

// The factor of each direction: point * 1.5f, size / scale_t(2, 1)
struct scale_t {
    constexpr scale_t(float both) : x(both), y(both) {}
    constexpr scale_t(float horizontal, float vertical) : x(horizontal), y(vertical) {}
    friend constexpr bool operator==(scale_t, scale_t) = default;

    float x;
    float y;
};

constexpr int32_t scale_up(int32_t value, float factor) {
    return static_cast<int32_t>(static_cast<float>(value) * factor);
}
constexpr int32_t scale_down(int32_t value, float factor) {
    return static_cast<int32_t>(static_cast<float>(value) / factor);
}

struct point_t {
    int32_t x = 0;
    int32_t y = 0;

    constexpr point_t& operator+=(point_t other) { return *this = {x + other.x, y + other.y}; }
    constexpr point_t& operator-=(point_t other) { return *this = {x - other.x, y - other.y}; }
    friend constexpr point_t operator+(point_t a, point_t b) { return a += b; }
    friend constexpr point_t operator-(point_t a, point_t b) { return a -= b; }
    friend constexpr point_t operator-(point_t a) { return {-a.x, -a.y}; }
    friend constexpr point_t operator*(point_t a, scale_t s) {
        return {scale_up(a.x, s.x), scale_up(a.y, s.y)};
    }
    friend constexpr point_t operator/(point_t a, scale_t s) {
        return {scale_down(a.x, s.x), scale_down(a.y, s.y)};
    }
    friend constexpr bool operator==(point_t, point_t) = default;
};

inline int32_t point_distance(point_t a, point_t b) { // rounded
    const auto dx = static_cast<double>(a.x) - b.x;
    const auto dy = static_cast<double>(a.y) - b.y;
    return static_cast<int32_t>(std::lround(std::hypot(dx, dy)));
}

struct extent_t {
    int32_t width = 0;
    int32_t height = 0;

    extent_t scale_rounded(double factor) const {
        return {static_cast<int32_t>(std::lround(width * factor)),
                static_cast<int32_t>(std::lround(height * factor))};
    }
    friend constexpr extent_t operator*(extent_t a, scale_t s) {
        return {scale_up(a.width, s.x), scale_up(a.height, s.y)};
    }
    friend constexpr extent_t operator/(extent_t a, scale_t s) {
        return {scale_down(a.width, s.x), scale_down(a.height, s.y)};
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
    constexpr point_t clamp_point(point_t p) const { // the right and bottom edges count as inside here
        return {std::max(left, std::min(p.x, right)), std::max(top, std::min(p.y, bottom))};
    }

    constexpr void offset(int32_t dx, int32_t dy) { *this = {left + dx, top + dy, right + dx, bottom + dy}; }
    constexpr void offset_point(point_t by) { offset(by.x, by.y); }
    constexpr void to_origin() { *this = {0, 0, right - left, bottom - top}; }
    constexpr void move_to(point_t corner) { *this = {corner, extent()}; }
    constexpr void center_x(int32_t x) { *this = {x - width() / 2, top, x - width() / 2 + width(), bottom}; }
    constexpr void center_y(int32_t y) {
        *this = {left, y - height() / 2, right, y - height() / 2 + height()};
    }
    constexpr void center_on(point_t p) {
        center_x(p.x);
        center_y(p.y);
    }

    constexpr void set_size(extent_t size) { *this = {top_left(), size}; }
    constexpr void grow(int32_t dw, int32_t dh) { *this = {left, top, right + dw, bottom + dh}; }
    constexpr void inflate(int32_t dl, int32_t dt, int32_t dr, int32_t db) {
        *this = {left - dl, top - dt, right + dr, bottom + db};
    }
    constexpr void inflate(int32_t dx, int32_t dy) { inflate(dx, dy, dx, dy); }
    constexpr void inflate(int32_t d) { inflate(d, d); }
    constexpr void transpose() { *this = {top, left, bottom, right}; }

    // Neighbours stay neighbours when their edges are scaled, and equal sizes stay equal when the sizes are.
    constexpr void scale_edges(float factor) {
        *this = {
            scale_up(left, factor), scale_up(top, factor), scale_up(right, factor), scale_up(bottom, factor)};
    }
    friend constexpr rect_t operator*(const rect_t& a, scale_t s) {
        return {a.top_left() * s, a.extent() * s};
    }
    friend constexpr rect_t operator/(const rect_t& a, scale_t s) {
        return {a.top_left() / s, a.extent() / s};
    }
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
