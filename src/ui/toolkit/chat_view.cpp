#include "ui/toolkit/chat_view.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/image.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

// Text that can be selected, over the colour of its bubble.
class quote_t : public widget_t {
public:
    quote_t(const string_t& text, color_t background) : widget_t(gtk_text_view_new()) {
        GtkTextView* const view = GTK_TEXT_VIEW(gtk());
        gtk_text_buffer_set_text(
            gtk_text_view_get_buffer(view), text.c_str(), static_cast<gint>(text.length()));
        gtk_text_view_set_editable(view, FALSE);
        gtk_text_view_set_cursor_visible(view, FALSE);
        gtk_text_view_set_wrap_mode(view, GTK_WRAP_WORD_CHAR);
        const GdkColor color = gdk_color(background);
        gtk_widget_modify_base(gtk(), GTK_STATE_NORMAL, &color);
        gtk_widget_set_size_request(gtk(), scaled(100), -1); // else the width that it once had
    }
};

// Its tail is a small triangle at one of the upper corners.
class bubble_t : public column_t {
public:
    enum class tail_t { none, left, right };
    bubble_t(color_t color, tail_t tail)
        : column_t({.spacing = 5, .border = 10}), color_(color), tail_(tail) {
        signals_t(this, gtk()).connect<&bubble_t::on_expose>("expose-event");
    }

private:
    bool on_expose(GdkEventExpose* event) {
        const int32_t edge = scaled(5);
        const canvas_t canvas(gtk(), event);
        const extent_t size = canvas.size();
        fill(canvas, {edge, 0, size.width - edge, size.height}, color_);
        if (tail_ == tail_t::none)
            return false;
        const int32_t corner = tail_ == tail_t::left ? 0 : size.width;
        const int32_t side = tail_ == tail_t::left ? edge : size.width - edge;
        set_color(canvas, color_);
        cairo_move_to(canvas, corner, 0);
        cairo_line_to(canvas, side, 0);
        cairo_line_to(canvas, side, edge);
        cairo_fill(canvas);
        return false;
    }

    const color_t color_;
    const tail_t tail_;
};

void add_entry(column_t& entries, color_t color, bubble_t::tail_t tail, const string_t& sender,
               const string_t& time, std::unique_ptr<widget_t> body) {
    auto bubble = std::make_unique<bubble_t>(color, tail);
    bubble->add(row({}, label(sender), filler(), label(time)), std::move(body));
    entries.add(std::move(bubble));
}

} // namespace

chat_view_t::chat_view_t()
    : column_t({.size = {330, -1}}), entries_({.spacing = 5, .panel = {.background = white}}),
      area_(entries_) {
    add(grow(area_));
    signals_t(this, entries_.gtk()).connect<&chat_view_t::on_size_allocate>("size-allocate");
}

void chat_view_t::add_own_message(const string_t& text, const string_t& sender, const string_t& time) {
    constexpr color_t color = rgb(231, 229, 232);
    add_entry(entries_, color, bubble_t::tail_t::left, sender, time, std::make_unique<quote_t>(text, color));
}

void chat_view_t::add_message(const string_t& text, const string_t& sender, const string_t& time) {
    constexpr color_t color = rgb(237, 255, 248);
    add_entry(entries_, color, bubble_t::tail_t::right, sender, time, std::make_unique<quote_t>(text, color));
}

void chat_view_t::add_notice(const string_t& text, const drawing_t& drawing, const string_t& time) {
    add_entry(
        entries_,
        white,
        bubble_t::tail_t::none,
        "",
        time,
        row({.spacing = 5}, aligned(0, 0, image(drawing)), grow(std::make_unique<quote_t>(text, white))));
}

void chat_view_t::on_size_allocate(GdkRectangle* /*place*/) {
    area_.scroll_to_end();
}

} // namespace app
