#include "ui/toolkit/tile_view.h"

#include <gdk/gdkkeysyms.h>

#include <algorithm>

#include "base/errors/exception.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/keys.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

constexpr const char* edited_in = "edited in";

} // namespace

void tile_selection_t::clear() {
    bool has_changed = false;
    for (tile_view_t* const view : views_) {
        has_changed |= !view->marked_.empty();
        view->marked_.clear();
        view->redraw();
    }
    tell(has_changed);
}

void tile_selection_t::tell(bool has_changed) {
    if (!has_changed)
        return;
    for (tile_view_t* const view : views_)
        tell_spoken_selection(view->gtk());
    call_handler(changed_);
}

// The handler comes last: it may delete the views.
void tile_selection_t::choose(tile_view_t& view, uint32_t tile, how_t how) {
    const place_t here = {&view, view.tiles_[tile], tile};
    if (cursor_.view)
        cursor_.view->redraw();
    cursor_ = here;
    view.redraw();
    if (how == how_t::cursor)
        return;
    if (how == how_t::toggle && selects_many_) {
        anchor_ = here;
        if (!view.marked_.erase(here.tile))
            view.marked_.insert(here.tile);
        return tell(true);
    }
    if (how != how_t::up_to || !selects_many_ || !anchor_.view)
        anchor_ = here;
    tell(mark(anchor_, here) || how == how_t::only);
}

bool tile_selection_t::mark(const place_t& from, const place_t& to) {
    const auto position = [&](const place_t& place) {
        return std::pair(std::ranges::find(views_, place.view) - views_.begin(),
                         place.view->find(place.tile, place.near));
    };
    const auto [first, last] = std::minmax({position(from), position(to)});
    bool has_changed = false;
    for (auto i = 0; i < std::ssize(views_); ++i) {
        tile_view_t& view = *views_[static_cast<size_t>(i)];
        std::unordered_set<row_key_t> marked;
        if (i >= first.first && i <= last.first) {
            const auto start = view.tiles_.begin() + (i == first.first ? first.second : 0);
            const auto end = i == last.first ? view.tiles_.begin() + last.second + 1 : view.tiles_.end();
            marked.insert(start, end);
        }
        if (marked == view.marked_)
            continue;
        view.marked_ = std::move(marked);
        view.redraw();
        has_changed = true;
    }
    return has_changed;
}

tile_view_t::tile_view_t(const tile_style_t& style, tile_source_t source, tile_selection_t* shared)
    : container_t(make_spoken_rows(*this)), style_(style), source_(std::move(source)),
      selection_(shared ? *shared : own_selection_) {
    selection_.views_.push_back(this);
    gtk_widget_set_can_focus(gtk(), TRUE);
    set_follows_cursor(gtk());
    gtk_widget_set_has_tooltip(gtk(), static_cast<bool>(source_.tooltip));
    gtk_widget_add_events(gtk(),
                          GDK_BUTTON_PRESS_MASK | GDK_BUTTON_RELEASE_MASK | GDK_POINTER_MOTION_MASK |
                              GDK_LEAVE_NOTIFY_MASK | GDK_KEY_PRESS_MASK | GDK_FOCUS_CHANGE_MASK);
    signals_t(this, gtk())
        .connect<&tile_view_t::on_expose>("expose-event")
        .connect<&tile_view_t::on_size_request>("size-request")
        .connect<&tile_view_t::on_size_allocate>("size-allocate", true)
        .connect<&tile_view_t::on_button_press>("button-press-event")
        .connect<&tile_view_t::on_button_release>("button-release-event")
        .connect<&tile_view_t::on_motion>("motion-notify-event")
        .connect<&tile_view_t::on_leave>("leave-notify-event")
        .connect<&tile_view_t::on_focus>("focus-in-event")
        .connect<&tile_view_t::on_focus>("focus-out-event")
        .connect<&tile_view_t::on_key_press>("key-press-event")
        .connect<&tile_view_t::on_popup_menu>("popup-menu")
        .connect<&tile_view_t::on_query_tooltip>("query-tooltip");
}

tile_view_t::~tile_view_t() {
    stop_listening();
    forget_spoken_rows(gtk());
    std::erase(selection_.views_, this);
    for (tile_selection_t::place_t* const place : {&selection_.cursor_, &selection_.anchor_})
        if (place->view == this)
            *place = {};
}

