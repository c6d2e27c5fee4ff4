#include "display/screen_frame.h"

#include <cairo.h>

#include <algorithm>

#include "base/errors/exception.h"

namespace app {

screen_frame_t::screen_frame_t(config_store_t& settings, overlay_screen_t& overlays, screen_t& screen)
    : overlays_(overlays), screen_(screen), x11_port_(overlays.x11()),
      is_enabled_(settings, layer_id_t::none, "kl.features.screen_frame", posted_apply()),
      mode_(settings, layer_id_t::none, "kl.privacy.screen_frame.mode", posted_apply()),
      color_(settings, layer_id_t::none, "kl.privacy.screen_frame.color.watched", posted_apply()),
      width_(settings, layer_id_t::none, "kl.privacy.screen_frame.width", posted_apply()) {
    x11_port_.open();
    screen_.add_listener({this, [this](const screen_layout_t&) {
                              x11_port_.post({this, &screen_frame_t::apply});
                          }});
}

screen_frame_t::~screen_frame_t() {
    screen_.remove_listener(this);
    x11_port_.send([this] { window_ = nullptr; });
    x11_port_.close();
}

callable_t<void()> screen_frame_t::posted_apply() {
    return [this] { x11_port_.post({this, &screen_frame_t::apply}); };
}

void screen_frame_t::set_seen(bool on) {
    x11_port_.post([this, on] {
        is_seen_ = on;
        apply();
    });
}

void screen_frame_t::apply() {
    constexpr uint32_t shown = 1;
    window_ = nullptr;
    const auto width = static_cast<int32_t>(std::min(width_.get(), 10000u));
    if (!is_seen_ || !is_enabled_.get() || mode_.get() != shown || width == 0)
        return;
    const screen_layout_t layout = screen_.layout();
    rect_t all;
    for (const monitor_t& monitor : layout.monitors())
        all = rect_union(all, monitor.rect);
    std::vector<rect_t> bands;
    for (const monitor_t& monitor : layout.monitors()) {
        rect_t place = monitor.rect;
        place.offset_point(-all.top_left());
        const int32_t x = std::min(width, place.width()), y = std::min(width, place.height());
        bands.insert(bands.end(),
                     {{place.left, place.top, place.right, place.top + y},
                      {place.left, place.bottom - y, place.right, place.bottom},
                      {place.left, place.top, place.left + x, place.bottom},
                      {place.right - x, place.top, place.right, place.bottom}});
    }

    const color_t color = color_.get();
    const std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)> pixel(
        cairo_image_surface_create(CAIRO_FORMAT_RGB24, 1, 1), &cairo_surface_destroy);
    const std::unique_ptr<cairo_t, decltype(&cairo_destroy)> painter(cairo_create(pixel.get()),
                                                                     &cairo_destroy);
    cairo_set_source_rgb(painter.get(), color.red_f(), color.green_f(), color.blue_f());
    cairo_paint(painter.get());
    try {
        window_ = std::make_unique<overlay_window_t>(
            overlays_,
            overlay_window_t::look_t{.name = "screen_frame",
                                     .opacity_percent = std::min<uint32_t>(color.alpha, 100)},
            all);
        window_->set_picture_size({1, 1});
        window_->paint(pixel.get());
        window_->set_shape(std::move(bands));
        window_->show(true);
    } catch (const x11_exception_t& error) {
        log_write_l5(log_, "%S", error.message());
    }
}

} // namespace app
