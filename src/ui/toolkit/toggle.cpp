/*
 * Keeps whether a control is on, and draws check boxes and radio options. A click changes the
 * state and then goes on to control_t, while set_on() does the former alone. The members of a
 * radio group share one list of plain pointers, through which the one that is turned on turns off
 * the others.
 */
#include "ui/toolkit/toggle.h"

#include <gtk/gtk.h>

#include <algorithm>

#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

toggle_t::toggle_t(keys_t keys, buttons_t buttons, bool stays_on, const radio_group_t* group)
    : control_t(keys, buttons), stays_on_(stays_on), group_(group ? group->members_ : nullptr) {
    if (!group_)
        return;
    // Asked before joining: whoever finds the list empty starts as the one that is on.
    is_on_ = group_->empty();
    group_->push_back(this);
}

toggle_t::~toggle_t() {
    // The others would otherwise call a deleted control. None of them is turned on in its place.
    if (group_)
        std::erase(*group_, this);
}

void toggle_t::set_on(bool on) {
    if (is_on_ == on)
        return;
    is_on_ = on;
    on_look_changed();
    redraw();
    tell_spoken_state(gtk(), on);
    // Goes one level deep: the others get false, and with that they don't walk the list
    // themselves.
    for (size_t i = 0; group_ && on && i < group_->size(); ++i) {
        if ((*group_)[i] != this)
            (*group_)[i]->set_on(false);
    }
}

spoken_role_t toggle_t::role() const {
    return group_ ? spoken_role_t::radio_option : stays_on_ ? spoken_role_t::toggle : spoken_role_t::button;
}

void toggle_t::click() {
    // In a group a click can turn on but not off; outside, it alternates. A plain button leaves
    // its state alone.
    if (group_ || stays_on_)
        set_on(group_ || !is_on_);
    control_t::click();
}

namespace {

constexpr int32_t mark_size = 14;
constexpr color_t mark_blue = rgb(25, 91, 205);
constexpr color_t disabled_mark = {65, 65, 65, 102};

// A mark that stands at the first line of its text, also when that is wrapped.
std::unique_ptr<row_t> marked(widget_t& text) {
    return row({.spacing = 5}, gap({mark_size, mark_size + 2}), grow(text));
}

// The marks are drawn for the usual font. Others have higher lines.
void move_to_first_line(cairo_t* to, const label_t& text) {
    PangoLayout* const layout = gtk_label_get_layout(GTK_LABEL(text.gtk()));
    PangoRectangle line;
    pango_layout_line_get_pixel_extents(pango_layout_get_line_readonly(layout, 0), nullptr, &line);
    // A line of 22 and a mark of 14 give 4, less 1 because the marks are drawn one unit down: 3
    // pixels at a scale of 1. A line lower than the mark counts as 0.
    cairo_translate(to, 0, std::max(0, (line.height - scaled(mark_size)) / 2) - scaled(1));
}

// Not the mark: its own frame says too little.
void frame_text(cairo_t* to, extent_t size) {
    frame(to, {scaled(mark_size + 2), 0, size.width, size.height}, strong_blue);
}

} // namespace

check_box_t::check_box_t(const string_t& text, callable_t<void()> changed)
    : toggle_t(keys_t::space, buttons_t::any, true), label_(text, wrapped) {
    set_content(marked(label_));
    on_click(std::move(changed));
}

void check_box_t::draw(cairo_t* to, extent_t size) {
    // Before the move to the first line, as this frame surrounds the whole text.
    if (is_focused())
        frame_text(to, size);
    move_to_first_line(to, label_);
    const rect_t box({0, scaled(1)}, scaled(extent_t{mark_size, mark_size}));
    const color_t outline = !is_enabled() ? disabled_mark : is_focused() ? black : dark_grey;
    if (!is_on()) {
        frame(to, box, outline);
        return;
    }
    fill(to, box, is_enabled() ? mark_blue : disabled_mark);
    if (is_enabled() && is_focused())
        frame(to, box, outline);
    set_color(to, white);
    // After the box, whose measures are already scaled and would be scaled twice. The tick is
    // given in unscaled units.
    cairo_scale(to, ui_scale(), ui_scale());
    cairo_set_line_width(to, 2);
    cairo_move_to(to, 3, 8);
    cairo_line_to(to, 6, 11);
    cairo_line_to(to, 11, 5);
    cairo_stroke(to);
}

radio_option_t::radio_option_t(const string_t& text, const radio_group_t& group, callable_t<void()> chosen)
    : toggle_t(keys_t::space, buttons_t::any, true, &group), label_(text, wrapped) {
    set_content(marked(label_));
    on_click(std::move(chosen));
}

void radio_option_t::draw(cairo_t* to, extent_t size) {
    if (is_focused())
        frame_text(to, size);
    move_to_first_line(to, label_);
    cairo_scale(to, ui_scale(), ui_scale());
    constexpr double radius = mark_size / 2.0;
    const auto circle = [to](double reach) { cairo_arc(to, radius, radius + 1, reach, 0, 2 * G_PI); };
    set_color(to, !is_enabled() ? disabled_mark : is_on() || is_focused() ? mark_blue : dark_grey);
    cairo_set_line_width(to, 2);
    // The stroke is 2 wide, so a radius of 6 covers 5 to 7 and just fills the mark's 14.
    circle(radius - 1);
    cairo_stroke(to);
    if (!is_on())
        return;
    // A disabled dot keeps the grey of its ring.
    if (is_enabled())
        set_color(to, black);
    circle(3);
    cairo_fill(to);
}

} // namespace app
