/*
 * Keeps a list of all rows and one of those selected, and changes the latter by mouse and keys.
 * The area receives the keys and passes them to selection_t, which works out the rows meant; each
 * of them then goes through selectable_t::select(), where list, cursor, anchor, screen reader and
 * look are brought up to date. Rows enter and leave the lists in their constructor and destructor,
 * and the area registers itself too, so the selection must outlive them all.
 */
#include "ui/toolkit/selection.h"

#include <gdk/gdkkeysyms.h>

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/keys.h"
#include "ui/toolkit/page_scroll.h"
#include "ui/toolkit/paint.h"

namespace app {

void selection_t::clear() {
    // A copy, since each call below takes its row out of members_.
    const std::vector<selectable_t*> members = members_;
    for (selectable_t* const member : members)
        member->select(false, false);
}

// From top to bottom, and from left to right where they stand side by side.
std::vector<selectable_t*> selection_t::on_screen() const {
    std::vector<std::pair<rect_t, selectable_t*>> rows;
    for (selectable_t* const row : all_) {
        const auto* const widget = dynamic_cast<const widget_t*>(row);
        // Rows that are hidden or disabled can't be reached by keys, nor can those that are no
        // widgets.
        if (widget && gtk_widget_get_mapped(widget->gtk()) && widget->is_enabled())
            rows.emplace_back(widget->place(), row);
    }
    // Tiles whose top and left are 0, 100 and 0, 0 and 50, 0 come out as the second, the first,
    // the third.
    std::ranges::sort(rows, {}, [](const auto& row) { return std::pair(row.first.top, row.first.left); });
    std::vector<selectable_t*> result;
    for (const auto& [place, row] : rows)
        result.push_back(row);
    return result;
}

void selection_t::select_up_to(selectable_t* row) {
    const std::vector<selectable_t*> rows = on_screen();
    const auto at = std::ranges::find(rows, row);
    const auto from = std::ranges::find(rows, anchor_);
    // Without an anchor, or with one that is hidden by now, this is a plain click.
    if (at == rows.end() || from == rows.end())
        return row->select(true, true);
    // select() moves the anchor to each row it selects. It is kept here and put back below, so
    // that the next Shift step still counts from the same row.
    selectable_t* const anchor = anchor_;
    // The anchor may stand on either side: with rows a to d, anchor c and row a, this is a, b, c.
    // The 1 is there because the end of a range isn't part of it.
    const std::vector<selectable_t*> wanted(std::min(at, from), std::max(at, from) + 1);
    for (selectable_t* const each : std::vector(members_))
        if (std::ranges::find(wanted, each) == wanted.end())
            each->select(false, false);
    for (selectable_t* const each : wanted)
        if (!each->is_selected())
            each->select(true, false);
    anchor_ = anchor;
    cursor_ = row;
}

void selection_t::go(step_t step, bool up_to) {
    const std::vector<selectable_t*> rows = on_screen();
    if (rows.empty())
        return;
    // If the cursor is unset or out of sight, a step in either direction leads to the first row.
    // At both ends, the cursor stays where it is.
    const auto at = std::ranges::find(rows, cursor_);
    selectable_t* to = rows.front();
    if (step == step_t::last)
        to = rows.back();
    else if (step != step_t::first && at != rows.end())
        to =
            step == step_t::next ? (at + 1 == rows.end() ? *at : at[1]) : (at == rows.begin() ? *at : at[-1]);
    if (up_to)
        select_up_to(to);
    else
        to->select(true, true);
    GtkWidget* const widget = dynamic_cast<const widget_t*>(to)->gtk();
    page_of(widget).move_to(rect_t({0, 0}, {widget->allocation.width, widget->allocation.height}));
}

void selection_t::select_all() {
    for (selectable_t* const row : on_screen())
        if (!row->is_selected())
            row->select(true, false);
}

selectable_t::selectable_t(selection_t& selection) : selection_(selection) {
    selection.all_.push_back(this);
}

selectable_t::~selectable_t() {
    std::erase(selection_.all_, this);
    std::erase(selection_.members_, this);
    // With the cursor gone, the next arrow key starts at the first row; with the anchor gone,
    // Shift selects a single one.
    for (selectable_t** const place : {&selection_.cursor_, &selection_.anchor_})
        if (*place == this)
            *place = nullptr;
}

// The others are only deselected when this one is turned on. If it was selected itself, clear()
// turns it off first, so on_selected() hears false and then true.
void selectable_t::select(bool on, bool no_others) {
    if (on && no_others)
        selection_.clear();
    is_selected_ = on;
    // The list holds a row once at the most, though select(true) may come again for one that is in
    // it.
    auto& members = selection_.members_;
    if (!on)
        std::erase(members, this);
    else if (std::ranges::find(members, this) == members.end())
        members.push_back(this);
    // Turning a row off leaves both where they are, so the keys go on from there.
    if (on)
        selection_.cursor_ = selection_.anchor_ = this;
    if (const auto* const widget = dynamic_cast<const widget_t*>(this))
        atk_object_notify_state_change(gtk_widget_get_accessible(widget->gtk()), ATK_STATE_SELECTED, on);
    on_selected(on);
}

void selectable_t::select_by_mouse(uint32_t button, bool with_control, bool with_shift) {
    if (selection_.area_)
        selection_.area_->grab_focus();
    switch (button) {
    case 1:
        if (with_shift)
            return selection_.select_up_to(this);
        return with_control ? select(!is_selected_, false) : select(true, true);
    case 3:
        return select(true, !is_selected_); // a menu for all that are selected follows
    default:
        // The other buttons, such as the middle one, deselect this row alone.
        return select(false, true);
    }
}

selection_area_t::selection_area_t(selection_t& selection, child_t content)
    : container_t(gtk_event_box_new()), selection_(selection) {
    selection.area_ = this;
    gtk_event_box_set_visible_window(GTK_EVENT_BOX(gtk()), FALSE);
    gtk_widget_set_can_focus(gtk(), TRUE);
    gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(content)).widget);
    signals_t(this, gtk())
        .connect<&selection_area_t::on_button_press>("button-press-event")
        .connect<&selection_area_t::on_key_press>("key-press-event")
        .connect<&selection_area_t::on_popup_menu>("popup-menu")
        .connect<&selection_area_t::on_focus>("focus-in-event")
        .connect<&selection_area_t::on_focus>("focus-out-event")
        .connect<&selection_area_t::on_expose>("expose-event", true);
}