void tile_view_t::set_style(const tile_style_t& style) {
    style_ = style;
    is_cursor_wanted_ = cursor() != nowhere;
    gtk_widget_queue_resize(gtk());
    redraw();
}

// Where the tiles lie follows from their number and the width.

extent_t tile_view_t::tile_size() const {
    const int32_t width = style_.size.width < 0 ? width_ : scaled(style_.size.width);
    return {std::max(1, width), std::max(1, scaled(style_.size.height))};
}
uint32_t tile_view_t::columns() const {
    const int32_t gap = scaled(style_.spacing);
    return static_cast<uint32_t>(std::max(1, (width_ + gap) / (tile_size().width + gap)));
}
int32_t tile_view_t::height_for(uint32_t count) const {
    const int32_t rows = static_cast<int32_t>((count + columns() - 1) / columns());
    const int32_t gap = scaled(style_.spacing);
    return std::max(0, rows * (tile_size().height + gap) - gap);
}
rect_t tile_view_t::area(uint32_t tile) const {
    const extent_t size = tile_size();
    const int32_t gap = scaled(style_.spacing);
    return {{static_cast<int32_t>(tile % columns()) * (size.width + gap),
             static_cast<int32_t>(tile / columns()) * (size.height + gap)},
            size};
}
uint32_t tile_view_t::tile_at(point_t at) const {
    const extent_t size = tile_size();
    const int32_t gap = scaled(style_.spacing);
    const uint32_t column = static_cast<uint32_t>(at.x / (size.width + gap));
    if (at.x < 0 || at.y < 0 || column >= columns())
        return nowhere;
    const uint32_t tile = static_cast<uint32_t>(at.y / (size.height + gap)) * columns() + column;
    return tile < count() && area(tile).contains_point(at) ? tile : nowhere;
}
point_t tile_view_t::within(uint32_t tile, point_t at) const {
    const point_t corner = area(tile).top_left();
    return {unscaled(at.x - corner.x), unscaled(at.y - corner.y)};
}

rect_t tile_view_t::place(uint32_t tile) const {
    const rect_t whole = widget_t::place();
    return {whole.top_left() + area(tile).top_left(), tile_size()};
}

rect_t tile_view_t::cursor_place() const {
    return cursor() == nowhere ? widget_t::place() : place(cursor());
}

uint32_t tile_view_t::find(row_key_t key, uint32_t near) const {
    if (near < count() && tiles_[near] == key)
        return near;
    const auto found = std::ranges::find(tiles_, key);
    return found == tiles_.end() ? nowhere : static_cast<uint32_t>(found - tiles_.begin());
}

uint32_t tile_view_t::cursor() const {
    const auto& place = selection_.cursor_;
    return place.view == this ? find(place.tile, place.near) : nowhere;
}

std::optional<uint32_t> tile_view_t::cursor_tile() const {
    const uint32_t at = cursor();
    return at == nowhere ? std::nullopt : std::optional(at);
}

// As soon as there is room for it.
void tile_view_t::scroll_to(uint32_t tile) {
    const page_scroll_t page = page_of(gtk());
    is_cursor_wanted_ = !page.scroll || gtk()->allocation.height < height_for(count());
    if (!is_cursor_wanted_)
        page.move_to(area(tile));
}

// The tile under the pointer, which may be just about to click, or that with the cursor, if it can be seen;
// then the first ones that can. At the start of a page those may move, so that what comes before them shows.
std::vector<tile_view_t::seen_t> tile_view_t::seen() const {
    std::vector<seen_t> result;
    const page_scroll_t shown = page_of(gtk());
    if (!shown.scroll)
        return result;
    int x = -1, y = -1;
    if (is_pointed_at_)
        gtk_widget_get_pointer(gtk(), &x, &y);
    if (const uint32_t at = tile_at({x, y + shift_}); at != nowhere)
        result.push_back({at, area(at).top});
    if (const uint32_t at = cursor(); at != nowhere && shown.shows(area(at)))
        result.push_back({at, area(at).top});
    if (gtk_adjustment_get_value(shown.scroll) <= 0)
        return result;
    const int32_t row_height = tile_size().height + scaled(style_.spacing);
    for (uint32_t i = static_cast<uint32_t>(std::max(0, shown.top) / row_height) * columns(); i < count();
         ++i) {
        if (area(i).top >= shown.bottom)
            break;
        if (shown.shows(area(i)))
            result.push_back({i, area(i).top});
    }
    return result;
}

