/*
 * Turns pen strokes and shapes into opacity masks, one byte per pixel, kept in square tiles, and
 * tells whether an eraser touches them. New points are only stored; tracing later draws them with
 * cairo within a time limit and reports the tiles that look different, so the masks match the
 * points only once tracing has returned true. A free hand's line grows by adding segments to its
 * tiles, while the other shapes, known by two points, are rebuilt whole whenever the second one
 * moves. Hit tests use the points alone and need no tracing.
 */
#include "channels/whiteboard/drawing.h"

#include <cairo.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace app {

namespace {

using enum whiteboard_tool_t;
using coverage_t = drawing_t::coverage_t;
using surface_ptr_t = std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)>;
using painter_t = std::unique_ptr<cairo_t, decltype(&cairo_destroy)>;

constexpr int32_t farthest = 32767; // an X screen reaches no farther
constexpr double free_hand_width = 2, line_width = 1, edge_width = 2;
constexpr int circle_corners = 50;
constexpr double eraser_reach = 5;

// One block stands for each fully covered tile of all drawings, so it must not be written through
// the pointers handed out here.
const std::shared_ptr<coverage_t>& whole_tile() {
    static const std::shared_ptr<coverage_t> whole = [] {
        auto made = std::make_shared<coverage_t>();
        made->fill(255);
        return made;
    }();
    return whole;
}

int32_t tile_at(double coordinate) {
    // Clamping first keeps the index between 0 and 511, however far outside the screen the
    // coordinate lies.
    return static_cast<int32_t>(std::floor(std::clamp(coordinate, 0.0, double{farthest}) / tile_t::size));
}

// Calls for each tile that lies within `margin` of the line.
template <class Place, class Call>
void for_tiles(Place from, Place to, double margin, Call call) {
    // From here on the line runs downwards, which the clamps below need: their lower bound may not
    // exceed the upper.
    if (from.y > to.y)
        std::swap(from, to);
    // tile_at moves negative coordinates to tile 0, so a line wholly above or left of the screen
    // would otherwise be reported in the first row or column.
    if (to.y + margin < 0 || std::max(from.x, to.x) + margin < 0)
        return;
    const double slope = to.y > from.y ? (to.x - from.x) / (to.y - from.y) : 0;
    for (int32_t row = tile_at(from.y - margin); row <= tile_at(to.y + margin); ++row) {
        double left = from.x, right = to.x;
        if (to.y > from.y) {
            // Only the part of the line within this row, widened by the margin, decides the
            // columns. From (0, 0) to (128, 128) with margin 2, row 1 takes the part from y 62 to
            // 128, so x runs from 62 to 128 and the columns from 0 to 2.
            const double top = std::clamp(row * tile_t::size - margin, from.y, to.y);
            const double bottom = std::clamp((row + 1) * tile_t::size + margin, from.y, to.y);
            left = from.x + slope * (top - from.y);
            right = from.x + slope * (bottom - from.y);
        }
        if (left > right)
            std::swap(left, right);
        if (right + margin < 0)
            continue;
        for (int32_t column = tile_at(left - margin); column <= tile_at(right + margin); ++column)
            call(tile_t{row, column});
    }
}

// Paints a tile's part of something into an empty coverage.
template <class Paint>
void paint_coverage(coverage_t& coverage, tile_t tile, Paint paint) {
    // Cairo draws over what is there, and trace_line passes a block that was never initialised.
    coverage.fill(0);
    // Cairo draws straight into the array; the last argument is the bytes per row, which equals
    // the width as a pixel takes one byte.
    const surface_ptr_t surface(
        cairo_image_surface_create_for_data(
            coverage.data(), CAIRO_FORMAT_A8, tile_t::size, tile_t::size, tile_t::size),
        &cairo_surface_destroy);
    const painter_t painter(cairo_create(surface.get()), &cairo_destroy);
    // Lets callers draw in the drawing's own coordinates: the tile in row 1, column 2 begins at x
    // 128, y 64.
    cairo_translate(painter.get(), -tile.place().left, -tile.place().top);
    paint(painter.get());
    cairo_surface_flush(surface.get());
}

