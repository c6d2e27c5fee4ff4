/*
 * Keeps all bubbles as one text in a single GtkTextView and paints their panels behind it whenever
 * a part is exposed. A mark in shown_ tells where each bubble starts, in the order of the buffer.
 * insert() and drop() change the buffer, and their callers keep shown_ in step, because
 * on_expose() finds the panels by these marks alone. Reaching the top calls the owner's handler,
 * which can bring earlier bubbles with add_above().
 */
#include "ui/toolkit/bubble_list.h"

#include <algorithm>
#include <ranges>

#include "base/text/utf8.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

// GTK lays out whole paragraphs, and the time for one grows with the square of its length. So longer ones are
// broken, between two words if there are any.
constexpr size_t long_paragraph = 1000; // in characters
constexpr size_t longest_paragraph = 1500;

// Made anew at each use. The structured bindings below take these by position, so a new order here
// has to be repeated there.
struct room_t {          // in pixels of the screen
    int gap = scaled(5); // between bubbles, and beside them
    int border = scaled(10);
    // Three distances in one: the lower border of the bubble before, the gap, and this bubble's
    // upper border, so 10 + 5 + 10 = 25 at 96 dpi.
    int above = border + gap + border; // an entry's text
    int icon = scaled(16);
    int time = scaled(50);
};

// Drops line ends at the end and adds exactly one, so even an empty text takes a line and no two
// bubbles start at the same place. A first paragraph of 2000 letters without a blank becomes 1500
// and 500; with blanks, it breaks behind the first one from its 1001st character on.
std::string in_paragraphs(char_view_t text) {
    text = text.substr(0, text.find_last_not_of("\r\n") + 1);
    std::string result;
    result.reserve(text.size());
    for (size_t at = 0, length = 0; at < text.size(); ++length) {
        if (length == longest_paragraph || (length > long_paragraph && text[at - 1] == ' ')) {
            result += '\n';
            length = 0;
        }
        // Whole characters are copied, since a break inside the bytes of one would make invalid
        // UTF-8, which GTK doesn't take.
        const size_t start = at;
        if (utf8_decode(text, at) == '\n')
            length = 0;
        result += text.substr(start, at - start);
    }
    return result + '\n';
}

} // namespace

bubble_list_t::bubble_list_t()
    : widget_t(gtk_scrolled_window_new(nullptr, nullptr)), view_(gtk_text_view_new()) {
    GtkScrolledWindow* const area = GTK_SCROLLED_WINDOW(gtk());
    GtkTextView* const view = GTK_TEXT_VIEW(view_);
    const auto [gap, border, above, icon, time] = room_t();
    gtk_scrolled_window_set_policy(area, GTK_POLICY_NEVER, GTK_POLICY_AUTOMATIC);
    gtk_widget_set_size_request(view_, 1, -1); // blanks are never wrapped, and would widen the window
    gtk_text_view_set_editable(view, FALSE);
    gtk_text_view_set_wrap_mode(view, GTK_WRAP_WORD_CHAR);
    gtk_text_view_set_left_margin(view, gap + border);
    gtk_text_view_set_right_margin(view, gap + border);
    gtk_container_add(GTK_CONTAINER(gtk()), view_);
    gtk_widget_show(view_);

    GtkTextIter start;
    gtk_text_buffer_get_start_iter(buffer(), &start);
    // FALSE lets the mark move on when text is inserted at its place, so it stays at the end of
    // the buffer.
    end_ = gtk_text_buffer_create_mark(buffer(), nullptr, &start, FALSE);
    const GdkColor grey = gdk_color(disabled_grey);
    // First lines end before the time, which draw() paints at the right: 5 + 10 + 50 = 65 pixels
    // are left free at 96 dpi.
    const int beside_time = gap + border + time;
    gtk_text_buffer_create_tag(buffer(),
                               "title",
                               "pixels-above-lines",
                               above,
                               "right-margin",
                               beside_time,
                               "foreground-gdk",
                               &grey,
                               nullptr);
    gtk_text_buffer_create_tag(buffer(),
                               "beside drawing",
                               "pixels-above-lines",
                               above,
                               "left-margin",
                               gap + border + icon + gap,
                               "right-margin",
                               beside_time,
                               nullptr);

    signals_t(this, view_)
        .connect<&bubble_list_t::on_expose>("expose-event")
        .connect<&bubble_list_t::on_size_allocate>("size-allocate", true);
    signals_t(this, gtk_scrolled_window_get_vadjustment(area))
        .connect<&bubble_list_t::on_scroll>("value-changed");
}