bool tile_view_t::is_looked_at_below() const {
    const tile_view_t* const other = selection_.cursor_.view;
    if (!other || other == this ||
        std::ranges::find(selection_.views_, this) > std::ranges::find(selection_.views_, other))
        return false;
    const uint32_t at = other->cursor();
    return at != nowhere && other->shows(at);
}

tile_view_t::before_t tile_view_t::remember() const {
    const page_scroll_t shown = page_of(gtk());
    const int32_t height = height_for(count());
    return {seen(), height, shown.scroll && ((shown.top > 0 && height <= shown.top) || is_looked_at_below())};
}

void tile_view_t::keep_place(const before_t& before, const std::vector<row_key_t>& tiles) {
    if (before.is_above) {
        shift_ += height_for(count()) - before.height;
        return;
    }
    for (const seen_t& each : before.seen)
        if (const uint32_t now = find(tiles[each.tile], each.tile); now != nowhere) {
            shift_ += area(now).top - each.top;
            return;
        }
}

void tile_view_t::show(std::vector<row_key_t> tiles, const std::unordered_set<row_key_t>& hidden) {
    redraw();
    if (tiles == tiles_)
        return;
    const before_t place = remember();
    const std::vector<row_key_t> before = std::exchange(tiles_, std::move(tiles));
    keep_place(place, before);

    std::unordered_set<row_key_t> still;
    for (size_t i = 0; i < tiles_.size() && still.size() < marked_.size(); ++i)
        if (marked_.contains(tiles_[i]))
            still.insert(tiles_[i]);
    for (const row_key_t tile : marked_)
        if (hidden.contains(tile))
            still.insert(tile);
    const bool has_changed = still.size() != marked_.size();
    marked_ = std::move(still);
    // Where a tile was, the next one that is still there has the cursor.
    for (tile_selection_t::place_t* const kept : {&selection_.cursor_, &selection_.anchor_}) {
        if (kept->view != this || find(kept->tile, kept->near) != nowhere)
            continue;
        kept->is_heir = true;
        const std::unordered_set<row_key_t> all(tiles_.begin(), tiles_.end());
        const auto at = std::ranges::find(before, kept->tile);
        const auto next = std::find_if(at, before.end(), [&](row_key_t tile) { return all.contains(tile); });
        if (next != before.end())
            kept->tile = *next;
        else if (count())
            kept->tile = tiles_.back();
        else
            *kept = {};
    }
    if (is_focused_ && !selection_.cursor_.view && count()) // as when the focus comes: keys have a place
        selection_.cursor_ = {this, tiles_.front(), 0, true};
    hovered_ = nowhere;
    gtk_widget_queue_resize(gtk());
    tell_spoken_rows(gtk());

    const std::weak_ptr<char> life = life_;
    if (entry_ && find(edited_tile_, 0) == nowhere)
        end_edit(false);
    else
        place_entry();
    if (!life.expired())
        selection_.tell(has_changed);
}

void tile_view_t::on_size_request(GtkRequisition* needed) {
    needed->width = style_.size.width < 0 ? 1 : scaled(style_.size.width);
    needed->height = height_for(count());
}

void tile_view_t::on_size_allocate(GdkRectangle* place) {
    if (width_ != place->width) {
        const before_t before = remember();
        if (std::exchange(width_, place->width))
            keep_place(before, tiles_);
        gtk_widget_queue_resize(gtk());
        redraw();
        call_handler(width_changed_);
    }
    place_entry();
    if (place->height < height_for(count())) // the room comes with the next call
        return;
    const page_scroll_t shown = page_of(gtk());
    shown.move(std::exchange(shift_, 0));
    if (shown.scroll && std::exchange(is_cursor_wanted_, false) && cursor() != nowhere)
        scroll_to(cursor());
}

