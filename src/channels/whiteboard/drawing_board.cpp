#include "channels/whiteboard/drawing_board.h"

#include <cairo.h>

#include <algorithm>
#include <array>
#include <span>

#include "base/errors/exception.h"

namespace app {

namespace {

constexpr int64_t frame_us = 16'666;
// To open it again takes the X server and the compositing manager a hundred megabytes.
constexpr uint64_t close_after_us = 10'000'000;
constexpr uint64_t shrink_after_us = 1'000'000;
constexpr int64_t tracing_us = 2000;     // in a frame
constexpr int32_t pixels_at_once = 8192; // that the X server gets before it has painted the last ones

// What one viewer may leave here. Beyond that his oldest drawings go.
constexpr size_t most_drawings = 1000, most_points = 100'000, most_bytes = 32 << 20;
constexpr size_t most_points_of_one = 5000; // a longer line goes on as another one

// Of 255, as a pen is. Below half, whatever somebody draws leaves black darker than white: the user here
// reads the desktop below through any pattern, and finds his way out.
constexpr uint32_t most_opaque = 119;

void let_shine_through(cairo_surface_t* image) {
    cairo_surface_flush(image);
    const size_t count = size_t(cairo_image_surface_get_width(image)) * cairo_image_surface_get_height(image);
    const std::span pixels(reinterpret_cast<std::array<uint8_t, 4>*>(cairo_image_surface_get_data(image)),
                           count);
    for (auto& pixel : pixels) {
        const uint32_t opacity = pixel[3];
        if (opacity <= most_opaque)
            continue;
        for (uint8_t& part : pixel) // its colours count by their opacity
            part = static_cast<uint8_t>(part * most_opaque / opacity);
    }
    cairo_surface_mark_dirty(image);
}

int32_t pixels_of(const rect_t& area) {
    return area.width() * area.height();
}

} // namespace

drawing_board_t::drawing_board_t(overlay_screen_t& overlays, screen_t& screen)
    : overlays_(overlays), x11_(overlays.x11()), screen_(screen), port_(x11_) {
    port_.open();
    x11_.watch_add(next_paint_, {this, &drawing_board_t::paint});
    x11_.watch_add(shrinking_, {this, &drawing_board_t::shrink_shape});
    x11_.watch_add(closing_, [this] {
        if (shape_.empty())
            window_ = nullptr;
    });
    overlays_.add_listener({this, &drawing_board_t::fit_window});
    screen_.add_listener({this, &drawing_board_t::on_layout});
}

drawing_board_t::~drawing_board_t() {
    screen_.remove_listener(this);
    port_.close();
    overlays_.remove_listener(this);
    x11_.watch_remove(next_paint_);
    x11_.watch_remove(shrinking_);
    x11_.watch_remove(closing_);
    x11_.send([this] { window_ = nullptr; });
}

uint32_t drawing_board_t::add_viewer() {
    return viewers_++;
}

void drawing_board_t::on_layout(const screen_layout_t& layout) {
    rect_t all;
    for (const monitor_t& monitor : layout.monitors())
        all = rect_union(all, monitor.rect);
    port_.post([this, size = extent_t{all.right, all.bottom}] {
        size_ = size;
        window_ = nullptr;
        fit_window();
    });
}

// --- What viewers do

bool drawing_board_t::has_stroke(uint32_t viewer) const {
    const auto layer = layers_.find(viewer);
    return layer != layers_.end() && layer->second.stroke != whiteboard_tool_t::none;
}

void drawing_board_t::begin_stroke(uint32_t viewer, whiteboard_tool_t tool, color_t color, point_t place) {
    end_stroke(viewer); // whose end may have got lost
    if (!overlays_.is_composited())
        return;
    if (tool == whiteboard_tool_t::erase && layers_.contains(viewer))
        layers_[viewer].stroke = tool;
    if (tool < whiteboard_tool_t::free_hand || tool > whiteboard_tool_t::filled_arrow)
        return;
    layer_t& layer = layers_[viewer];
    layer.stroke = tool;
    layer.color = color;
    layer.drawings.emplace_back(tool, color, place);
    forget_oldest(layer);
}

void drawing_board_t::add_point(uint32_t viewer, point_t place) {
    if (!has_stroke(viewer))
        return;
    layer_t& layer = layers_[viewer];
    if (layer.stroke == whiteboard_tool_t::erase) {
        const auto hit = std::find_if(layer.drawings.rbegin(),
                                      layer.drawings.rend(),
                                      [&](const drawing_t& drawing) { return drawing.is_hit(place); });
        if (hit != layer.drawings.rend())
            remove(layer, std::next(hit).base());
        return;
    }
    layer.drawings.back().add_point(place);
    if (layer.drawings.back().length() >= most_points_of_one) {
        layer.drawings.emplace_back(layer.stroke, layer.color, place);
        layer.drawings.back().add_point(place);
    }
    paint_soon();
}

void drawing_board_t::end_stroke(uint32_t viewer) {
    if (!has_stroke(viewer))
        return;
    layers_[viewer].stroke = whiteboard_tool_t::none;
}

void drawing_board_t::cancel_stroke(uint32_t viewer) {
    if (!has_stroke(viewer))
        return;
    layer_t& layer = layers_[viewer];
    if (layer.stroke != whiteboard_tool_t::erase)
        remove(layer, std::prev(layer.drawings.end()));
    end_stroke(viewer);
}

void drawing_board_t::clear(uint32_t viewer) {
    const auto layer = layers_.find(viewer);
    if (layer == layers_.end())
        return;
    while (!layer->second.drawings.empty())
        remove(layer->second, layer->second.drawings.begin());
    layer->second.stroke = whiteboard_tool_t::none;
}

void drawing_board_t::remove(layer_t& layer, std::list<drawing_t>::iterator drawing) {
    for (const auto& [tile, coverage] : drawing->tiles())
        changed_.add(tile);
    layer.drawings.erase(drawing);
    shrinking_.schedule(shrink_after_us);
    paint_soon();
}

void drawing_board_t::forget_oldest(layer_t& layer) {
    const auto is_too_much = [&] {
        size_t points = 0, bytes = 0;
        for (const drawing_t& drawing : layer.drawings) {
            points += drawing.length();
            bytes += drawing.size();
        }
        return layer.drawings.size() > most_drawings || points > most_points || bytes > most_bytes;
    };
    while (layer.drawings.size() > 1 && is_too_much())
        remove(layer, layer.drawings.begin());
}

// --- The window

void drawing_board_t::paint_soon() {
    if (!std::exchange(is_painting_, true))
        next_paint_.schedule(static_cast<uint64_t>(std::max<int64_t>(frame_us - since_frame_.elapsed(), 0)));
}

void drawing_board_t::paint() {
    const stopwatch_t time;
    since_frame_.restart();
    is_painting_ = false;
    const bool is_traced = trace(time);
    for (auto& [viewer, layer] : layers_)
        forget_oldest(layer);
    grow_shape();
    if (!window_)
        changed_.clear();
    for (int32_t pixels = 0; !changed_.empty() && time.elapsed() < frame_us;) {
        const rect_t area = take_changes();
        paint_part(area);
        pixels += pixels_of(area);
        if (pixels < pixels_at_once)
            continue;
        window_->wait_until_painted();
        pixels = 0;
    }
    if (is_traced && changed_.empty())
        return;
    is_painting_ = true;
    next_paint_.schedule(0);
}

// Neighbours together: for each piece, a compositing manager has as much to do as for a larger one.
rect_t drawing_board_t::take_changes() {
    rect_t area = changed_.extract(changed_.begin()).mapped();
    std::erase_if(changed_, [&](const auto& change) {
        const rect_t both = rect_union(area, change.second);
        const int32_t most = std::min(2 * (pixels_of(area) + pixels_of(change.second)), pixels_at_once);
        const bool is_taken = pixels_of(both) <= most;
        if (is_taken)
            area = both;
        return is_taken;
    });
    return area;
}

// Nobody waits for a viewer who draws more than can be traced.
bool drawing_board_t::trace(const stopwatch_t& time) {
    bool is_done = true;
    int64_t end_us = 0;
    for (auto& [viewer, layer] : layers_) {
        end_us = std::max(end_us, time.elapsed()) + tracing_us / static_cast<int64_t>(layers_.size());
        is_done &= std::ranges::all_of(
            layer.drawings, [&](drawing_t& drawing) { return drawing.trace(time, end_us, changed_); });
    }
    return is_done;
}

// A shape that changes with each step has compositing managers paint everything anew. So it only grows while
// somebody draws, and seldom.
void drawing_board_t::grow_shape() {
    constexpr int32_t block = 8;
    bool has_changed = false;
    for (const auto& [tile, area] : changed_) {
        if (shape_.contains(tile))
            continue;
        const tile_t first = {tile.row / block * block, tile.column / block * block};
        for (int32_t i = 0; i < block * block; ++i)
            shape_.insert({first.row + i / block, first.column + i % block});
        has_changed = true;
    }
    if (!has_changed)
        return;
    fit_window();
    shrinking_.schedule(shrink_after_us);
}

// Once what has been erased is transparent.
void drawing_board_t::shrink_shape() {
    const bool draws = std::ranges::any_of(
        layers_, [](const auto& entry) { return entry.second.stroke != whiteboard_tool_t::none; });
    if (draws || is_painting_)
        return shrinking_.schedule(shrink_after_us);
    tile_set_t covered = covered_tiles();
    if (std::exchange(shape_, covered) != covered)
        fit_window();
}

tile_set_t drawing_board_t::covered_tiles() const {
    constexpr int32_t columns = 512; // of the largest X screen
    std::vector<bool> is_covered(size_t{columns} * columns);
    const auto number = [](tile_t tile) {
        return static_cast<size_t>(tile.row) * columns + static_cast<size_t>(tile.column);
    };
    tile_set_t tiles;
    for (const auto& [viewer, layer] : layers_) {
        for (const drawing_t& drawing : layer.drawings) {
            for (const auto& [tile, coverage] : drawing.tiles()) {
                if (!is_covered[number(tile)])
                    tiles.insert(tile);
                is_covered[number(tile)] = true;
            }
        }
    }
    return tiles;
}

void drawing_board_t::fit_window() {
    if (!overlays_.is_composited()) {
        window_ = nullptr;
        return;
    }
    if (shape_.empty()) {
        if (!window_)
            return;
        window_->set_shape({});
        return closing_.schedule(close_after_us);
    }
    if (!window_) {
        try {
            window_ = std::make_unique<overlay_window_t>(
                overlays_,
                overlay_window_t::look_t{.name = "Kelvane Whiteboard Window", .has_alpha = true, .level = 1},
                rect_t(size_));
        } catch (const x11_exception_t& error) {
            return log_write_l5(log_, "%S", error.message());
        }
        window_->set_picture_size(size_);
        for (const tile_t& tile : shape_)
            changed_.add(tile);
        paint_soon();
    }
    std::vector<rect_t> parts; // runs of neighbours
    for (const tile_t& tile : shape_) {
        const rect_t place = tile.place();
        if (!parts.empty() && parts.back().top == place.top && parts.back().right == place.left)
            parts.back().right = place.right;
        else
            parts.push_back(place);
    }
    window_->set_shape(std::move(parts));
    window_->show(true);
}

void drawing_board_t::paint_part(const rect_t& area) {
    const std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)> image(
        cairo_image_surface_create(CAIRO_FORMAT_ARGB32, area.width(), area.height()), &cairo_surface_destroy);
    const std::unique_ptr<cairo_t, decltype(&cairo_destroy)> painter(cairo_create(image.get()),
                                                                     &cairo_destroy);
    const auto paint_tile = [&](const drawing_t& drawing, tile_t tile) {
        const drawing_t::coverage_t* const coverage = drawing.coverage(tile);
        if (!coverage)
            return;
        const color_t color = drawing.color();
        cairo_set_source_rgba(painter.get(), color.red_f(), color.green_f(), color.blue_f(), color.alpha_f());
        cairo_surface_t* const mask =
            cairo_image_surface_create_for_data(const_cast<uint8_t*>(coverage->data()), // it only reads
                                                CAIRO_FORMAT_A8,
                                                tile_t::size,
                                                tile_t::size,
                                                tile_t::size);
        const point_t at = tile.place().top_left() - area.top_left();
        cairo_mask_surface(painter.get(), mask, at.x, at.y);
        cairo_surface_destroy(mask);
    };
    for (const auto& [viewer, layer] : layers_) {
        for (const drawing_t& drawing : layer.drawings) {
            for (int32_t row = area.top / tile_t::size; row * tile_t::size < area.bottom; ++row) {
                for (int32_t column = area.left / tile_t::size; column * tile_t::size < area.right; ++column)
                    paint_tile(drawing, {row, column});
            }
        }
    }
    let_shine_through(image.get());
    window_->paint(image.get(), area.top_left());
}

} // namespace app
