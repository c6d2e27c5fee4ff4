#include "channels/remote_pointer.h"

#include <pango/pangocairo.h>

#include <algorithm>

#include "base/errors/exception.h"
#include "feature/shared_desktop.h"

// For the checkers of test builds: the font library keeps some memory until the process ends. Programs with
// windows know more.
extern "C" __attribute__((weak)) const char* __lsan_default_suppressions() {
    return "leak:libfontconfig";
}

namespace app {

namespace {

using image_t = std::shared_ptr<cairo_surface_t>;
using painter_t = std::unique_ptr<cairo_t, decltype(&cairo_destroy)>;

constexpr color_t colors[remote_pointer_t::colors_t::count] = {
    {178, 178, 255, 255}, {178, 255, 178, 255}, {255, 178, 178, 255}};
constexpr uint32_t opacity_percent = 70;

constexpr point_t arrow[] = {{0, 0}, {0, 17}, {3, 14}, {6, 18}, {9, 17}, {7, 13}, {12, 12}};
constexpr extent_t arrow_size = {20, 20};
constexpr point_t label_place = {10, 15};
constexpr int label_height = 16; // or more, where an alphabet needs it
constexpr int font_size = 12;
constexpr size_t longest_name = 30; // in bytes

constexpr uint64_t hide_after_us = 10'000'000;
constexpr int ring_size = 96, ring_growth = 10;
constexpr uint64_t step_us = 16'000;
constexpr size_t most_rings = 5;

image_t make_image(extent_t size) {
    return {cairo_image_surface_create(CAIRO_FORMAT_ARGB32, size.width, size.height), &cairo_surface_destroy};
}

painter_t paint_on(const image_t& image) {
    painter_t painter(cairo_create(image.get()), &cairo_destroy);
    cairo_set_antialias(painter.get(), CAIRO_ANTIALIAS_NONE); // their edges are those of windows
    cairo_set_line_width(painter.get(), 2);
    cairo_set_line_cap(painter.get(), CAIRO_LINE_CAP_ROUND);
    cairo_set_line_join(painter.get(), CAIRO_LINE_JOIN_ROUND);
    return painter;
}

void set_color(const painter_t& painter, color_t color) {
    cairo_set_source_rgb(painter.get(), color.red_f(), color.green_f(), color.blue_f());
}

void fill_with_edge(const painter_t& painter, color_t color) {
    set_color(painter, color);
    cairo_fill_preserve(painter.get());
    set_color(painter, {});
    cairo_stroke(painter.get());
}

// A long name ends with dots, and never within a letter.
void cut_name(PangoLayout* layout, const string_t& said) {
    const std::unique_ptr<char, decltype(&g_free)> valid(
        g_utf8_make_valid(said.c_str(), static_cast<ptrdiff_t>(said.length())), &g_free);
    const string_t name = valid.get();
    pango_layout_set_text(layout, name.c_str(), static_cast<int>(name.length()));
    if (name.length() <= longest_name)
        return;
    int count = 0;
    const PangoLogAttr* const letters = pango_layout_get_log_attrs_readonly(layout, &count);
    const char* const text = pango_layout_get_text(layout);
    const char* end = text;
    const char* next = text;
    for (int i = 0; i < count && next - text <= static_cast<ptrdiff_t>(longest_name - 3); ++i) {
        if (letters[i].is_cursor_position)
            end = next;
        next = g_utf8_next_char(next);
    }
    pango_layout_set_text(layout, (std::string(text, end) + "...").c_str(), -1);
}

image_t paint_label(const string_t& name, color_t color) {
    const image_t scratch = make_image({1, 1});
    const painter_t measure(cairo_create(scratch.get()), &cairo_destroy);
    const std::unique_ptr<PangoLayout, decltype(&g_object_unref)> layout(
        pango_cairo_create_layout(measure.get()), &g_object_unref);
    PangoFontDescription* const font = pango_font_description_from_string("Sans");
    pango_font_description_set_absolute_size(font, font_size * PANGO_SCALE);
    pango_layout_set_font_description(layout.get(), font);
    pango_font_description_free(font);
    pango_layout_set_single_paragraph_mode(layout.get(), TRUE);
    cut_name(layout.get(), name);
    extent_t text;
    pango_layout_get_pixel_size(layout.get(), &text.width, &text.height);

    const extent_t size = {text.width + 4, std::max(text.height, label_height)};
    image_t label = make_image(size);
    const painter_t painter(cairo_create(label.get()), &cairo_destroy);
    set_color(painter, color);
    cairo_paint(painter.get());
    set_color(painter, {});
    cairo_move_to(painter.get(), 2, (size.height - text.height) / 2);
    pango_cairo_show_layout(painter.get(), layout.get());
    return label;
}

image_t paint_arrow(const image_t& label, color_t color) {
    const extent_t size = {
        std::max(arrow_size.width, label_place.x + cairo_image_surface_get_width(label.get())),
        std::max(arrow_size.height, label_place.y + cairo_image_surface_get_height(label.get()))};
    image_t image = make_image(size);
    const painter_t painter = paint_on(image);
    cairo_set_source_surface(painter.get(), label.get(), label_place.x, label_place.y);
    cairo_paint(painter.get());
    for (const point_t corner : arrow)
        cairo_line_to(painter.get(), corner.x, corner.y);
    cairo_close_path(painter.get());
    fill_with_edge(painter, color);
    return image;
}

} // namespace

remote_pointer_t::remote_pointer_t(feature_session_t& session, overlay_screen_t& screen,
                                   std::shared_ptr<colors_t> shared)
    : session_feature_t({permission_id_t::user_pointer}), session_(session), screen_(screen),
      colors_(std::move(shared)) {
    {
        const std::lock_guard guard(colors_->mutex);
        const auto rarest = std::ranges::min_element(colors_->users);
        color_ = static_cast<size_t>(rarest - colors_->users.begin());
        ++*rarest;
    }
    screen_.x11().watch_add(next_look_, {this, &remote_pointer_t::follow});
    screen_.x11().watch_add(hiding_, {this, &remote_pointer_t::hide});
    screen_.x11().watch_add(next_step_, {this, [this] { step(); }});
}

remote_pointer_t::~remote_pointer_t() {
    screen_.x11().watch_remove(next_look_);
    screen_.x11().watch_remove(hiding_);
    screen_.x11().watch_remove(next_step_);
    screen_.x11().send([this] {
        hide();
        rings_.clear();
    });
    const std::lock_guard guard(colors_->mutex);
    --colors_->users.at(color_);
}

void remote_pointer_t::set_active(bool on) {
    const local::person_t viewer = session_.peer_identity();
    const bool has_name = !viewer.name.is_empty() && viewer.name != "-";
    // Here, since the first text that a process writes has to wait for fonts.
    const image_t label = on ? paint_label(has_name ? viewer.name : viewer.address, colors[color_]) : nullptr;
    screen_.x11().send([&] {
        label_ = label;
        arrow_ = nullptr;
    });
}

void remote_pointer_t::on_pointer(const event_t& event, bool is_played) {
    if (!std::exchange(is_pointing_, !is_played) && is_played)
        return;
    const std::lock_guard guard(mutex_);
    const bool is_told = news_.has_value();
    news_t& news = is_told ? *news_ : news_.emplace();
    news.place = is_played ? std::nullopt : std::optional(event.place);
    if (!is_played && event.buttons & peer::pointer_t::left_up) {
        news.clicks.push_back(event.place);
        if (news.clicks.size() > most_rings)
            news.clicks.pop_front();
    }
    if (!is_told) // no faster than screens show it
        next_look_.schedule(static_cast<uint64_t>(
            std::max<int64_t>(static_cast<int64_t>(step_us) - since_look_.elapsed(), 0)));
}

void remote_pointer_t::follow() {
    news_t news;
    {
        const std::lock_guard guard(mutex_);
        if (!news_)
            return;
        news = *std::exchange(news_, {});
        since_look_.restart();
    }
    if (!label_)
        return;
    try {
        if (news.place)
            show_at(*news.place);
        else
            hide();
        for (const point_t click : news.clicks)
            add_ring(click);
    } catch (const x11_exception_t& error) {
        log_write_l5(log_, "%S", error.message());
        label_ = nullptr;
    }
}

std::unique_ptr<overlay_window_t> remote_pointer_t::open(const rect_t& place) {
    constexpr int32_t level = 2;
    return std::make_unique<overlay_window_t>(
        screen_,
        overlay_window_t::look_t{.name = "arrow", .opacity_percent = opacity_percent, .level = level},
        place);
}

void remote_pointer_t::show_at(point_t place) {
    if (!arrow_) {
        const image_t image = paint_arrow(label_, colors[color_]);
        const extent_t size = {cairo_image_surface_get_width(image.get()),
                               cairo_image_surface_get_height(image.get())};
        arrow_ = open({place, size});
        arrow_->set_picture_size(size);
        arrow_->paint(image.get());
        arrow_->set_shape(opaque_parts(image.get()));
    }
    arrow_->move_to(place);
    arrow_->show(true);
    hiding_.schedule(hide_after_us);
}

void remote_pointer_t::hide() {
    if (!arrow_)
        return;
    arrow_ = nullptr;
    hiding_.cancel();
}

// --- Rings

void remote_pointer_t::add_ring(point_t center) {
    if (rings_.size() == most_rings)
        rings_.pop_front();
    const point_t corner = center - point_t{ring_size / 2, ring_size / 2};
    rings_.push_back({.window = open({corner, {ring_size, ring_size}})});
    rings_.back().window->set_picture_size({ring_size, ring_size});
    step(rings_.back());
    rings_.back().window->show(true);
    next_step_.schedule(step_us);
}

void remote_pointer_t::step() {
    std::erase_if(rings_, [this](ring_t& ring) { return !step(ring); });
    if (rings_.empty())
        return;
    rings_.back().window->wait_until_painted();
    next_step_.schedule(step_us);
}

bool remote_pointer_t::step(ring_t& ring) {
    ring.size += ring.grows ? ring_growth : -ring_growth;
    if (ring.size <= 0)
        return false;
    if (ring.size >= ring_size) {
        ring.size = ring_size;
        ring.grows = false;
    }
    const image_t image = make_image({ring_size, ring_size});
    const painter_t painter = paint_on(image);
    constexpr double middle = ring_size / 2.0;
    cairo_arc(painter.get(), middle, middle, ring.size / 2.0, 0, 2 * G_PI);
    cairo_clip_preserve(painter.get());
    fill_with_edge(painter, colors[color_]);
    ring.window->paint(image.get());
    ring.window->set_shape(opaque_parts(image.get()));
    return true;
}

feature_maker_t remote_pointers() {
    return [colors = std::make_shared<remote_pointer_t::colors_t>()](
               feature_session_t& session) -> std::unique_ptr<session_feature_t> {
        return std::make_unique<remote_pointer_t>(session, session.process().desktop->overlays, colors);
    };
}

} // namespace app
