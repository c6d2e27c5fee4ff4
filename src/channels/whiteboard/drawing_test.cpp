#include "channels/whiteboard/drawing.h"

#include <gtest/gtest.h>

namespace app {
namespace {

using enum whiteboard_tool_t;

struct traced_t {
    traced_t(whiteboard_tool_t tool, const std::vector<point_t>& places) : drawing(tool, {}, places[0]) {
        for (const point_t place : places)
            move(place);
    }
    void move(point_t place) {
        changed.clear();
        drawing.add_point(place);
        EXPECT_TRUE(drawing.trace(stopwatch_t(), 1'000'000'000, changed));
    }
    int at(point_t place) const {
        const tile_t tile = {place.y / tile_t::size, place.x / tile_t::size};
        const drawing_t::coverage_t* const coverage = drawing.coverage(tile);
        return coverage ? (*coverage)[static_cast<size_t>(place.y % tile_t::size * tile_t::size +
                                                          place.x % tile_t::size)]
                        : 0;
    }

    drawing_t drawing;
    changes_t changed;
};

TEST(drawing, covers_its_shape) {
    static const struct {
        whiteboard_tool_t tool;
        std::vector<point_t> places;
        std::vector<point_t> covered, free;
    } cases[] = {
        {free_hand, {{10, 10}, {200, 10}, {200, 300}}, {{100, 9}, {100, 10}, {199, 200}}, {{100, 13}}},
        {line, {{10, 10}, {10, 300}}, {{10, 200}}, {{9, 200}, {11, 200}}},
        {rectangle, {{300, 200}, {100, 100}}, {{100, 150}, {200, 100}, {299, 199}}, {{200, 150}}},
        {filled_rectangle, {{300, 200}, {100, 100}}, {{100, 100}, {200, 150}, {299, 199}}, {{300, 200}}},
        {circle, {{100, 100}, {300, 100}}, {{100, 100}, {200, 199}, {200, 0}}, {{200, 100}}},
        {filled_circle, {{100, 100}, {300, 100}}, {{102, 100}, {200, 100}, {200, 5}}, {{110, 20}}},
        {arrow, {{100, 200}, {500, 200}}, {{100, 200}, {200, 223}, {300, 240}}, {{200, 200}, {400, 200}}},
        {filled_arrow,
         {{100, 200}, {500, 200}},
         {{101, 200}, {200, 222}, {301, 245}, {495, 200}},
         {{200, 230}, {505, 200}, {98, 200}}},
    };
    for (const auto& [tool, places, covered, free] : cases) {
        const traced_t drawing(tool, places);
        for (const point_t place : covered)
            EXPECT_GE(drawing.at(place), 128) << int(tool) << ": " << place.x << ", " << place.y;
        for (const point_t place : free)
            EXPECT_LT(drawing.at(place), 128) << int(tool) << ": " << place.x << ", " << place.y;
    }
}

// However large it is, only its edges are painted anew.
TEST(drawing, changes_where_it_looks_different) {
    traced_t drawing(filled_rectangle, {{10, 10}, {3000, 2000}});
    EXPECT_GT(drawing.changed.size(), 1000u);
    drawing.move({3001, 2000});
    EXPECT_LT(drawing.changed.size(), 40u);
    drawing.move({3001, 2000});
    EXPECT_TRUE(drawing.changed.empty());
    drawing.move({10, 10});
    EXPECT_TRUE(drawing.drawing.tiles().empty());
}

TEST(drawing, looks_the_same_whether_it_grew_or_not) {
    for (const whiteboard_tool_t tool : {line, rectangle, filled_circle, filled_arrow, arrow}) {
        traced_t grown(tool, {{500, 500}, {100, 900}, {900, 700}, {510, 505}});
        grown.move({700, 200});
        const traced_t direct(tool, {{500, 500}, {700, 200}});
        ASSERT_EQ(grown.drawing.tiles().size(), direct.drawing.tiles().size());
        for (const auto& [tile, coverage] : grown.drawing.tiles())
            EXPECT_EQ(*coverage, *direct.drawing.coverage(tile));
    }
}

TEST(drawing, is_hit_by_an_eraser) {
    static const struct {
        whiteboard_tool_t tool;
        point_t start, end;
        std::vector<point_t> hits, misses;
    } cases[] = {
        {line, {10, 10}, {100, 10}, {{50, 10}}, {{50, 11}, {10, 10}, {101, 10}}},
        {rectangle, {100, 100}, {10, 10}, {{10, 10}, {50, 50}, {99, 99}}, {{100, 100}, {9, 50}}},
        {rectangle, {10, 10}, {10, 10}, {}, {{10, 10}}},
        {circle, {0, 50}, {100, 50}, {{50, 50}, {50, 100}, {100, 50}}, {{50, 101}, {5, 5}}},
        {arrow, {0, 100}, {100, 100}, {{10, 117}, {51, 130}, {95, 100}}, {{10, 119}, {90, 110}, {0, 100}}},
        {arrow, {0, 100}, {0, 100}, {}, {{0, 100}}},
    };
    for (const auto& [tool, start, end, hits, misses] : cases) {
        drawing_t drawing(tool, {}, start);
        drawing.add_point(end);
        for (const point_t place : hits)
            EXPECT_TRUE(drawing.is_hit(place)) << int(tool) << ": " << place.x << ", " << place.y;
        for (const point_t place : misses)
            EXPECT_FALSE(drawing.is_hit(place)) << int(tool) << ": " << place.x << ", " << place.y;
    }

    drawing_t slow(free_hand, {}, {0, 0});
    for (int x = 10; x < 100; ++x)
        slow.add_point({x, 10});
    EXPECT_TRUE(slow.is_hit({50, 16}));
    EXPECT_FALSE(slow.is_hit({50, 17}));
    EXPECT_FALSE(slow.is_hit({100, 10}));
}

} // namespace
} // namespace app