double length_of(point_t a, point_t b) {
    return std::hypot(double(b.x) - a.x, double(b.y) - a.y);
}

bool is_empty(const coverage_t& coverage) {
    return std::ranges::all_of(coverage, [](uint8_t pixel) { return pixel == 0; });
}

// Whether the place lies beside the line, and not beyond its ends.
bool is_beside(point_t from, point_t to, double reach, point_t place, bool with_ends = false) {
    const double length = length_of(from, to);
    // A line without length has no direction, and the divisions below would be by zero.
    if (length == 0)
        return false;
    const double dx = to.x - from.x, dy = to.y - from.y;
    const double px = place.x - from.x, py = place.y - from.y;
    // The projection on the line, and below it the signed distance from it. For a line from (0, 0)
    // to (10, 0) and the place (4, 3), along is 4 and across is -3.
    const double along = (px * dx + py * dy) / length;
    const double across = (px * dy - py * dx) / length;
    const bool is_between = with_ends ? along >= 0 && along <= length : along > 0 && along < length;
    return is_between && std::abs(across) < reach;
}

// Grows with the logarithm, so long arrows stay slim: a length of 100 gives about 18.4. Zero is
// handled apart because it has no logarithm.
double arrow_half_width(double length) {
    return length > 0 ? 4 * std::log(length) * length / std::max(length, 1.0) : 0;
}

} // namespace

drawing_t::drawing_t(whiteboard_tool_t tool, color_t color, point_t start) : tool_(tool), color_(color) {
    // A free hand's list begins empty and ignores the start; the other tools have exactly two
    // points from here on, which the rest of the class relies on.
    if (tool != free_hand)
        points_ = {start, start};
}

void drawing_t::add_point(point_t place) {
    if (tool_ == free_hand) {
        points_.push_back(place);
    } else if (points_[1] != place) {
        points_[1] = place;
        // Makes the next trace rebuild the shape. A pen that reports the same place again costs
        // nothing.
        traced_ = 0;
    }
}

bool drawing_t::is_hit(point_t place) const {
    if (tool_ == free_hand) {
        constexpr bool with_ends = true; // a slow hand's lines are a pixel long: there is nothing in between
        for (size_t i = 1; i < points_.size(); ++i) {
            if (is_beside(points_[i - 1], points_[i], eraser_reach + free_hand_width, place, with_ends))
                return true;
        }
        return false;
    }
    const point_t start = points_[0], end = points_[1];
    switch (tool_) {
    case line:
        return is_beside(start, end, line_width, place);
    case rectangle:
    case filled_rectangle:
        // The corners are put in order because the pen may be pulled in any direction. The inside
        // counts as a hit even if only the edges are drawn.
        return rect_t(std::min(start.x, end.x),
                      std::min(start.y, end.y),
                      std::max(start.x, end.x),
                      std::max(start.y, end.y))
            .contains_point(place);
    case circle:
    case filled_circle: {
        const point_t center = {(start.x + end.x) / 2, (start.y + end.y) / 2};
        return length_of(center, place) <= length_of(center, end);
    }
    default: { // an arrow
        const double length = length_of(start, end);
        const double half_width = arrow_half_width(length);
        const double along = length == 0 ? 0
                                         : ((double(place.x) - start.x) * (double(end.x) - start.x) +
                                            (double(place.y) - start.y) * (double(end.y) - start.y)) /
                                               length;
        // Falls evenly from twice the half width at the middle to zero at the tip, like the head
        // in outline. For a length of 100 it is about 36.8 at 50 and 18.4 at 75.
        const double in_head = 4 * half_width * (1 - along / std::max(length, 1.0));
        return is_beside(start, end, along < length / 2 ? half_width : in_head, place);
    }
    }
}

