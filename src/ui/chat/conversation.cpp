#include "ui/chat/conversation.h"

#include <algorithm>

#include "base/system/dates.h"
#include "base/text/display_text.h"
#include "base/text/utf8.h"
#include "ui/toolkit/drawing.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

// What is laid out at once. The second is for long texts, in bytes.
constexpr size_t most_entries = 100;
constexpr size_t most_text = 64 * 1024;

// GTK lays out whole paragraphs, and the time for one grows with the square of its length. So longer ones are
// broken, between two words if there are any.
constexpr size_t long_paragraph = 1000; // in characters
constexpr size_t longest_paragraph = 1500;

constexpr size_t most_name = 24; // letters, in one line of the bubble, beside the time

constexpr int icon_size = 16;

struct room_t {          // in pixels of the screen
    int gap = scaled(5); // between bubbles, and beside them
    int border = scaled(10);
    int above = border + gap + border; // an entry's text
    int icon = scaled(icon_size);
    int time = scaled(50);
};

struct look_t {
    color_t color;
    drawing_t drawing = {};
};

look_t look_of(chat_entry_t::kind_t kind) {
    using enum chat_entry_t::kind_t;
    switch (kind) {
    case own:
        return {rgb(231, 229, 232)};
    case theirs:
        return {rgb(237, 255, 248)};
    case request_sent:
    case request_received:
        return {white, {"hourglass", icon_size, warning_amber}};
    case session_started:
        return {white, {"check", icon_size, accept_green}};
    case vpn_started:
    case vpn_stopped:
        return {white, {"vpn", icon_size, kind == vpn_started ? accept_green : alert_red}};
    default:
        return {white, {"cross", icon_size, alert_red}};
    }
}

std::string in_paragraphs(char_view_t text) {
    text = text.substr(0, text.find_last_not_of("\r\n") + 1);
    std::string result;
    result.reserve(text.size());
    for (size_t at = 0, length = 0; at < text.size(); ++length) {
        if (length == longest_paragraph || (length > long_paragraph && text[at - 1] == ' ')) {
            result += '\n';
            length = 0;
        }
        const size_t start = at;
        if (utf8_decode(text, at) == '\n')
            length = 0;
        result += text.substr(start, at - start);
    }
    return result + '\n';
}

} // namespace

conversation_t::conversation_t()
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
    end_ = gtk_text_buffer_create_mark(buffer(), nullptr, &start, FALSE);
    const GdkColor grey = gdk_color(disabled_grey);
    const int beside_time = gap + border + time;
    gtk_text_buffer_create_tag(buffer(),
                               "author",
                               "pixels-above-lines",
                               above,
                               "right-margin",
                               beside_time,
                               "foreground-gdk",
                               &grey,
                               nullptr);
    gtk_text_buffer_create_tag(buffer(),
                               "notice",
                               "pixels-above-lines",
                               above,
                               "left-margin",
                               gap + border + icon + gap,
                               "right-margin",
                               beside_time,
                               nullptr);

    signals_t(this, view_)
        .connect<&conversation_t::on_expose>("expose-event")
        .connect<&conversation_t::on_size_allocate>("size-allocate", true);
    signals_t(this, gtk_scrolled_window_get_vadjustment(area))
        .connect<&conversation_t::on_scroll>("value-changed");
}

GtkTextBuffer* conversation_t::buffer() const {
    return gtk_text_view_get_buffer(GTK_TEXT_VIEW(view_));
}

// --- What is laid out

// Of the entries before that one, the first that is laid out together with them.
conversation_t::number_t conversation_t::first_before(number_t end) const {
    number_t first = end;
    for (size_t text = 0; first > history_.begin() && end - first < most_entries && text < most_text;)
        text += history_.at(--first)->text.length();
    return first;
}

void conversation_t::add(const std::vector<chat_history_t::entry_t>& entries) {
    const number_t before = history_.end();
    for (const chat_history_t::entry_t& entry : entries)
        history_.add(entry);
    is_changing_ = true;
    const number_t first = first_before(history_.end());
    drop_before(first);
    for (number_t number = std::max(first, before); number < history_.end(); ++number)
        shown_.push_back(insert(gtk_text_buffer_get_char_count(buffer()), history_.at(number)));
    is_changing_ = false;
    scroll_to_end();
}

