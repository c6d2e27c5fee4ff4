#include "ui/toolkit/text_area.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/keys.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

text_area_t::text_area_t(const text_area_style_t& style)
    : widget_t(gtk_scrolled_window_new(nullptr, nullptr)), view_(gtk_text_view_new()) {
    set_composed(view_, this);
    GtkScrolledWindow* const area = GTK_SCROLLED_WINDOW(gtk());
    gtk_scrolled_window_set_policy(area, GTK_POLICY_NEVER, GTK_POLICY_AUTOMATIC);
    gtk_scrolled_window_set_shadow_type(area, GTK_SHADOW_IN);
    gtk_text_view_set_wrap_mode(GTK_TEXT_VIEW(view_), GTK_WRAP_WORD_CHAR);
    gtk_widget_set_size_request(view_, 1, -1); // blanks are never wrapped, and would widen the window
    gtk_text_view_set_editable(GTK_TEXT_VIEW(view_), !style.is_read_only);
    gtk_text_view_set_accepts_tab(GTK_TEXT_VIEW(view_), FALSE);
    gtk_text_view_set_left_margin(GTK_TEXT_VIEW(view_), scaled(4));
    gtk_text_view_set_right_margin(GTK_TEXT_VIEW(view_), scaled(4));
    set_font(view_, style.font);
    set_size(style.size);
    gtk_container_add(GTK_CONTAINER(gtk()), view_);
    gtk_widget_show(view_);
    signals_t(this, view_)
        .connect<&text_area_t::on_preedit>("preedit-changed")
        .connect<&text_area_t::on_key_press>("key-press-event");
}

string_t text_area_t::text() const {
    GtkTextIter start;
    GtkTextIter end;
    GtkTextBuffer* const buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(view_));
    gtk_text_buffer_get_bounds(buffer, &start, &end);
    gchar* const text = gtk_text_buffer_get_text(buffer, &start, &end, TRUE);
    string_t result(text);
    g_free(text);
    return result;
}

void text_area_t::set_text(const string_t& text) {
    gtk_text_buffer_set_text(
        gtk_text_view_get_buffer(GTK_TEXT_VIEW(view_)), text.c_str(), static_cast<gint>(text.length()));
}

void text_area_t::on_preedit(const char* text) {
    preedit_ = text;
}

void text_area_t::finish_input() {
    const string_t held = std::exchange(preedit_, {});
    if (held.is_empty())
        return;
    const string_t before = text();
    gtk_text_view_reset_im_context(GTK_TEXT_VIEW(view_)); // some methods hand it over then, others drop it
    if (text() == before)
        gtk_text_buffer_insert_at_cursor(
            gtk_text_view_get_buffer(GTK_TEXT_VIEW(view_)), held.c_str(), static_cast<gint>(held.length()));
}

bool text_area_t::on_key_press(GdkEventKey* event) {
    if (!is_return(event->keyval) || !entered_ || (event->state & GDK_CONTROL_MASK))
        return false;
    if (gtk_text_view_im_context_filter_keypress(GTK_TEXT_VIEW(view_), event))
        return true; // it ends a word of an input method
    if (!is_repeated(event))
        call_handler(entered_);
    return true;
}

} // namespace app
