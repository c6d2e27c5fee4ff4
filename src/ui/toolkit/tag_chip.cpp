#include "ui/toolkit/tag_chip.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"

namespace app {

namespace {

constexpr color_t chip_grey = rgb(216, 216, 216);

string_t last_part(const string_t& tag) {
    const uint32_t slash = tag.rfind("/");
    return slash == string_t::not_found ? tag : tag.substr(slash + 1);
}

string_t name_among(const string_t& tag, std::span<const string_t> beside) {
    const string_t name = last_part(tag);
    const bool is_clear = std::ranges::none_of(
        beside, [&](const string_t& other) { return other != tag && last_part(other) == name; });
    return is_clear ? name : tag;
}

} // namespace

tag_chip_t::tag_chip_t(const string_t& tag, tags_t beside, keys_t keys)
    : control_t(keys), content_({.spacing = 5}) {
    auto name = label(name_among(tag, beside), {.color = rgb(34, 34, 34), .is_cut = true});
    content_.add(gap({5, 24}), std::move(name), gap({5, -1}));
    set_content(content_);
    set_tooltip(tag);
    signals_t(this, gtk()).connect<&tag_chip_t::on_press>("button-press-event");
}

std::unique_ptr<tag_chip_t> tag_chip_t::removable(const string_t& tag, tags_t beside,
                                                  callable_t<void()> removed) {
    std::unique_ptr<tag_chip_t> chip(new tag_chip_t(tag, beside, keys_t::none));
    chip->content_.add(
        button("",
               std::move(removed),
               {.drawing = {"cross", 12}, .fill = chip_grey, .has_outline = false, .size = {24, 24}}));
    return chip;
}

std::unique_ptr<tag_chip_t> tag_chip_t::choice(const string_t& tag, tags_t beside,
                                               callable_t<void()> chosen) {
    std::unique_ptr<tag_chip_t> chip(new tag_chip_t(tag, beside, keys_t::space_and_return));
    chip->chosen_ = std::move(chosen);
    return chip;
}

// The first click of two comes here as well, and does nothing.
void tag_chip_t::click() {
    GdkEvent* const event = gtk_get_current_event();
    const bool is_click = event && event->type == GDK_BUTTON_RELEASE; // else a key, or a screen reader
    if (event)
        gdk_event_free(event);
    if (!is_click)
        call_handler(chosen_);
}

bool tag_chip_t::on_press(GdkEventButton* event) {
    if (event->type == GDK_2BUTTON_PRESS)
        call_handler(chosen_);
    return false;
}

void tag_chip_t::draw(cairo_t* to, extent_t size) {
    fill(to, rect_t(size), chip_grey);
    frame(to, rect_t(size), is_focused() ? strong_blue : line_grey);
}

} // namespace app