bool tile_view_t::on_expose(GdkEventExpose* event) {
    if (event->window != gtk_widget_get_window(gtk()))
        return false;
    const canvas_t canvas(gtk(), event);
    const GdkRectangle& part = event->area;
    const rect_t exposed({part.x, part.y}, {part.width, part.height});
    fill(canvas, exposed, style_.background);
    const int32_t row_height = tile_size().height + scaled(style_.spacing);
    const uint32_t at = is_focused_ && !entry_ ? cursor() : nowhere;
    for (uint32_t tile = static_cast<uint32_t>(exposed.top / row_height) * columns(); tile < count();
         ++tile) {
        const rect_t place = area(tile);
        if (place.top >= exposed.bottom)
            break;
        if (place.bottom <= exposed.top || place.right <= exposed.left || place.left >= exposed.right)
            continue;
        cairo_save(canvas);
        cairo_translate(canvas, place.left, place.top);
        cairo_rectangle(canvas, 0, 0, place.width(), place.height());
        cairo_clip(canvas);
        cell_painter_t painter(gtk(), canvas, place.extent());
        source_.paint(painter,
                      {.tile = tile,
                       .is_selected = is_selected(tile),
                       .pointer = tile == hovered_ ? std::optional(pointer_) : std::nullopt});
        if (tile == at)
            frame(canvas, rect_t(place.extent()), strong_blue);
        cairo_restore(canvas);
    }
    if (is_focused_ && !count())
        frame(canvas, rect_t(canvas.size()), strong_blue);
    return false; // GTK draws the entry over it
}

void tile_view_t::redraw_tile(uint32_t tile) {
    if (tile >= count())
        return;
    const rect_t place = area(tile);
    gtk_widget_queue_draw_area(gtk(), place.left, place.top, place.width(), place.height());
}

std::vector<uint32_t> tile_view_t::selected() const {
    std::vector<uint32_t> result;
    for (uint32_t i = 0; i < count() && result.size() < marked_.size(); ++i)
        if (is_selected(i))
            result.push_back(i);
    return result;
}

void tile_view_t::go_to(uint32_t tile, tile_selection_t::how_t how) {
    scroll_to(tile);
    tell_spoken_focus(gtk(), tile);
    selection_.choose(*this, tile, how);
}

void tile_view_t::select(uint32_t tile) {
    if (tile >= count())
        throw invalid_argument_exception_t("tile");
    is_cursor_wanted_ = true;
    go_to(tile, tile_selection_t::how_t::only);
}

void tile_view_t::deselect(row_key_t key) {
    const bool was_selected = marked_.erase(key) != 0;
    redraw();
    selection_.tell(was_selected);
}

void tile_view_t::go_to_start() {
    shift_ = 0;
    if (GtkAdjustment* const scroll = page_of(gtk()).scroll)
        gtk_adjustment_set_value(scroll, gtk_adjustment_get_lower(scroll));
    if (selection_.cursor_.view == this && marked_.empty() && count())
        selection_.cursor_ = selection_.anchor_ = {this, tiles_.front(), 0};
}

void tile_view_t::select_for_menu(uint32_t tile) {
    selection_.choose(
        *this, tile, is_selected(tile) ? tile_selection_t::how_t::cursor : tile_selection_t::how_t::only);
}

bool tile_view_t::on_focus(GdkEventFocus* event) {
    is_focused_ = event->in;
    const bool comes_by_key = event->in && is_key_handled(); // a click finds its tile where it was
    if (event->in && count() && (!selection_.cursor_.view || (comes_by_key && cursor() == nowhere)))
        selection_.cursor_ = {this, tiles_.front(), 0};
    if (const uint32_t at = cursor(); at != nowhere) {
        redraw_tile(at);
        if (event->in)
            tell_spoken_focus(gtk(), at);
        if (comes_by_key)
            scroll_to(at);
    } else {
        redraw();
    }
    return false;
}

