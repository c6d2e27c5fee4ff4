#include "ui/toolkit/menu.h"

#include <algorithm>
#include <optional>

#include "ui/toolkit/cursor_place.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/monitor.h"
#include "ui/toolkit/valid_text.h"

namespace app {

namespace {

// Whatever names others choose, the menu fits on the screen.
GtkWidget* cut_text(GtkWidget* item, const string_t& text) {
    constexpr int most_letters = 60;
    GtkLabel* const label = GTK_LABEL(gtk_bin_get_child(GTK_BIN(item)));
    if (g_utf8_strlen(text.c_str(), -1) > most_letters) {
        gtk_label_set_ellipsize(label, PANGO_ELLIPSIZE_END);
        gtk_label_set_max_width_chars(label, most_letters);
    }
    // In that mode a line of Chinese would get less room than it needs.
    gtk_label_set_single_line_mode(label, pango_layout_get_line_count(gtk_label_get_layout(label)) > 1);
    return item;
}

GtkWidget* make_item(const menu_item_t& item) {
    if (item.text.is_empty())
        return gtk_separator_menu_item_new();
    const string_t text = valid_text(item.text);
    if (item.is_on) {
        GtkWidget* const made = cut_text(gtk_check_menu_item_new_with_label(text.c_str()), text);
        gtk_check_menu_item_set_draw_as_radio(GTK_CHECK_MENU_ITEM(made), !item.turn);
        gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(made), item.is_on());
        return made;
    }
    GtkWidget* const made = cut_text(gtk_image_menu_item_new_with_label(text.c_str()), text);
    if (item.drawing) {
        GtkWidget* const image = gtk_image_new_from_pixbuf(to_picture(item.drawing).pixbuf());
        gtk_image_menu_item_set_image(GTK_IMAGE_MENU_ITEM(made), image);
        gtk_image_menu_item_set_always_show_image(GTK_IMAGE_MENU_ITEM(made), TRUE);
    }
    return made;
}

// Each handler is copied: it may delete the menu.
class shown_item_t : public widget_t {
public:
    explicit shown_item_t(const menu_item_t& item) : widget_t(make_item(item)), item_(item) {
        if (item.is_enabled)
            set_enabled(item.is_enabled());
        if (item.why_not && !is_enabled())
            set_tooltip(item.why_not());
        signals_t(this, gtk()).connect<&shown_item_t::on_activate>("activate");
        if (item.key) {
            signals_t(this, gtk())
                .connect<&shown_item_t::on_press>("button-press-event")
                .connect<&shown_item_t::on_release>("button-release-event");
        }
    }
    ~shown_item_t() override { let_go(); }
    void let_go() { // of a key: the mouse may have left the item
        if (std::exchange(is_key_down_, false))
            item_.key(false);
    }

private:
    // Much may have happened since the menu opened.
    bool is_still_there() const {
        return (!item_.is_enabled || item_.is_enabled()) && (!item_.is_visible || item_.is_visible());
    }
    void on_activate() {
        const menu_item_t item = item_;
        if (!is_still_there())
            return;
        if (item.turn)
            item.turn(gtk_check_menu_item_get_active(GTK_CHECK_MENU_ITEM(gtk())));
        else if (item.chosen)
            item.chosen();
        else if (item.key && !was_clicked_) { // by the keyboard
            item.key(true);
            item.key(false);
        }
    }
    bool on_press(GdkEventButton* /*event*/) {
        if (!is_still_there())
            return false;
        is_key_down_ = was_clicked_ = true;
        const menu_item_t item = item_;
        item.key(true);
        return false;
    }
    bool on_release(GdkEventButton* /*event*/) {
        let_go();
        return false;
    }

    const menu_item_t item_;
    bool is_key_down_ = false;
    bool was_clicked_ = false;
};

class shown_items_t : public widget_t {
public:
    explicit shown_items_t(const std::vector<menu_item_t>& items) : widget_t(gtk_menu_new()) {
        for (const menu_item_t& item : items) {
            if (item.is_visible && !item.is_visible())
                continue;
            items_.push_back(std::make_unique<shown_item_t>(item));
            gtk_menu_shell_append(GTK_MENU_SHELL(gtk()), items_.back()->gtk());
        }
    }
    void let_go() {
        for (const auto& item : items_)
            item->let_go();
    }

private:
    std::vector<std::unique_ptr<shown_item_t>> items_;
};

// The button of an open menu shows no tooltip: it would cover the first items.
class hushed_t {
public:
    explicit hushed_t(GtkWidget* button) : button_(button), had_tooltip_(gtk_widget_get_has_tooltip(button)) {
        g_object_ref(button_);
        gtk_widget_set_has_tooltip(button_, FALSE);
    }
    ~hushed_t() {
        gtk_widget_set_has_tooltip(button_, had_tooltip_);
        g_object_unref(button_);
    }
    hushed_t(const hushed_t&) = delete;
    hushed_t& operator=(const hushed_t&) = delete;

private:
    GtkWidget* const button_;
    const gboolean had_tooltip_;
};

} // namespace

class menu_t::open_t : public shown_items_t {
public:
    open_t(const menu_t& menu, std::optional<rect_t> anchor, const widget_t* button = nullptr)
        : shown_items_t(menu.items_), anchor_(anchor), closed_(menu.closed_) {
        if (button)
            hushed_.emplace(button->gtk());
        signals_t(this, gtk()).connect<&open_t::on_hide>("hide");
        const GtkMenuPositionFunc position =
            [](GtkMenu* /*menu*/, gint* x, gint* y, gboolean* /*push_in*/, gpointer self) {
                const point_t place = static_cast<open_t*>(self)->place();
                *x = place.x;
                *y = place.y;
            };
        gtk_menu_popup(GTK_MENU(gtk()),
                       nullptr,
                       nullptr,
                       anchor ? position : nullptr,
                       this,
                       0,
                       gtk_get_current_event_time());
    }

private:
    point_t place() const { // GTK would leave only a strip of it at the edge of the screen
        GtkRequisition size;
        gtk_widget_size_request(gtk(), &size);
        return popup_place(monitor_at(gtk(), anchor_->center()), *anchor_, {size.width, size.height});
    }
    void on_hide() {
        hushed_.reset();
        let_go();
        call_handler(closed_);
    }

    const std::optional<rect_t> anchor_;
    const callable_t<void()> closed_;
    std::optional<hushed_t> hushed_;
};

menu_t::menu_t(std::vector<menu_item_t> items) : items_(std::move(items)) {}
menu_t::~menu_t() = default;

void menu_t::show_under(const widget_t& anchor) {
    open_ = std::make_unique<open_t>(*this, anchor.place(), &anchor);
}

void menu_t::show() {
    open_ = std::make_unique<open_t>(*this, std::nullopt);
}

void menu_t::show_for(const widget_t& owner) {
    GdkEvent* const event = gtk_get_current_event();
    const bool is_key = event && event->type == GDK_KEY_PRESS;
    if (event)
        gdk_event_free(event);
    if (is_key) {
        const auto* const list = dynamic_cast<const has_cursor_t*>(&owner);
        open_ = std::make_unique<open_t>(*this, list ? list->cursor_place() : owner.place());
        return;
    }
    show();
}

} // namespace app