void conversation_t::drop_before(number_t first) {
    for (; first_shown_ < first; ++first_shown_) {
        if (shown_.empty())
            continue;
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

conversation_t::shown_t conversation_t::insert(int offset, const chat_history_t::entry_t& entry) {
    GtkTextIter at;
    gtk_text_buffer_get_iter_at_offset(buffer(), &at, offset);
    const auto add = [&](const std::string& text, const char* tag) {
        gtk_text_buffer_insert_with_tags_by_name(
            buffer(), &at, text.data(), static_cast<gint>(text.size()), tag, nullptr);
    };
    const bool is_notice = static_cast<bool>(look_of(entry->kind).drawing);
    if (!is_notice)
        add(std::string(harmless_line(entry->author, most_name).view()) + "\n", "author");
    add(in_paragraphs(entry->text), is_notice ? "notice" : nullptr);
    gtk_text_buffer_get_iter_at_offset(buffer(), &at, offset);
    return {gtk_text_buffer_create_mark(buffer(), nullptr, &at, FALSE), entry}; // moves on with its text
}

void conversation_t::add_earlier() {
    is_changing_ = true;
    GtkTextMark* const top = shown_.front().start;
    const number_t first = first_before(first_shown_);
    while (first_shown_ > first)
        shown_.push_front(insert(0, history_.at(--first_shown_)));
    gtk_text_view_scroll_to_mark(GTK_TEXT_VIEW(view_), top, 0, TRUE, 0, 0);
    is_changing_ = false;
}

// --- Which part is seen

void conversation_t::scroll_to_end() {
    gtk_text_view_scroll_to_mark(GTK_TEXT_VIEW(view_), end_, 0, TRUE, 0, 1);
}

void conversation_t::on_size_allocate(GdkRectangle* /*place*/) {
    scroll_to_end();
}

void conversation_t::on_scroll() {
    GtkAdjustment* const place = gtk_scrolled_window_get_vadjustment(GTK_SCROLLED_WINDOW(gtk()));
    const bool is_at_top = gtk_adjustment_get_value(place) <= gtk_adjustment_get_lower(place);
    if (is_at_top && !is_changing_ && !shown_.empty() && first_shown_ > history_.begin())
        add_earlier();
}

// --- The bubbles, behind the texts

bool conversation_t::on_expose(GdkEventExpose* event) {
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
        gtk_text_buffer_get_end_iter(buffer(), &end);
        if (shown + 1 != shown_.end())
            end = start_of(shown[1]);
        int top = 0;
        int bottom = 0;
        gtk_text_view_get_line_yrange(view, &start, &top, nullptr);
        gtk_text_view_get_line_yrange(view, &end, &bottom, nullptr);
        if (top > seen.y + seen.height)
            break;
        const int padding = above - border; // of the text before
        draw(canvas,
             *shown,
             {gap, top + padding - seen.y, canvas.size().width - 2 * gap, bottom + border - top - padding});
    }
    return false;
}

void conversation_t::draw(cairo_t* to, const shown_t& shown, const GdkRectangle& place) {
    const look_t look = look_of(shown.entry->kind);
    const room_t room;
    const int gap = room.gap, border = room.border;
    const int right = place.x + place.width;
    fill(to, {place.x, place.y, right, place.y + place.height}, look.color);
    if (look.drawing) {
        paint_drawing(to, look.drawing, {place.x + border, place.y + border});
    } else { // a small triangle at one of the upper corners
        const bool is_own = shown.entry->kind == chat_entry_t::kind_t::own;
        const int side = is_own ? place.x : right;
        cairo_move_to(to, is_own ? side - gap : side + gap, place.y);
        cairo_line_to(to, side, place.y);
        cairo_line_to(to, side, place.y + gap);
        cairo_fill(to);
    }
    PangoLayout* const time = gtk_widget_create_pango_layout(view_, time_hm_text(shown.entry->time).c_str());
    int width = 0;
    pango_layout_get_pixel_size(time, &width, nullptr);
    set_color(to, black);
    cairo_move_to(to, right - border - width, place.y + border);
    pango_cairo_show_layout(to, time);
    g_object_unref(time);
}

} // namespace app