GtkTextBuffer* bubble_list_t::buffer() const {
    return gtk_text_view_get_buffer(GTK_TEXT_VIEW(view_));
}

// --- What it holds

void bubble_list_t::replace(size_t dropped, std::vector<bubble_t> added) {
    // Deleting and inserting can move the scrollbar, and on_scroll() must not take that for a user
    // who has reached the top.
    is_changing_ = true;
    drop(dropped);
    for (bubble_t& bubble : added)
        shown_.push_back(insert(gtk_text_buffer_get_char_count(buffer()), std::move(bubble)));
    is_changing_ = false;
    scroll_to_end();
}

// Takes at most count() bubbles. Marks outlive the text around them, so they are deleted one by
// one; the text then goes in one piece, up to the first bubble that stays, or to the end if none
// does. With starts at 0, 40 and 90, drop(2) deletes the characters from 0 to 90.
void bubble_list_t::drop(size_t count) {
    for (; count > 0; --count) {
        gtk_text_buffer_delete_mark(buffer(), shown_.front().start);
        shown_.pop_front();
    }
    GtkTextIter start;
    GtkTextIter end;
    gtk_text_buffer_get_bounds(buffer(), &start, &end);
    if (!shown_.empty())
        gtk_text_buffer_get_iter_at_mark(buffer(), &end, shown_.front().start);
    gtk_text_buffer_delete(buffer(), &start, &end);
}

// Needs at least one bubble, whose mark is the place to return to; on_scroll() doesn't call the
// handler without one.
void bubble_list_t::add_above(std::vector<bubble_t> earlier) {
    is_changing_ = true;
    GtkTextMark* const top = shown_.front().start;
    // Each goes to offset 0, so the last has to be first: with C shown, {A, B} gives B C and then
    // A B C.
    for (bubble_t& bubble : std::views::reverse(earlier))
        shown_.push_front(insert(0, std::move(bubble)));
    gtk_text_view_scroll_to_mark(GTK_TEXT_VIEW(view_), top, 0, TRUE, 0, 0);
    is_changing_ = false;
}

// Puts the text at that offset and leaves it to the caller to add the result at the matching end
// of shown_. Inserting moves the iterator behind the new text, so the title comes before the text,
// and the start has to be looked up again for the mark.
bubble_list_t::shown_t bubble_list_t::insert(int offset, bubble_t bubble) {
    GtkTextIter at;
    gtk_text_buffer_get_iter_at_offset(buffer(), &at, offset);
    const auto add = [&](const std::string& text, const char* tag) {
        gtk_text_buffer_insert_with_tags_by_name(
            buffer(), &at, text.data(), static_cast<gint>(text.size()), tag, nullptr);
    };
    if (!bubble.drawing)
        add(std::string(std::exchange(bubble.title, {}).view()) + "\n", "title");
    // Without a tag, the null pointer ends GTK's list of tags at once, and the text has the
    // margins of the view.
    add(in_paragraphs(std::exchange(bubble.text, {})), bubble.drawing ? "beside drawing" : nullptr);
    gtk_text_buffer_get_iter_at_offset(buffer(), &at, offset);
    // FALSE matters for add_above(): text inserted at 0 pushes the mark of the former first bubble
    // along, where it would otherwise stay at the top.
    return {gtk_text_buffer_create_mark(buffer(), nullptr, &at, FALSE),
            std::move(bubble)}; // moves on with its text
}

// --- Which part is seen

void bubble_list_t::scroll_to_end() {
    gtk_text_view_scroll_to_mark(GTK_TEXT_VIEW(view_), end_, 0, TRUE, 0, 1);
}

