/*
 * Gathers a frame as a list of items from back to front and paints it in two stages: first into a
 * surface in memory, then from there to the window. begin() starts the list, fill() and draw() of
 * what keep() returned add to it, and present() must come last, as nothing is painted before it.
 * show() compares the list with that of the last frame to find the pixels to draw again. Sizes,
 * both lists and the surface are shared by these steps, so a new size drops what was drawn before.
 */
#include "display/cairo_painter.h"

#include <cairo.h>

#include <algorithm>
#include <cmath>

#include "base/errors/exception.h"
#include "base/errors/log.h"
#include "display/block_map.h"

namespace app {

namespace {

const log_source_t log("cairo");

void check(cairo_status_t status) {
    if (status != CAIRO_STATUS_SUCCESS)
        throw construct_exception_t(log, cairo_status_to_string(status));
}

// Owns its cairo region. A copy is a region of its own, so show() can cut one down without
// touching the other.
class region_t { // of pixels
public:
    region_t() : region_(cairo_region_create()) {}
    explicit region_t(std::span<const rect_t> rects) : region_(nullptr) {
        // Empty rectangles are left out, and those that overlap become one area, so no pixel is
        // counted twice. No rectangles at all give an empty region.
        std::vector<cairo_rectangle_int_t> all;
        for (const rect_t& rect : rects) {
            if (!rect.is_empty())
                all.push_back({rect.left, rect.top, rect.width(), rect.height()});
        }
        region_ = cairo_region_create_rectangles(all.data(), static_cast<int>(all.size()));
    }
    region_t(const region_t& other) : region_(cairo_region_copy(other.region_)) {}
    region_t& operator=(const region_t&) = delete;
    ~region_t() { cairo_region_destroy(region_); }