selection_area_t::~selection_area_t() {
    selection_.area_ = nullptr;
}

// GTK would scroll to the start of the whole area.
void selection_area_t::grab_focus() {
    GtkAdjustment* const scroll = page_of(gtk()).scroll;
    // The position is read before the focus moves and set again after it. Outside a scrolled page
    // there is none to keep.
    const double value = scroll ? gtk_adjustment_get_value(scroll) : 0;
    gtk_widget_grab_focus(gtk());
    if (scroll)
        gtk_adjustment_set_value(scroll, value);
}

bool selection_area_t::on_button_press(GdkEventButton* event) { // beside the rows
    grab_focus();
    if (event->button == 1)
        selection_.clear();
    return true;
}

bool selection_area_t::on_key_press(GdkEventKey* event) {
    const uint32_t key = event->keyval;
    const bool with_control = event->state & GDK_CONTROL_MASK;
    using enum selection_t::step_t;
    constexpr struct {
        uint32_t keys[4];
        selection_t::step_t step;
    } steps[] = {{{GDK_KEY_Up, GDK_KEY_KP_Up, GDK_KEY_Left, GDK_KEY_KP_Left}, previous},
                 {{GDK_KEY_Down, GDK_KEY_KP_Down, GDK_KEY_Right, GDK_KEY_KP_Right}, next},
                 {{GDK_KEY_Home, GDK_KEY_KP_Home}, first},
                 {{GDK_KEY_End, GDK_KEY_KP_End}, last}};
    for (const auto& [keys, step] : steps) {
        if (std::ranges::find(keys, key) == std::end(keys))
            continue;
        selection_.go(step, event->state & GDK_SHIFT_MASK);
        return true;
    }
    if (with_control && (key == GDK_KEY_a || key == GDK_KEY_A)) {
        selection_.select_all();
        return true;
    }
    const bool is_delete = key == GDK_KEY_Delete || key == GDK_KEY_KP_Delete;
    // A copy, so that the call may replace the handler, or even end this area, while it runs.
    const callable_t<void()> asked = is_delete ? delete_asked_ : is_return(key) ? opened_ : nullptr;
    // A key held down asks only once. It still counts as handled, as it does with nothing
    // selected, so nobody else acts on it.
    if (asked && !selection_.members().empty() && !is_repeated(event))
        asked();
    return static_cast<bool>(asked);
}

bool selection_area_t::on_popup_menu() {
    const callable_t<void()> asked = menu_asked_;
    if (asked)
        asked();
    return static_cast<bool>(asked);
}

bool selection_area_t::on_focus(GdkEventFocus* event) {
    is_focused_ = event->in;
    redraw();
    return false;
}

bool selection_area_t::on_expose(GdkEventExpose* event) {
    const canvas_t canvas(gtk(), event);
    if (is_focused_)
        frame(canvas, rect_t(canvas.size()), strong_blue);
    return false;
}

} // namespace app
