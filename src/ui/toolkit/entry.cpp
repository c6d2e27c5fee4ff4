#include "ui/toolkit/entry.h"

#include <gdk/gdkkeysyms.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/valid_text.h"

namespace app {

namespace {

int line_height(GtkWidget* entry) {
    PangoLayout* const line = gtk_widget_create_pango_layout(entry, "0");
    int height = 0;
    pango_layout_get_pixel_size(line, nullptr, &height);
    g_object_unref(line);
    return height;
}

void take_input_method(GtkWidget* entry) {
    gchar* plain = nullptr;
    g_object_get(entry, "im-module", &plain, nullptr);
    if (!plain)
        return;
    g_free(plain);
    g_object_set(entry, "im-module", nullptr, nullptr);
    if (gtk_widget_has_focus(entry))
        gtk_im_context_focus_in(GTK_ENTRY(entry)->im_context);
}

// In Chinese, Japanese and Korean, GTK asks X for an input method, which can take longer than all else that
// the first window needs. So that is drawn before, or the first key calls the method.
void take_input_method_later(GtkWidget* entry) {
    constexpr uint32_t until_drawn_ms = 1000;
    static bool is_there = false;
    if (is_there)
        return;
    g_object_set(entry, "im-module", "gtk-im-context-simple", nullptr);
    const auto on_key = +[](GtkWidget* self, GdkEventKey* /*event*/, gpointer /*data*/) -> gboolean {
        take_input_method(self);
        return FALSE;
    };
    g_signal_connect(entry, "key-press-event", G_CALLBACK(on_key), nullptr);
    const GSourceFunc drawn = [](gpointer self) -> gboolean {
        is_there = true;
        take_input_method(GTK_WIDGET(self));
        return G_SOURCE_REMOVE;
    };
    g_timeout_add_full(G_PRIORITY_LOW, until_drawn_ms, drawn, g_object_ref(entry), g_object_unref);
}

} // namespace

entry_t::entry_t(const entry_style_t& style, callable_t<void()> entered)
    : container_t(gtk_hbox_new(FALSE, scaled(5))), entry_(gtk_entry_new()), hint_(style.hint),
      entered_(std::move(entered)) {
    gtk_container_set_border_width(GTK_CONTAINER(gtk()), scaled(4));
    set_size(style.size);
    if (!style.caption.is_empty()) {
        auto caption = label(style.caption, {.color = rgb(125, 125, 125), .is_bold = true, .align = 1});
        caption->set_size({style.caption_width, -1});
        caption->describe(*this);
        add(row({.panel = {.background = frame_grey}}, gap({5, -1}), grow(std::move(caption)), gap({5, -1})));
    }
    add(image_);
    image_.set(style.drawing);
    image_.set_visible(static_cast<bool>(style.drawing));

    take_input_method_later(entry_);
    set_composed(entry_, this);
    gtk_entry_set_has_frame(GTK_ENTRY(entry_), FALSE);
    gtk_entry_set_inner_border(GTK_ENTRY(entry_), nullptr);
    gtk_entry_set_visibility(GTK_ENTRY(entry_), !style.is_secret);
    set_font(entry_, style.font);
    if (!style.hint.is_empty())
        atk_object_set_name(gtk_widget_get_accessible(entry_), style.hint.c_str());
    gtk_widget_set_size_request(entry_, 0, std::max(scaled(30) - 2 * scaled(4), line_height(entry_) + 2));
    gtk_widget_show(entry_);
    gtk_box_pack_start(GTK_BOX(gtk()), entry_, TRUE, TRUE, 0);
    set_read_only(style.is_read_only);
    set_frame_color(frame_grey);

    signals_t(this, entry_)
        .connect<&entry_t::on_preedit>("preedit-changed")
        .connect<&entry_t::on_insert>("insert-text")
        .connect<&entry_t::on_delete>("delete-text")
        .connect<&entry_t::on_changed>("changed")
        .connect<&entry_t::on_activate>("activate")
        .connect<&entry_t::on_key_press>("key-press-event", true)
        .connect<&entry_t::on_key_release>("key-release-event")
        .connect<&entry_t::on_focus_event>("focus-in-event")
        .connect<&entry_t::on_focus_event>("focus-out-event")
        .connect<&entry_t::on_grab_focus>("grab-focus", true)
        .connect<&entry_t::on_text_expose>("expose-event", true)
        .connect<&entry_t::on_button_press>("button-press-event")
        .connect<&entry_t::on_popup_menu>("popup-menu")
        .connect<&entry_t::on_menu_opens>("populate-popup");
    signals_t(this, gtk())
        .connect<&entry_t::on_expose>("expose-event")
        .connect<&entry_t::on_state_changed>("state-changed");

    if (style.can_be_cleared) {
        cross_ = link_area(image({"cross", 12, color_t::grey(160, 255)}), [this] {
            grab_focus();
            gtk_editable_delete_text(GTK_EDITABLE(entry_), 0, -1);
        });
        cross_->keep_for_pointer();
        add(*cross_);
        show_cross();
    }
}

entry_t::~entry_t() {
    forget_deletion();
}

void entry_t::add(child_t child) {
    gtk_box_pack_start(GTK_BOX(gtk()), take(std::move(child)).widget, FALSE, FALSE, 0);
}

string_t entry_t::text() const {
    return gtk_entry_get_text(GTK_ENTRY(entry_));
}

void entry_t::set_text(const string_t& text) {
    change([&] { gtk_entry_set_text(GTK_ENTRY(entry_), valid_text(text).c_str()); });
}

void entry_t::on_preedit(const char* text) {
    preedit_ = text;
}

void entry_t::finish_input() {
    const string_t held = std::exchange(preedit_, {});
    if (held.is_empty())
        return;
    const string_t before = text();
    gtk_entry_reset_im_context(GTK_ENTRY(entry_)); // some methods hand it over then, others drop it
    if (text() != before)
        return;
    int position = gtk_editable_get_position(GTK_EDITABLE(entry_));
    gtk_editable_insert_text(GTK_EDITABLE(entry_), held.c_str(), held.length(), &position);
    gtk_editable_set_position(GTK_EDITABLE(entry_), position);
}

void entry_t::set_picture(const picture_t& picture, const string_t& tooltip) {
    image_.set(picture);
    image_.set_tooltip(tooltip);
    image_.set_visible(picture.is_set());
}

void entry_t::set_frame_color(color_t color) {
    frame_ = color;
    redraw();
}

void entry_t::set_read_only(bool on) {
    gtk_editable_set_editable(GTK_EDITABLE(entry_), !on);
    const GdkColor hidden = gdk_color(white);
    gtk_widget_modify_cursor(entry_, on ? &hidden : nullptr, on ? &hidden : nullptr);
}

namespace {

struct parts_t {
    string_t before;
    string_t after;
};
parts_t cut(const string_t& text, int32_t start, int32_t end) { // counted in characters
    const char* const from = g_utf8_offset_to_pointer(text.c_str(), start);
    const char* const to = g_utf8_offset_to_pointer(text.c_str(), end);
    return {char_view_t(text.begin(), from - text.begin()), char_view_t(to, text.end() - to)};
}
int32_t characters(const string_t& text) {
    return static_cast<int32_t>(g_utf8_strlen(text.c_str(), -1));
}

} // namespace

void entry_t::on_insert(const char* text, int32_t size, int32_t* position) {
    std::string line(text, size < 0 ? std::strlen(text) : size);
    const bool has_breaks = std::erase_if(line, [](char c) { return c == '\n' || c == '\r'; }) > 0;
    if (is_free_ || (!replace_ && !is_valid_ && !has_breaks))
        return;
    g_signal_stop_emission_by_name(entry_, "insert-text");
    const std::optional<deletion_t> deletion = deletion_;
    forget_deletion();
    const bool replaces = deletion && !deletion->is_done;
    string_t inserted = line;
    if (replace_)
        inserted = replace_(inserted);
    if (replaces)
        *position = deletion->start;
    const int32_t end = *position + (replaces ? characters(deletion->text) : 0);
    const auto [before, after] = cut(this->text(), *position, end);
    const auto insert = [&](const string_t& what) {
        gtk_editable_insert_text(GTK_EDITABLE(entry_), what.c_str(), what.length(), position);
    };
    const bool is_refused =
        (is_valid_ && !is_valid_(before + inserted + after)) || (inserted.is_empty() && !line.empty());
    if (!is_refused) {
        change([&] {
            gtk_editable_delete_text(GTK_EDITABLE(entry_), *position, end);
            insert(inserted);
        });
    } else if (deletion && deletion->is_done && deletion->start == *position) {
        change([&] { insert(deletion->text); }); // nothing takes its place
    }
}

void entry_t::on_delete(int32_t start, int32_t end) {
    if (is_free_ || (!is_valid_ && !replace_))
        return;
    g_signal_stop_emission_by_name(entry_, "delete-text");
    const string_t whole = text();
    if (end < 0)
        end = characters(whole);
    const auto [before, after] = cut(whole, start, end);
    const string_t deleted =
        char_view_t(whole.begin() + before.length(), whole.length() - before.length() - after.length());
    const bool is_done = !is_valid_ || is_valid_(before + after);
    remember({start, deleted, is_done, 0});
    if (is_done)
        change([&] { gtk_editable_delete_text(GTK_EDITABLE(entry_), start, end); });
}

void entry_t::remember(const deletion_t& deletion) {
    forget_deletion();
    deletion_ = deletion;
    const GSourceFunc forget = [](gpointer self) -> gboolean {
        static_cast<entry_t*>(self)->deletion_.reset();
        return G_SOURCE_REMOVE;
    };
    deletion_->end = g_idle_add_full(G_PRIORITY_HIGH, forget, this, nullptr); // before the next event
}

void entry_t::forget_deletion() {
    if (deletion_)
        g_source_remove(deletion_->end);
    deletion_.reset();
}

void entry_t::change(const callable_t<void()>& edit) {
    is_free_ = true;
    edit();
    is_free_ = false;
    if (std::exchange(has_changed_, false))
        on_changed();
}

void entry_t::on_changed() {
    has_changed_ = is_free_;
    if (is_free_)
        return;
    show_cross();
    call_handler(changed_);
}

void entry_t::show_cross() {
    if (cross_)
        cross_->set_visible(gtk_entry_get_text_length(GTK_ENTRY(entry_)) > 0);
}

// By Return. What an input method takes, as to end a word, comes neither here nor to on_key_press().
void entry_t::on_activate() {
    key_.press_current();
}

bool entry_t::on_key_press(GdkEventKey* event) {
    key_.press(event);
    const bool is_up = event->keyval == GDK_KEY_Up || event->keyval == GDK_KEY_KP_Up;
    const bool is_down = event->keyval == GDK_KEY_Down || event->keyval == GDK_KEY_KP_Down;
    if (!stepped_ || (!is_up && !is_down))
        return false;
    call_handler(stepped_, is_up ? -1 : 1);
    return true;
}

bool entry_t::on_key_release(GdkEventKey* event) {
    if (!key_.release(event))
        return false;
    const callable_t<void()> call = is_return(event->keyval)          ? entered_
                                    : event->keyval == GDK_KEY_Escape ? escaped_
                                                                      : nullptr;
    if (call)
        call();
    return false;
}

bool entry_t::on_focus_event(GdkEventFocus* event) {
    key_.forget();
    const bool is_for_menu = has_menu_;
    has_menu_ = has_menu_ && !event->in;
    if (!event->in && !has_menu_ && focused_) // which may take the text now
        finish_input();
    if (!is_for_menu)
        call_handler(focused_, event->in != 0);
    return false;
}

// As GTK itself does it where there is a cursor. A click then takes it back.
void entry_t::on_grab_focus() {
    if (!gtk_editable_get_editable(GTK_EDITABLE(entry_)))
        gtk_editable_select_region(GTK_EDITABLE(entry_), 0, -1);
}

bool entry_t::on_expose(GdkEventExpose* event) {
    const canvas_t canvas(gtk(), event);
    fill(canvas, rect_t(canvas.size()), is_enabled() ? white : frame_);
    frame(canvas, rect_t(canvas.size()), frame_, 2);
    return false;
}

bool entry_t::on_text_expose(GdkEventExpose* event) {
    if (hint_.is_empty() || !text().is_empty() || !preedit_.is_empty() ||
        event->window != gtk_entry_get_text_window(GTK_ENTRY(entry_)))
        return false;
    const canvas_t canvas(entry_, event);
    PangoLayout* const layout = gtk_widget_create_pango_layout(entry_, hint_.c_str());
    point_t place; // of the text, as seen from the entry
    gtk_entry_get_layout_offsets(GTK_ENTRY(entry_), &place.x, &place.y);
    point_t corner;
    gdk_window_get_position(event->window, &corner.x, &corner.y);
    set_color(canvas, color_t::grey(125, 255));
    cairo_move_to(canvas, place.x - corner.x, place.y - corner.y);
    pango_cairo_show_layout(canvas, layout);
    g_object_unref(layout);
    return false;
}

bool entry_t::on_button_press(GdkEventButton* event) {
    if (event->button == 3)
        return on_popup_menu();
    const callable_t<void()> clicked = clicked_;
    if (clicked && event->type == GDK_BUTTON_PRESS && event->button == 1) {
        grab_focus(); // else what opens now would close when the field gets it
        clicked();
    }
    return false;
}

bool entry_t::on_popup_menu() {
    const callable_t<void()> asked = menu_asked_;
    if (asked)
        asked();
    return static_cast<bool>(asked);
}

void entry_t::on_state_changed(int /*before*/) {
    gtk_widget_set_child_visible(entry_, is_enabled()); // its place stays
}

} // namespace app