// The corners of what isn't drawn by a free hand.
std::vector<drawing_t::place_t> drawing_t::outline() const {
    const double x0 = points_[0].x, y0 = points_[0].y, x1 = points_[1].x, y1 = points_[1].y;
    switch (tool_) {
    case line:
        return {{x0 + 0.5, y0 + 0.5}, {x1 + 0.5, y1 + 0.5}}; // through the middle of pixels
    case rectangle:
    case filled_rectangle:
        // Neighbours in the list share an edge, and the last joins the first; fill and trace both
        // go round that way.
        return {{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}};
    case circle:
    case filled_circle: {
        const double x = std::trunc((x0 + x1) / 2), y = std::trunc((y0 + y1) / 2);
        const double radius = std::hypot(x1 - x, y1 - y);
        std::vector<place_t> corners;
        for (int i = 0; i < circle_corners; ++i) {
            const double angle = 2 * std::numbers::pi * i / circle_corners;
            corners.push_back({x + std::cos(angle) * radius, y + std::sin(angle) * radius});
        }
        return corners;
    }
    default: {
        // From the tail to the middle, and from there a head of twice that width.
        const double length = std::hypot(x1 - x0, y1 - y0);
        // Divided by the length once more, so that u and v form a vector across the arrow that is
        // as long as its half width. From (0, 0) to (100, 0) it is about (0, -18.4).
        const double width = arrow_half_width(length) / std::max(length, 1.0);
        const double u = (y1 - y0) * width, v = (x0 - x1) * width;
        const double x = (x0 + x1) / 2, y = (y0 + y1) / 2;
        return {{x0 + u, y0 + v},
                {x + u, y + v},
                {x + 2 * u, y + 2 * v},
                {x1, y1},
                {x - 2 * u, y - 2 * v},
                {x - u, y - v},
                {x0 - u, y0 - v}};
    }
    }
}

bool drawing_t::trace(const stopwatch_t& time, int64_t end_us, changes_t& changed) {
    if (tool_ == free_hand) {
        // Segment i joins points i - 1 and i, so the count starts at 1. It is a member so that a
        // call cut short by the time limit is resumed at the same segment.
        for (traced_ = std::max<size_t>(traced_, 1); traced_ < points_.size(); ++traced_) {
            if (time.elapsed() > end_us)
                return false;
            const point_t from = points_[traced_ - 1], to = points_[traced_];
            const place_t a = {double(from.x), double(from.y)}, b = {double(to.x), double(to.y)};
            trace_line(a, b, free_hand_width);
            rect_t area(std::min(from.x, to.x),
                        std::min(from.y, to.y),
                        std::max(from.x, to.x),
                        std::max(from.y, to.y));
            // The stroke reaches beyond its points by half its width, and its round ends and soft
            // edges must lie within the area too.
            area.inflate(static_cast<int32_t>(free_hand_width));
            for_tiles(a, b, free_hand_width, [&](tile_t tile) { changed.add(tile, area); });
        }
        return true;
    }
    if (traced_ == points_.size())
        return true;
    if (time.elapsed() > end_us)
        return false;
    traced_ = points_.size();

    // A large one changes only at its edges: whoever pulls it larger shall not have it painted anew.
    const auto before = std::exchange(tiles_, {});
    // Counts entries of tiles_, so it has to be reset together with it.
    whole_tiles_ = 0;
    if (points_[0] != points_[1]) {
        const std::vector<place_t> corners = outline();
        if (tool_ == filled_rectangle || tool_ == filled_circle || tool_ == filled_arrow) {
            fill(corners);
        } else if (tool_ == line) {
            trace_line(corners[0], corners[1], line_width);
        } else {
            for (size_t i = 0; i < corners.size(); ++i)
                trace_line(corners[i], corners[(i + 1) % corners.size()], edge_width);
        }
    }
    for (const auto& [tile, coverage] : tiles_) {
        const auto old = before.find(tile);
        // Comparing the pointers first spares whole tiles, which share one block, the comparison
        // of all their bytes.
        if (old == before.end() || (old->second != coverage && *old->second != *coverage))
            changed.add(tile);
    }
    // Tiles that the shape has left must be painted again without it.
    for (const auto& [tile, coverage] : before) {
        if (!tiles_.contains(tile))
            changed.add(tile);
    }
    return true;
}

