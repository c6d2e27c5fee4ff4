#pragma once

#include "config/store.h"
#include "ui/toolkit/label.h"

namespace app {

// What the groups of the first page have in common.

constexpr extent_t group_size = {434, -1};
constexpr extent_t single_tile = {212, 150}; // two and a gap are as broad as a group
constexpr text_style_t small_text = {.font = "DejaVu Sans Light 10", .color = dark_grey, .wraps = true};

color_t group_color(config_store_t& settings, const char* key);
// With a link to its help. What is added stands at the right edge.
std::unique_ptr<row_t> group_title(const string_t& key, color_t color);

} // namespace app