// Another width wraps the lines anew, which can move the end out of sight.
void bubble_list_t::on_size_allocate(GdkRectangle* /*place*/) {
    scroll_to_end();
}

void bubble_list_t::on_scroll() {
    GtkAdjustment* const place = gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(gtk()));
    const bool is_at_top = gtk_adjustment_get_value(place) <= gtk_adjustment_get_lower(place);
    if (is_at_top && !is_changing_ && !shown_.empty())
        call_handler(top_reached_);
}

// --- The panels, behind the texts

bool bubble_list_t::on_expose(GdkEventExpose* event) {
    GtkTextView* const view = GTK_TEXT_VIEW(view_);
    if (event->window != gtk_text_view_get_window(view, GTK_TEXT_WINDOW_TEXT))
        return false;
    GdkRectangle seen;
    gtk_text_view_get_visible_rect(view, &seen);
    GtkTextIter first;
    gtk_text_view_get_line_at_y(view, &first, seen.y, nullptr);
    const auto start_of = [&](const shown_t& shown) {
        GtkTextIter start;
        gtk_text_buffer_get_iter_at_mark(buffer(), &start, shown.start);
        return start;
    };
    // The starts are in ascending order, so a binary search finds the first bubble behind the
    // uppermost visible line, and the one before it contains that line. With starts at 0, 40 and
    // 90 and a line that starts at 60, it finds 90 and steps back to 40.
    auto shown = std::ranges::partition_point(shown_, [&](const shown_t& other) {
        const GtkTextIter start = start_of(other);
        return gtk_text_iter_compare(&start, &first) <= 0;
    });
    if (shown != shown_.begin())
        --shown;

    const auto [gap, border, above, icon, time] = room_t();
    const canvas_t canvas(view_, event);
    for (; shown != shown_.end(); ++shown) {
        const GtkTextIter start = start_of(*shown);
        GtkTextIter end;
        // The last bubble ends at the empty line behind its final line end.
        gtk_text_buffer_get_end_iter(buffer(), &end);
        if (shown + 1 != shown_.end())
            end = start_of(shown[1]);
        int top = 0;
        int bottom = 0;
        gtk_text_view_get_line_yrange(view, &start, &top, nullptr);
        gtk_text_view_get_line_yrange(view, &end, &bottom, nullptr);
        if (top > seen.y + seen.height)
            break;
        // A line's range includes the space above it. If the next bubble's range starts at 200, at
        // 96 dpi this panel ends at 210, the next one starts at 215 and its text at 225.
        // Subtracting seen.y turns places in the buffer into places in the window.
        const int padding = above - border; // of the text before
        draw(canvas,
             shown->bubble,
             {gap, top + padding - seen.y, canvas.size().width - gap, bottom + border - seen.y});
    }
    // GTK goes on and draws the text over the panels.
    return false;
}

void bubble_list_t::draw(cairo_t* to, const bubble_t& bubble, const rect_t& place) {
    const room_t room;
    const int gap = room.gap, border = room.border;
    fill(to, place, bubble.color);
    if (bubble.drawing)
        paint_drawing(to, bubble.drawing, {place.left + border, place.top + border});
    if (bubble.tail != bubble_t::tail_t::none) { // a small triangle at that upper corner
        const bool is_left = bubble.tail == bubble_t::tail_t::left;
        // The tail lies outside the panel, in the gap beside it: at 96 dpi, a left one reaches
        // from x = 5 to 0.
        const int side = is_left ? place.left : place.right;
        cairo_move_to(to, is_left ? side - gap : side + gap, place.top);
        cairo_line_to(to, side, place.top);
        cairo_line_to(to, side, place.top + gap);
        cairo_fill(to);
    }
    PangoLayout* const time = gtk_widget_create_pango_layout(view_, bubble.time.c_str());
    int width = 0;
    pango_layout_get_pixel_size(time, &width, nullptr);
    set_color(to, black);
    cairo_move_to(to, place.right - border - width, place.top + border);
    pango_cairo_show_layout(to, time);
    g_object_unref(time);
}

} // namespace app
