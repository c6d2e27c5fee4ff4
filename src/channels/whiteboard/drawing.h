#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "base/names.h"
#include "base/system/clocks.h"
#include "base/system/color.h"
#include "base/system/geometry.h"
#include "channels/whiteboard/records.h"

namespace app {

using peer::whiteboard_tool_t;

// The screen in squares, by which drawings are kept and painted.
struct tile_t {
    static constexpr int32_t size = 64;

    int32_t row = 0, column = 0;

    rect_t place() const { return {{column * size, row * size}, {size, size}}; }
    friend constexpr auto operator<=>(const tile_t&, const tile_t&) = default;
};
using tile_set_t = std::set<tile_t>;

// What looks different, in each tile.
class changes_t : public std::map<tile_t, rect_t> {
public:
    void add(tile_t tile, const rect_t& area) { // which may reach beyond it
        rect_t part;
        if (rect_intersect(area, tile.place(), &part))
            (*this)[tile] = rect_union((*this)[tile], part);
    }
    void add(tile_t tile) { (*this)[tile] = tile.place(); }
};

// One thing that somebody draws, from the moment when his pen goes down. It knows which pixels it covers, and
// how far, so that it has one opacity also where its lines meet.
class drawing_t {
public:
    using coverage_t = std::array<uint8_t, tile_t::size * tile_t::size>; // from row to row; 255 is all

    drawing_t(whiteboard_tool_t tool, color_t color, point_t start);

    void add_point(point_t place); // where the pen is now
    size_t length() const { return points_.size(); }
    size_t size() const;              // in memory, about
    bool is_hit(point_t place) const; // by an eraser

    // Brings the coverage up to date, as far as there is time; false when that isn't all. Tiles that look
    // different now are added to the changes.
    bool trace(const stopwatch_t& time, int64_t end_us, changes_t& changed);
    color_t color() const { return color_; }
    const coverage_t* coverage(tile_t tile) const; // null where it covers nothing
    const std::map<tile_t, std::shared_ptr<coverage_t>>& tiles() const { return tiles_; }

private:
    struct place_t {
        double x = 0, y = 0;
    };
    std::vector<place_t> outline() const;
    void trace_line(place_t from, place_t to, double width);
    void fill(const std::vector<place_t>& outline);

    const whiteboard_tool_t tool_;
    const color_t color_;
    std::vector<point_t> points_; // all of a free hand's; else where it began, and where the pen is
    size_t traced_ = 0;           // of the points
    std::map<tile_t, std::shared_ptr<coverage_t>> tiles_;
    size_t whole_tiles_ = 0; // which share one coverage
};

} // namespace app