// Where lines meet, the stronger one counts: their soft edges would add up to dots.
void drawing_t::trace_line(place_t from, place_t to, double width) {
    for_tiles(from, to, width, [&](tile_t tile) {
        coverage_t traced;
        paint_coverage(traced, tile, [&](cairo_t* painter) {
            cairo_set_line_width(painter, width);
            cairo_set_line_cap(painter, CAIRO_LINE_CAP_ROUND);
            cairo_move_to(painter, from.x, from.y);
            cairo_line_to(painter, to.x, to.y);
            cairo_stroke(painter);
        });
        // for_tiles is generous with its margin; an empty tile kept here would count as covered
        // and take memory.
        if (is_empty(traced))
            return;
        std::shared_ptr<coverage_t>& coverage = tiles_[tile];
        if (!coverage) {
            coverage = std::make_shared<coverage_t>(traced);
            return;
        }
        // Writes in place, which is allowed because a drawing that is traced by lines never holds
        // the shared whole tile.
        std::ranges::transform(
            *coverage, traced, coverage->begin(), [](uint8_t a, uint8_t b) { return std::max(a, b); });
    });
}

void drawing_t::fill(const std::vector<place_t>& corners) {
    const auto corner = [&](size_t i) { return corners[i % corners.size()]; };
    // Only enters the tiles along the edges, with null pointers; the loop below gives each its own
    // block. It relies on tiles_ being empty at the start, as trace leaves it.
    for (size_t i = 0; i < corners.size(); ++i)
        for_tiles(corner(i), corner(i + 1), 1, [&](tile_t tile) { tiles_[tile]; });
    for (auto& [tile, coverage] : tiles_) {
        coverage = std::make_shared<coverage_t>();
        paint_coverage(*coverage, tile, [&](cairo_t* painter) {
            for (const place_t& place : corners)
                cairo_line_to(painter, place.x, place.y);
            cairo_fill(painter);
        });
    }

    // No edge runs through the others: they are inside with all their pixels, or with none.
    const auto [top, bottom] = std::ranges::minmax(corners, {}, &place_t::y);
    for (int32_t row = tile_at(top.y); row <= tile_at(bottom.y); ++row) {
        const double y = (row + 0.5) * tile_t::size;
        std::vector<double> crossings;
        for (size_t i = 0; i < corners.size(); ++i) {
            const place_t a = corner(i), b = corner(i + 1);
            // A corner exactly at this height counts for one side only, so crossings come in
            // pairs, and level edges are skipped, which keeps the division from being by zero.
            if ((a.y <= y) != (b.y <= y))
                crossings.push_back(a.x + (y - a.y) / (b.y - a.y) * (b.x - a.x));
        }
        std::ranges::sort(crossings);
        for (size_t i = 0; i + 1 < crossings.size(); i += 2) {
            for (int32_t column = tile_at(crossings[i]); column <= tile_at(crossings[i + 1]); ++column) {
                const double x = (column + 0.5) * tile_t::size;
                // The tile's middle decides for all of it. In a square from (0, 0) to (300, 300),
                // row 1 is crossed at 0 and 300; columns 0 and 4 are already there as edge tiles,
                // so try_emplace leaves them alone and only columns 1 to 3 are added and counted.
                if (x > crossings[i] && x < crossings[i + 1])
                    whole_tiles_ += tiles_.try_emplace({row, column}, whole_tile()).second;
            }
        }
    }
    // Removes edge tiles that got no pixel. Whole tiles are never empty, so their count stays
    // right.
    std::erase_if(tiles_, [](const auto& tile) { return is_empty(*tile.second); });
}

size_t drawing_t::size() const {
    // A whole tile costs only its entry, since its block is shared. The square of 300 pixels has
    // 25 tiles, 9 of them whole, and so counts 25 entries but 16 blocks.
    constexpr size_t entry_size = 128;
    return points_.size() * sizeof(point_t) + tiles_.size() * entry_size +
           (tiles_.size() - whole_tiles_) * sizeof(coverage_t);
}

// The pointer is borrowed from tiles_: a later trace may change the block or let go of it.
const drawing_t::coverage_t* drawing_t::coverage(tile_t tile) const {
    const auto found = tiles_.find(tile);
    return found == tiles_.end() ? nullptr : found->second.get();
}

} // namespace app