bool tile_view_t::on_button_press(GdkEventButton* event) {
    if (event->window != gtk_widget_get_window(gtk()))
        return false;
    const std::weak_ptr<char> life = life_;
    const point_t at = {static_cast<int32_t>(event->x), static_cast<int32_t>(event->y)};
    uint32_t tile = tile_at(at);
    if (event->type == GDK_2BUTTON_PRESS) { // twice on the same one, whatever has come or gone between
        if (pressed_ && pressed_->button && pressed_->is_another)
            pressed_.reset();
        if (event->button == 1 && tile != nowhere && pressed_ && pressed_->is_second && !pressed_->button &&
            pressed_->tile == tiles_[tile])
            call_handler(opened_, tile);
        return true;
    }
    if (event->type != GDK_BUTTON_PRESS)
        return true;

    const row_key_t key = tile == nowhere ? 0 : tiles_[tile];
    const point_t place = tile == nowhere ? point_t() : within(tile, at);
    grab_focus(); // which ends what is being written elsewhere, and its owner may show other tiles then
    if (life.expired())
        return true;
    if (tile != nowhere && (tile = find(key, tile)) == nowhere)
        return true;
    using enum tile_selection_t::how_t;
    if (event->button == 3) {
        if (tile == nowhere && is_menu_for_tiles_)
            return true;
        if (tile == nowhere)
            selection_.clear();
        else
            select_for_menu(tile);
        if (!life.expired())
            call_handler(menu_asked_);
        return true;
    }
    if (event->button != 1)
        return true;
    const std::optional<tile_button_t> button =
        tile != nowhere && source_.button_at ? source_.button_at(tile, place) : std::nullopt;
    const bool is_second = pressed_ && tile != nowhere && pressed_->tile == key && !pressed_->button;
    const std::optional<row_key_t> clicked = std::exchange(clicked_, std::nullopt);
    pressed_.reset();
    if (tile == nowhere) {
        if (!(event->state & (GDK_CONTROL_MASK | GDK_SHIFT_MASK)))
            selection_.clear();
        return true;
    }
    pressed_ = {key, button, is_second, clicked && clicked != key};
    if (button && !button->selects)
        return true;
    if (button)
        select_for_menu(tile);
    else
        selection_.choose(*this,
                          tile,
                          event->state & GDK_CONTROL_MASK ? toggle
                          : event->state & GDK_SHIFT_MASK ? up_to
                                                          : only);
    return true;
}

bool tile_view_t::on_button_release(GdkEventButton* event) {
    if (event->button != 1 || !pressed_ || !pressed_->button)
        return false;
    const point_t at = {static_cast<int32_t>(event->x), static_cast<int32_t>(event->y)};
    const uint32_t tile = tile_at(at);
    const std::optional<tile_button_t> button = tile != nowhere && tiles_[tile] == pressed_->tile
                                                    ? source_.button_at(tile, within(tile, at))
                                                    : std::nullopt;
    const bool is_click = button && button->place == pressed_->button->place;
    clicked_ = pressed_->tile;
    pressed_.reset();
    if (is_click)
        call_handler(button_clicked_, tile, within(tile, at));
    return true;
}

bool tile_view_t::on_motion(GdkEventMotion* event) {
    if (event->window != gtk_widget_get_window(gtk()))
        return false;
    is_pointed_at_ = true;
    const point_t at = {static_cast<int32_t>(event->x), static_cast<int32_t>(event->y)};
    redraw_tile(hovered_);
    hovered_ = tile_at(at);
    if (hovered_ != nowhere)
        pointer_ = within(hovered_, at);
    redraw_tile(hovered_);
    return false;
}

bool tile_view_t::on_leave(GdkEventCrossing* /*event*/) {
    is_pointed_at_ = false;
    redraw_tile(std::exchange(hovered_, nowhere));
    return false;
}

bool tile_view_t::on_query_tooltip(int32_t x, int32_t y, int32_t is_by_key, void* tooltip) {
    const uint32_t tile = is_by_key ? cursor() : tile_at({x, y});
    if (tile == nowhere || !source_.tooltip)
        return false;
    const rect_t place = area(tile);
    const string_t text = source_.tooltip(tile, is_by_key ? point_t() : within(tile, {x, y}));
    const GdkRectangle tip = {place.left, place.top, place.width(), place.height()};
    gtk_tooltip_set_text(GTK_TOOLTIP(tooltip), text.c_str());
    gtk_tooltip_set_tip_area(GTK_TOOLTIP(tooltip), &tip);
    return !text.is_empty();
}

bool tile_view_t::on_popup_menu() {
    const std::weak_ptr<char> life = life_;
    if (entry_ || !menu_asked_)
        return false;
    if (const uint32_t at = cursor(); at != nowhere) {
        scroll_to(at);
        select_for_menu(at);
    }
    if (!life.expired())
        call_handler(menu_asked_);
    return true;
}

tile_view_t* tile_view_t::next_view(int32_t direction) const {
    const auto& views = selection_.views_;
    for (auto i = std::ranges::find(views, this) - views.begin() + direction; i >= 0 && i < std::ssize(views);
         i += direction)
        if (tile_view_t* const view = views[static_cast<size_t>(i)];
            view->count() && gtk_widget_get_mapped(view->gtk()))
            return view;
    return nullptr;
}