    bool is_empty() const { return cairo_region_is_empty(region_); }
    void add(const region_t& other) { cairo_region_union(region_, other.region_); }
    void cut_to(const region_t& other) { cairo_region_intersect(region_, other.region_); }
    void take_out(const region_t& other) { cairo_region_subtract(region_, other.region_); }
    // Narrows the clip that the context already has. An empty region would leave an empty path and
    // so clip everything away; show() skips those beforehand.
    void clip(cairo_t* to) const {
        for (int i = 0; i < cairo_region_num_rectangles(region_); ++i) {
            cairo_rectangle_int_t rect;
            cairo_region_get_rectangle(region_, i, &rect);
            cairo_rectangle(to, rect.x, rect.y, rect.width, rect.height);
        }
        cairo_clip(to);
    }

private:
    cairo_region_t* region_;
};

region_t region_of(const rect_t& rect) {
    return region_t({&rect, 1});
}

struct context_t { // of a surface, until the end of a scope
    explicit context_t(cairo_surface_t* surface) : cairo(cairo_create(surface)) {}
    ~context_t() { cairo_destroy(cairo); }
    context_t(const context_t&) = delete;
    context_t& operator=(const context_t&) = delete;
    cairo_t* const cairo;
};

// Where pixels of a picture are seen. Colours are mixed with those of their neighbours when it is scaled.
rect_t seen_place(const rect_t& pixels, extent_t picture, const rect_t& place) {
    // At its own size a picture needs no margin. Otherwise two pixels are added before scaling and
    // two after it. Pixels 10 to 20 of a picture 100 wide, shown 200 wide from 0, become 14 to 46
    // rather than 20 to 40. The result may reach beyond the place.
    const int32_t around = place.extent() == picture ? 0 : 2;
    const auto scaled = [](int32_t at, int32_t seen, int32_t length) {
        return static_cast<double>(at) * seen / length;
    };
    return {
        place.left +
            static_cast<int32_t>(std::floor(scaled(pixels.left - around, place.width(), picture.width))) -
            around,
        place.top +
            static_cast<int32_t>(std::floor(scaled(pixels.top - around, place.height(), picture.height))) -
            around,
        place.left +
            static_cast<int32_t>(std::ceil(scaled(pixels.right + around, place.width(), picture.width))) +
            around,
        place.top +
            static_cast<int32_t>(std::ceil(scaled(pixels.bottom + around, place.height(), picture.height))) +
            around};
}

} // namespace

class cairo_painter_t::kept_t final : public painting_t {
public:
    // Drawing only appends a copy of the item with its new place, so one kept thing can be drawn
    // at several places in a frame. The cast below relies on the painter being the one given here.
    kept_t(cairo_painter_t& painter, item_t item) : painting_t(painter), item_(std::move(item)) {}
    void draw(const rect_t& place) override {
        item_.place = place;
        static_cast<cairo_painter_t&>(*painter_).items_.push_back(item_);
    }

private:
    item_t item_;
};

void cairo_painter_t::free_surface_t::operator()(cairo_surface_t* surface) const {
    cairo_surface_destroy(surface);
}

// Images are compared by the address of their pixels, not by their contents. New pixels inside the
// same picture don't count as a difference here: show() learns of them from the changed blocks.
bool cairo_painter_t::item_t::looks_like(const item_t& other) const {
    return place == other.place && top == other.top && bottom == other.bottom && picture == other.picture &&
           image.row(0) == other.image.row(0);
}

// Paints a gradient when there are no pixels, else the pixels scaled to the place. The gradient
// fills the whole clip, so the caller must have clipped to the item's place, as show() does.
void cairo_painter_t::item_t::draw(cairo_t* to, const surface_t& pixels) const {
    if (!pixels.has_pixels()) {
        cairo_pattern_t* const colors = cairo_pattern_create_linear(0, place.top, 0, place.bottom);
        for (const auto& [at, color] : {std::pair{0, top}, {1, bottom}})
            cairo_pattern_add_color_stop_rgb(colors, at, color.red_f(), color.green_f(), color.blue_f());
        cairo_set_source(to, colors);
        // The context holds its own reference to the pattern, so ours can go before it is painted.
        cairo_pattern_destroy(colors);
        cairo_paint(to);
        return;
    }
    // RGB24 ignores the fourth byte of a picture's pixels, while ARGB32 takes it as alpha, by
    // which the colours are already multiplied.
    const cairo_format_t format = picture ? CAIRO_FORMAT_RGB24 : CAIRO_FORMAT_ARGB32;
    cairo_surface_t* const source = cairo_image_surface_create_for_data(
        const_cast<uint8_t*>(pixels.row(0)), format, pixels.width(), pixels.height(), pixels.stride());
    // The clip is set in window coordinates, so it must come before the translation and scaling.
    // It also bounds the source, which padding makes endless.
    cairo_rectangle(to, place.left, place.top, place.width(), place.height());
    cairo_clip(to);
    cairo_translate(to, place.left, place.top);
    cairo_scale(to,
                static_cast<double>(place.width()) / pixels.width(),
                static_cast<double>(place.height()) / pixels.height());
    cairo_set_source_surface(to, source, 0, 0);
    cairo_surface_destroy(source);
    // This pattern belongs to the context and mustn't be destroyed here.
    cairo_pattern_t* const pattern = cairo_get_source(to);
    cairo_pattern_set_extend(pattern, CAIRO_EXTEND_PAD); // else its edges are mixed with nothing
    cairo_pattern_set_filter(pattern,
                             place.extent() == pixels.size() ? CAIRO_FILTER_NEAREST : CAIRO_FILTER_GOOD);
    cairo_set_operator(to, picture ? CAIRO_OPERATOR_SOURCE : CAIRO_OPERATOR_OVER);
    cairo_paint(to);
}

void cairo_painter_t::begin(extent_t area) {
    // With another size neither the old surface nor the comparison with its items is of use:
    // show() then makes a new surface and draws everything.
    if (area != size_) {
        frame_.reset();
        shown_.clear();
    }
    size_ = area;
    items_.clear();
}

void cairo_painter_t::fill(const rect_t& area, color_t top, color_t bottom) {
    items_.push_back({.place = area, .top = top, .bottom = bottom, .picture = {}, .image = {}});
}

std::unique_ptr<painting_t> cairo_painter_t::keep(const ref_ptr<remote_picture_t>& picture) {
    return std::make_unique<kept_t>(
        *this, item_t{.place = {}, .top = {}, .bottom = {}, .picture = picture, .image = {}});
}

std::unique_ptr<painting_t> cairo_painter_t::keep(const surface_t& image) {
    return std::make_unique<kept_t>(
        *this, item_t{.place = {}, .top = {}, .bottom = {}, .picture = {}, .image = image});
}

void cairo_painter_t::present(cairo_t* window, std::span<const rect_t> lost) {
    // A view port shows one picture. It mustn't change from its first look until the last pixel is drawn.
    const auto item = std::ranges::find_if(items_, [](const item_t& one) { return one.picture.get(); });
    const bool is_shown =
        item != items_.end() && item->picture->read([&](const surface_t& pixels, const block_map_t& changed) {
            show(window, lost, pixels, changed);
        });
    if (!is_shown)
        show(window, lost, {}, block_map_t());
}

void cairo_painter_t::show(cairo_t* window, std::span<const rect_t> lost, const surface_t& pixels,
                           const block_map_t& changed) {
    const rect_t whole(size_);
    if (!frame_) { // in memory that the X server shares, where it can
        frame_.reset(cairo_surface_create_similar_image(
            cairo_get_target(window), CAIRO_FORMAT_RGB24, size_.width, size_.height));
        check(cairo_surface_status(frame_.get()));
    }

    const auto last = std::exchange(shown_, {}); // should this one fail, all is drawn next time
    std::vector<rect_t> news;
    if (last.empty())
        news.push_back(whole);
    // Items are compared by their position in the list. If the last frame had a third item and
    // this one has two, the third's place is drawn again to uncover what lay behind it. An item
    // that moved needs both its old and its new place.
    for (size_t i = 0; i < std::max(items_.size(), last.size()); ++i) {
        const item_t* const now = i < items_.size() ? &items_[i] : nullptr;
        const item_t* const before = i < last.size() ? &last[i] : nullptr;
        if (!now || !before || !now->looks_like(*before)) {
            for (const item_t* item : {now, before}) {
                if (item)
                    news.push_back(item->place);
            }
        } else if (now->picture) {
            for (const rect_t& rect : marked_rects(changed))
                news.push_back(seen_place(rect, pixels.size(), now->place));
        }
    }
    region_t changing(news);
    // Places and the margins of scaled blocks may lie partly outside the frame.
    changing.cut_to(region_of(whole));

    // What lies in front hides what lies behind, except for images, which may be translucent.
    std::vector<region_t> visible;
    region_t rest = changing;
    // Goes from front to back, with what is still uncovered in rest. A fill behind an opaque
    // picture thus gets only the changed pixels around it. An image leaves rest as it is, so what
    // lies behind it is drawn first and shows through.
    for (size_t i = items_.size(); i-- > 0;) {
        const region_t place = region_of(items_[i].place);
        visible.emplace_back(rest).cut_to(place);
        if (!items_[i].image.has_pixels())
            rest.take_out(place);
    }
    // The regions were gathered from front to back, so the last one belongs to the rearmost item.
    // One is removed for each item, drawn or not, to keep both lists in step.
    for (const item_t& item : items_) {
        if (!visible.back().is_empty()) {
            // A new context for each item, else its clip and scale would stay for the next one.
            const context_t context(frame_.get());
            visible.back().clip(context.cairo);
            item.draw(context.cairo, item.picture ? pixels : item.image);
            check(cairo_status(context.cairo));
        }
        visible.pop_back();
    }

    // Lost parts are added only now: the surface still has their pixels, so they are copied to the
    // window but not drawn again.
    changing.add(region_t(lost));
    if (!changing.is_empty()) {
        cairo_save(window);
        changing.clip(window);
        cairo_set_source_surface(window, frame_.get(), 0, 0);
        cairo_set_operator(window, CAIRO_OPERATOR_SOURCE);
        cairo_paint(window);
        cairo_restore(window);
        check(cairo_status(window));
    }
    shown_ = items_;
}

} // namespace app
