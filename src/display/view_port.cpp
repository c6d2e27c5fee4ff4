#include "display/view_port.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <tuple>
#include <utility>

namespace app {

namespace {

constexpr color_t background = color_t::grey(128, 255);
constexpr color_t shade = color_t::grey(98, 255); // into which it darkens at the bottom
constexpr int32_t shade_height = 100;
constexpr color_t frame = color_t::grey(51, 255);

int32_t scaled(int32_t length, int32_t numerator, int32_t denominator) { // rounded, and never nothing
    return std::max<int32_t>(
        1, static_cast<int32_t>((int64_t{length} * numerator + denominator / 2) / denominator));
}

int32_t panned(int32_t length, int32_t room, float part) {
    const int32_t left_over = room - length;
    return left_over >= 0 ? left_over / 2
                          : static_cast<int32_t>(std::lround(static_cast<float>(left_over) * part));
}

} // namespace

rect_t picture_place(extent_t picture, extent_t view, view_mode_t mode, float pan_x, float pan_y) {
    extent_t size = picture;
    const bool is_larger = picture.width > view.width || picture.height > view.height;
    if (mode == view_mode_t::stretch || (mode == view_mode_t::shrink && is_larger)) {
        if (int64_t{picture.width} * view.height > int64_t{picture.height} * view.width)
            size = {view.width, scaled(picture.height, view.width, picture.width)};
        else
            size = {scaled(picture.width, view.height, picture.height), view.height};
    }
    return {{panned(size.width, view.width, pan_x), panned(size.height, view.height, pan_y)}, size};
}

view_port_t::view_port_t(render_surface_t& surface) : surface_(surface) {
    surface_.on_draw({this, &view_port_t::draw}, {this, &view_port_t::on_presented});
    surface_.request_draw();
}

view_port_t::~view_port_t() {
    surface_.on_draw({}, {});
}

void view_port_t::show_picture(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) {
    const auto known = monitors_.find(monitor);
    if (known == monitors_.end() || known->second.picture != picture) {
        monitors_.erase(monitor);
        if (picture)
            monitors_[monitor].picture = picture;
    }
    if (monitor == selected_)
        surface_.request_draw();
}

void view_port_t::clear() {
    monitors_.clear();
    pointer_.reset();
    surface_.request_draw();
}

void view_port_t::set_pointer_shape(const ref_ptr<cursor_shape_t>& shape) {
    shape_ = shape;
    pointer_painting_ = {};
    surface_.set_pointer(shape);
    if (pointer_)
        surface_.request_draw();
}

bool view_port_t::shows_pointer() const {
    return is_active_ && pointer_ && pointer_mode_ != remote_pointer_mode_t::hidden &&
           !(pointer_mode_ == remote_pointer_mode_t::automatic && is_pointer_idle_);
}

// What can't be seen needs no new picture.
template <class Change>
void view_port_t::change_pointer(Change change) {
    const auto seen = [this] { return std::pair(shows_pointer(), pointer_.value_or(point_t())); };
    const auto before = seen();
    change();
    if (before != seen() && (before.first || shows_pointer()))
        surface_.request_draw();
}

void view_port_t::set_pointer_place(std::optional<point_t> in_picture, bool is_idle) {
    change_pointer([&] {
        pointer_ = in_picture;
        is_pointer_idle_ = is_idle;
    });
}

void view_port_t::set_pointer_mode(remote_pointer_mode_t mode) {
    change_pointer([&] { pointer_mode_ = mode; });
}

void view_port_t::select_monitor(int32_t monitor) {
    selected_ = monitor;
    surface_.request_draw();
}

void view_port_t::set_mode(view_mode_t mode) {
    mode_ = mode;
    surface_.request_draw();
}

void view_port_t::set_pan(float x, float y) {
    if (is_resting_)
        return;
    const rect_t before = place();
    pan_x_ = std::clamp(x, 0.0F, 1.0F);
    pan_y_ = std::clamp(y, 0.0F, 1.0F);
    if (place() != before)
        surface_.request_draw();
}

void view_port_t::set_pressed(bool on) {
    constexpr int32_t farthest = 30; // no finger is more exact, and a mouse has slowed down by then
    if (!on || is_resting_) {
        is_resting_ = on;
        return;
    }
    const std::pair pan(pan_x_, pan_y_);
    const point_t moved = place().top_left();
    std::tie(pan_x_, pan_y_) = seen_pan_;
    const point_t way = moved - place().top_left();
    is_resting_ = std::max(std::abs(way.x), std::abs(way.y)) > farthest;
    if (!is_resting_)
        std::tie(pan_x_, pan_y_) = pan;
}

void view_port_t::set_active(bool on) {
    change_pointer([&] { is_active_ = on; });
}

rect_t view_port_t::place() const {
    const auto monitor = monitors_.find(selected_);
    return monitor == monitors_.end()
               ? rect_t()
               : picture_place(monitor->second.picture->size(), surface_.size(), mode_, pan_x_, pan_y_);
}

bool view_port_t::is_seen() const {
    const auto monitor = monitors_.find(selected_);
    return monitor != monitors_.end() && monitor->second.is_seen;
}

std::optional<point_t> view_port_t::to_picture(point_t in_view) const {
    if (!is_seen())
        return {};
    // The colour of a pixel is mixed from around the point that lies under its middle.
    const auto under = [](int32_t distance, int32_t seen, int32_t length) {
        const int64_t pixel = (int64_t{distance} * 2 + 1) * length / (int64_t{seen} * 2);
        return static_cast<int32_t>(std::clamp<int64_t>(pixel, 0, length - 1));
    };
    const rect_t seen = place();
    const extent_t size = monitors_.at(selected_).picture->size();
    return point_t{under(in_view.x - seen.left, seen.width(), size.width),
                   under(in_view.y - seen.top, seen.height(), size.height)};
}

void view_port_t::draw(painter_t& painter) {
    const rect_t view(surface_.size());
    const rect_t picture = place();
    painter.begin(view.extent());
    if (!picture.contains_rect(view)) {
        painter.fill(view, background);
        painter.fill({0, view.bottom - shade_height, view.right, view.bottom}, background, shade);
    }
    if (!picture.is_set())
        return;
    if (!picture.contains_rect(view)) {
        rect_t around = picture;
        around.inflate(1);
        painter.fill(around, frame);
    }
    monitor_t& monitor = monitors_.at(selected_);
    draw_kept(monitor.painting, painter, monitor.picture, picture);
    draw_pointer(painter, picture, monitor.picture->size());
}

void view_port_t::draw_pointer(painter_t& painter, const rect_t& picture, extent_t size) {
    if (!shows_pointer() || !shape_ || !shape_->image.has_pixels() ||
        !rect_t(size).contains_point(*pointer_)) // but on another monitor
        return;
    const rect_t whole(shape_->image.size());
    const auto scaled_x = [&](int64_t x) {
        return static_cast<int32_t>(picture.left + x * picture.width() / size.width);
    };
    const auto scaled_y = [&](int64_t y) {
        return static_cast<int32_t>(picture.top + y * picture.height() / size.height);
    };
    const point_t corner = *pointer_ - shape_->hotspot;
    draw_kept(pointer_painting_,
              painter,
              shape_->image,
              {scaled_x(corner.x),
               scaled_y(corner.y),
               scaled_x(corner.x + whole.right),
               scaled_y(corner.y + whole.bottom)});
}

void view_port_t::on_presented() {
    const auto monitor = monitors_.find(selected_);
    if (monitor == monitors_.end())
        return;
    monitor->second.is_seen = true;
    seen_pan_ = {pan_x_, pan_y_};
    if (const callable_t<void()> drawn = drawn_) // which may end the view
        drawn();
}

} // namespace app