// Whether the key leads somewhere.
bool tile_view_t::step(uint32_t key, tile_selection_t::how_t how) {
    const uint32_t at = cursor();
    const uint32_t in_row = columns();
    const uint32_t last = count() - 1;
    const page_scroll_t shown = page_of(gtk());
    const uint32_t rows_shown = static_cast<uint32_t>(
        std::max(1, (shown.bottom - shown.top) / (tile_size().height + scaled(style_.spacing))));
    const bool is_in_last_row = at != nowhere && at / in_row == last / in_row;
    int32_t direction = 0; // to another view
    uint32_t to = at;
    switch (key) {
    case GDK_KEY_Left:
    case GDK_KEY_KP_Left:
        at ? --to : direction = -1;
        break;
    case GDK_KEY_Right:
    case GDK_KEY_KP_Right:
        at < last ? ++to : direction = 1;
        break;
    case GDK_KEY_Up:
    case GDK_KEY_KP_Up:
        at >= in_row ? to -= in_row : direction = -1;
        break;
    case GDK_KEY_Down:
    case GDK_KEY_KP_Down:
        is_in_last_row ? direction = 1 : to = std::min(at + in_row, last);
        break;
    case GDK_KEY_Page_Up:
    case GDK_KEY_KP_Page_Up:
        to = at >= in_row * rows_shown ? at - in_row * rows_shown : at % in_row;
        break;
    case GDK_KEY_Page_Down:
    case GDK_KEY_KP_Page_Down:
        to = std::min(at + in_row * rows_shown, last);
        break;
    case GDK_KEY_Home:
    case GDK_KEY_KP_Home:
        to = 0;
        break;
    case GDK_KEY_End:
    case GDK_KEY_KP_End:
        to = last;
        break;
    default:
        return false;
    }
    if (at == nowhere) {
        go_to(key == GDK_KEY_End || key == GDK_KEY_KP_End ? last : 0, how);
    } else if (!direction) {
        go_to(to, how);
    } else if (tile_view_t* const other = next_view(direction)) {
        const bool is_up_or_down =
            key == GDK_KEY_Up || key == GDK_KEY_KP_Up || key == GDK_KEY_Down || key == GDK_KEY_KP_Down;
        const uint32_t column = is_up_or_down ? at % in_row : direction > 0 ? 0 : other->columns() - 1;
        const uint32_t end = other->count() - 1;
        const uint32_t first_in_row = direction > 0 ? 0 : end / other->columns() * other->columns();
        other->grab_focus();
        other->go_to(std::min(first_in_row + std::min(column, other->columns() - 1), end), how);
    }
    return true;
}

bool tile_view_t::on_key_press(GdkEventKey* event) {
    const uint32_t key = event->keyval;
    is_pointed_at_ = false;
    if (entry_) // it has had the key; no arrow is to leave it
        return key != GDK_KEY_Tab && key != GDK_KEY_ISO_Left_Tab;
    if (!count())
        return false;
    using enum tile_selection_t::how_t;
    const bool with_control = event->state & GDK_CONTROL_MASK;
    if (event->state & gtk_accelerator_get_default_mod_mask() & ~(GDK_SHIFT_MASK | GDK_CONTROL_MASK))
        return false;
    if (is_control_with(event, GDK_KEY_a)) {
        if (selection_.selects_many_)
            selection_.tell(selection_.mark({this, tiles_.front(), 0}, {this, tiles_.back(), count() - 1}));
        return true;
    }
    const bool is_right = key == GDK_KEY_Right || key == GDK_KEY_KP_Right;
    if (this->cursor() != nowhere && (is_right || key == GDK_KEY_Left || key == GDK_KEY_KP_Left) &&
        call_handler(turned_, this->cursor(), is_right))
        return true;
    if (step(key, with_control ? cursor : event->state & GDK_SHIFT_MASK ? up_to : only))
        return true;

    const uint32_t at = this->cursor();
    if (at == nowhere)
        return false;
    if (key == GDK_KEY_space && !search_.is_letter(event)) {
        selection_.choose(*this, at, with_control ? toggle : only);
        return true;
    }
    if (is_return(key)) {
        const callable_t<void(uint32_t)> opened = opened_;
        if (opened && !is_repeated(event))
            opened(at);
        return static_cast<bool>(opened);
    }
    if (key == GDK_KEY_F2 && edited_) {
        if (!source_.is_editable || source_.is_editable(at))
            edit(at);
        return true;
    }
    if (key == GDK_KEY_Delete || key == GDK_KEY_KP_Delete) {
        const callable_t<void()> asked = delete_asked_;
        if (asked && !is_repeated(event))
            asked();
        return static_cast<bool>(asked);
    }
    if (!search_.is_letter(event))
        return false;
    if (const std::optional<uint32_t> found = search_.find(event, at, count(), source_.name))
        go_to(*found, only);
    return true;
}

