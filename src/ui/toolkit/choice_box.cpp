#include "ui/toolkit/choice_box.h"

#include <algorithm>

#include "ui/toolkit/colors.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

// The theme marks the arrow, by dots that hardly anybody sees.
gboolean frame_focused(GtkWidget* box, GdkEventExpose* event, gpointer /*data*/) {
    GtkWidget* const focus = gtk_container_get_focus_child(GTK_CONTAINER(box));
    if (focus && gtk_widget_has_focus(focus)) {
        const canvas_t canvas(box, event);
        frame(canvas, rect_t(canvas.size()), strong_blue);
    }
    return FALSE;
}

// What gets the keyboard in it, perhaps only with its window, draws itself anew and not the frame.
void follow_focus(GtkWidget* box, GtkWidget* child, gpointer /*data*/) {
    gtk_widget_queue_draw(box);
    if (!child)
        return;
    g_signal_handlers_disconnect_by_func(child, reinterpret_cast<gpointer>(gtk_widget_queue_draw), box);
    g_signal_connect_swapped(child, "notify::has-focus", G_CALLBACK(gtk_widget_queue_draw), box);
}

} // namespace

choice_box_t::choice_box_t(const string_array_t& texts, callable_t<void()> chosen, kind_t kind)
    : widget_t(kind == kind_t::editable ? gtk_combo_box_text_new_with_entry() : gtk_combo_box_text_new()),
      chosen_(std::move(chosen)) {
    set_texts(texts);
    signals_t(this, gtk()).connect<&choice_box_t::on_size_request>("size-request");
    set_size({-1, 30}); // as entries and buttons beside it
    g_signal_connect_after(gtk(), "expose-event", G_CALLBACK(frame_focused), nullptr);
    g_signal_connect(gtk(), "set-focus-child", G_CALLBACK(follow_focus), nullptr);
    signals_t(this, gtk())
        .connect<&choice_box_t::on_changed>("changed")
        .connect<&choice_box_t::on_scroll>("scroll-event");
    if (kind == kind_t::editable) {
        signals_t(this, gtk_bin_get_child(GTK_BIN(gtk())))
            .connect<&choice_box_t::on_activate>("activate")
            .connect<&choice_box_t::on_key_press>("key-press-event", true)
            .connect<&choice_box_t::on_key_release>("key-release-event");
    }
}

void choice_box_t::set_texts(const string_array_t& texts) {
    is_quiet_ = true;
    for (; count_ > 0; --count_)
        gtk_combo_box_text_remove(GTK_COMBO_BOX_TEXT(gtk()), 0);
    for (const string_t& text : texts)
        gtk_combo_box_text_append_text(GTK_COMBO_BOX_TEXT(gtk()), text.c_str());
    count_ = texts.count();
    is_quiet_ = false;
}

std::optional<uint32_t> choice_box_t::chosen() const {
    const int index = gtk_combo_box_get_active(GTK_COMBO_BOX(gtk()));
    return index < 0 ? std::nullopt : std::optional<uint32_t>(index);
}

void choice_box_t::choose(std::optional<uint32_t> index) {
    is_quiet_ = true;
    gtk_combo_box_set_active(GTK_COMBO_BOX(gtk()), index ? static_cast<int>(*index) : -1);
    is_quiet_ = false;
}

string_t choice_box_t::text() const {
    gchar* const text = gtk_combo_box_text_get_active_text(GTK_COMBO_BOX_TEXT(gtk()));
    string_t result(text);
    g_free(text);
    return result;
}

void choice_box_t::set_text(const string_t& text) {
    is_quiet_ = true;
    gtk_entry_set_text(GTK_ENTRY(gtk_bin_get_child(GTK_BIN(gtk()))), text.c_str());
    is_quiet_ = false;
}

void choice_box_t::ask_for(int32_t width) {
    set_size({width, 30});
    GList* const cells = gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(gtk()));
    g_object_set(cells->data, "ellipsize", PANGO_ELLIPSIZE_END, nullptr);
    g_list_free(cells);
}

// GTK leaves more room around a text than it needs: with higher letters, a choice would be higher than the
// fields beside it.
void choice_box_t::on_size_request(GtkRequisition* needed) {
    constexpr int32_t least_room = 8;
    PangoLayout* const line = gtk_widget_create_pango_layout(gtk(), "X");
    int32_t height = 0;
    pango_layout_get_pixel_size(line, nullptr, &height);
    g_object_unref(line);
    needed->height = std::min(needed->height, std::max(scaled(30), height + scaled(least_room)));
}

void choice_box_t::on_changed() {
    if (!is_quiet_ && chosen())
        call_handler(chosen_);
}

// The wheel scrolls the page: who does that doesn't want to choose what comes under his pointer.
bool choice_box_t::on_scroll(GdkEventScroll* /*event*/) {
    g_signal_stop_emission_by_name(gtk(), "scroll-event");
    return false;
}

void choice_box_t::on_activate() {
    key_.press_current();
}

bool choice_box_t::on_key_press(GdkEventKey* event) {
    key_.press(event);
    return false;
}

bool choice_box_t::on_key_release(GdkEventKey* event) {
    if (key_.release(event) && is_return(event->keyval))
        call_handler(entered_);
    return false;
}

} // namespace app