// A name that is being written.

void tile_view_t::edit(uint32_t tile, const std::optional<string_t>& draft) {
    const std::weak_ptr<char> life = life_;
    const row_key_t key = tiles_.at(tile);
    select(tile);
    if (life.expired() || find(key, tile) == nowhere)
        return;
    edited_tile_ = key;
    entry_ = std::make_unique<entry_t>(entry_style_t{}, [this] { end_edit(true); });
    g_object_set_data(G_OBJECT(entry_->field()), edited_in, this);
    name_before_ = source_.name(find(key, tile));
    entry_->set_text(draft.value_or(name_before_));
    if (replace_input_)
        entry_->replace_input(replace_input_);
    gtk_fixed_put(GTK_FIXED(gtk()), take(*entry_).widget, 0, 0);
    place_entry();
    entry_->grab_focus();
    entry_->on_escape([this] { end_edit(false); });
    entry_->on_focus([this](bool has_it) {
        if (!has_it)
            end_edit(true);
    });
}

void tile_view_t::give_up_name(GtkWidget* focus) {
    if (void* const view = focus ? g_object_get_data(G_OBJECT(focus), edited_in) : nullptr)
        static_cast<tile_view_t*>(view)->end_edit(false);
}

void tile_view_t::place_entry() {
    const uint32_t tile = entry_ ? find(edited_tile_, 0) : nowhere;
    if (tile == nowhere)
        return;
    constexpr int32_t line = 30;
    const extent_t size = shown_size();
    const rect_t room = source_.name_place
                            ? source_.name_place(size)
                            : rect_t(0, std::max(0, size.height - line), size.width, size.height);
    const point_t corner = area(tile).top_left() + point_t{scaled(room.left), scaled(room.top)};
    GtkAllocation now;
    gtk_widget_get_allocation(entry_->gtk(), &now);
    if (now.x == corner.x && now.y == corner.y && now.width == scaled(room.width()))
        return;
    entry_->set_size(room.extent());
    gtk_fixed_move(GTK_FIXED(gtk()), entry_->gtk(), corner.x, corner.y);
}

void tile_view_t::end_edit(bool is_kept) {
    const std::unique_ptr<entry_t> entry = std::move(entry_); // it goes when this returns
    if (!entry)
        return;
    const string_t name = entry->text();
    const uint32_t tile = find(edited_tile_, 0);
    if (gtk_widget_is_focus(entry->gtk()) || gtk_container_get_focus_child(GTK_CONTAINER(gtk())))
        grab_focus();
    remove(*entry);
    redraw();
    if (is_kept && tile != nowhere && edited_)
        call_handler(edited_, tile, name);
    else
        call_handler(edit_canceled_);
}

// For screen readers.

string_t tile_view_t::spoken_text(uint32_t tile) const {
    return source_.spoken ? source_.spoken(tile) : source_.name(tile);
}
bool tile_view_t::shows(uint32_t tile) const {
    const page_scroll_t shown = page_of(gtk());
    return gtk_widget_get_mapped(gtk()) && (!shown.scroll || shown.shows(area(tile)));
}
bool tile_view_t::has_focus(uint32_t tile) const {
    return is_focused_ && cursor() == tile;
}
std::optional<bool> tile_view_t::is_open(uint32_t tile) const {
    return source_.is_open ? source_.is_open(tile) : std::nullopt;
}
void tile_view_t::set_selected(uint32_t tile, bool on) {
    if (is_selected(tile) != on)
        selection_.choose(*this, tile, tile_selection_t::how_t::toggle);
}

} // namespace app
