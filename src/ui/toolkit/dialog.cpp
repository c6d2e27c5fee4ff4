#include "ui/toolkit/dialog.h"

#include <gdk/gdkkeysyms.h>

#include <algorithm>
#include <utility>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/spoken.h"
#include "ui/toolkit/tile_view.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

constexpr color_t panel_grey = color_t::grey(250, 255); // that of accented()

} // namespace

dialog_t::dialog_t(const dialog_style_t& style)
    : column_t({.panel = {.is_backdrop = style.has_backdrop}}), is_form(style.is_form),
      is_question(style.is_question), title_("", heading), body_({.spacing = 10}), buttons_({.spacing = 10}) {
    constexpr int32_t margins = 30;
    const extent_t width = {std::min(style.width, screen_size().width - margins), -1};
    add(filler(),
        row({},
            filler(),
            accented(style.accent,
                     width,
                     row({.spacing = 10, .border = 9},
                         aligned(0, 0, image(style.drawing)),
                         grow(column({.spacing = 10},
                                     grow(std::make_unique<yielding_area_t>(
                                         *this,
                                         column({.spacing = 10, .panel = {.background = panel_grey}},
                                                title_, // some are long
                                                grow(body_)))),
                                     buttons_)))),
            filler()),
        filler());
    set_title(style.title);
    signals_t(this, gtk())
        .connect<&dialog_t::on_key_press>("key-press-event")
        .connect<&dialog_t::on_key_release>("key-release-event");
}

bool dialog_t::on_key_press(GdkEventKey* event) {
    key_.press(event);
    return false;
}

bool dialog_t::on_key_release(GdkEventKey* event) {
    if (!key_.release(event))
        return false;
    const callable_t<void()>& handler = event->keyval == GDK_KEY_Escape ? escaped_ : entered_;
    if (!handler || (event->keyval != GDK_KEY_Escape && !is_return(event->keyval)))
        return false;
    call_handler(handler);
    return true;
}

void dialog_t::close() {
    if (area_)
        area_->close(*this);
}

void dialog_t::grab_focus() {
    if (first_button_)
        first_button_->grab_focus();
}

void dialog_t::set_title(const string_t& title) {
    title_.set_text(title);
    title_.set_visible(!title.is_empty());
}

void dialog_t::replace_buttons(std::span<child_t> buttons) {
    buttons_.clear();
    buttons_.add(filler());
    first_button_ = buttons.empty() ? nullptr : &buttons.front().widget();
    for (child_t& button : buttons)
        buttons_.add(std::move(button));
}

std::unique_ptr<dialog_t> message_dialog(const dialog_style_t& style, const string_t& text,
                                         callable_t<void()> confirmed) {
    auto dialog = std::make_unique<dialog_t>(style);
    if (!confirmed)
        confirmed = {dialog.get(), &dialog_t::close};
    dialog->set_content(label(text, wrapped));
    dialog->on_escape(confirmed);
    dialog->set_buttons(button(tr("kl.dlg.ok"), std::move(confirmed), dialog_button));
    return dialog;
}

namespace {

class confirm_dialog_t final : public dialog_t {
public:
    confirm_dialog_t(const dialog_style_t& style, const string_t& text, callable_t<void()> confirmed)
        : dialog_t(style), ok_(tr("kl.dlg.ok"), std::move(confirmed), small) {
        set_content(label(text, wrapped));
        set_buttons(ok_, cancel_);
        on_escape({this, &dialog_t::close});
    }
    void grab_focus() override { cancel_.grab_focus(); }

private:
    static constexpr button_style_t small = {.size = {90, 30}};
    button_t ok_;
    button_t cancel_{tr("kl.dlg.cancel"), {this, &dialog_t::close}, small};
};

} // namespace

std::unique_ptr<dialog_t> confirm_dialog(dialog_style_t style, const string_t& text,
                                         callable_t<void()> confirmed) {
    style.is_question = true;
    return std::make_unique<confirm_dialog_t>(style, text, std::move(confirmed));
}

std::unique_ptr<dialog_t> unsaved_dialog(callable_t<void()> given_up) {
    return confirm_dialog({.drawing = {"warning", 48, warning_amber}, .title = tr("kl.dlg.unsaved.title")},
                          tr("kl.dlg.unsaved.msg"),
                          std::move(given_up));
}

namespace {

GtkWidget* focus_of(GtkWidget* widget) {
    GtkWidget* const window = gtk_widget_get_toplevel(widget);
    return GTK_IS_WINDOW(window) ? gtk_window_get_focus(GTK_WINDOW(window)) : nullptr;
}

// He writes on there: GTK itself selects the whole text, and the next letter would replace it.
void give_back_focus(GtkWidget* field) {
    gint start = 0;
    gint end = 0;
    if (GTK_IS_EDITABLE(field))
        gtk_editable_get_selection_bounds(GTK_EDITABLE(field), &start, &end);
    gtk_widget_grab_focus(field);
    if (GTK_IS_EDITABLE(field))
        gtk_editable_select_region(GTK_EDITABLE(field), start, end);
}

// A widget, until it goes.
class kept_widget_t {
public:
    explicit kept_widget_t(GtkWidget* widget = nullptr) { keep(widget); }
    ~kept_widget_t() { keep(nullptr); }
    kept_widget_t(const kept_widget_t&) = delete;
    kept_widget_t& operator=(const kept_widget_t&) = delete;

    void keep(GtkWidget* widget) {
        const auto place = reinterpret_cast<gpointer*>(&widget_);
        if (widget_)
            g_object_remove_weak_pointer(G_OBJECT(widget_), place);
        widget_ = widget;
        if (widget_)
            g_object_add_weak_pointer(G_OBJECT(widget_), place);
    }
    GtkWidget* get() const { return widget_; }

private:
    GtkWidget* widget_ = nullptr;
};

void add_written(GtkWidget* widget, gpointer all) {
    string_t& texts = *static_cast<string_t*>(all);
    if (GTK_IS_ENTRY(widget)) {
        texts += string_t(gtk_entry_get_text(GTK_ENTRY(widget))) + "\n";
    } else if (GTK_IS_TEXT_VIEW(widget)) {
        gchar* text = nullptr;
        g_object_get(gtk_text_view_get_buffer(GTK_TEXT_VIEW(widget)), "text", &text, nullptr);
        texts += string_t(text) + "\n";
        g_free(text);
    } else if (GTK_IS_CONTAINER(widget)) {
        gtk_container_forall(GTK_CONTAINER(widget), add_written, all);
    }
}
string_t written_in(const widget_t& form) { // in all of its fields
    string_t texts;
    add_written(form.gtk(), &texts);
    return texts;
}

} // namespace

class dialog_area_t::layer_t {
public:
    layer_t(std::unique_ptr<dialog_t> its_dialog, GtkWidget* focus)
        : dialog(std::move(its_dialog)), shield(std::in_place, *dialog), before(focus),
          texts_(written_in(*dialog)) {
        const auto on_focus = +[](GtkContainer* /*dialog*/, GtkWidget* child, layer_t* self) {
            while (GTK_IS_CONTAINER(child) && !gtk_widget_get_can_focus(child))
                child = gtk_container_get_focus_child(GTK_CONTAINER(child));
            if (child)
                self->last_.keep(child);
        };
        g_signal_connect(dialog->gtk(), "set-focus-child", G_CALLBACK(on_focus), this);
    }
    ~layer_t() { take_down(); }
    layer_t(const layer_t&) = delete;
    layer_t& operator=(const layer_t&) = delete;

    void take_down() {
        dialog.reset(); // it may use the area
        shield.reset();
    }
    bool is_written_in() const { return dialog->is_form && written_in(*dialog) != texts_; }
    void grab_focus() {
        GtkWidget* const last = last_.get();
        if (last && gtk_widget_get_mapped(last) && gtk_widget_is_sensitive(last))
            give_back_focus(last);
        else
            dialog->grab_focus();
    }

    std::unique_ptr<dialog_t> dialog;
    std::optional<shield_t> shield;
    const kept_widget_t before; // had the focus

private:
    kept_widget_t last_;   // of the dialog, that has had it
    const string_t texts_; // at first
};

dialog_area_t::dialog_area_t(child_t content) {
    content_.add(grow(std::move(content)));
    add(grow(content_));
}

dialog_area_t::~dialog_area_t() {
    layers_.clear();
}

bool dialog_area_t::has_form() const {
    return std::ranges::any_of(
        layers_, [](const auto& layer) { return layer->dialog->is_form || layer->dialog->is_question; });
}

bool dialog_area_t::is_written_in() const {
    return std::ranges::any_of(layers_, &layer_t::is_written_in);
}

const dialog_t* dialog_area_t::find_message() const {
    const auto found = std::ranges::find_if(
        layers_, [](const auto& layer) { return !layer->dialog->is_form && !layer->dialog->is_question; });
    return found == layers_.end() ? nullptr : (*found)->dialog.get();
}

void dialog_area_t::show_dialog(std::unique_ptr<dialog_t> dialog) {
    GtkWidget* focus = focus_of(gtk()); // also beside the area: a toolbar's button
    if (!is_asked_for() && focus && gtk_widget_is_ancestor(focus, content_.gtk())) {
        tile_view_t::give_up_name(focus);
        focus = focus_of(gtk());
    }
    const auto is_replaced = [&dialog](const dialog_t& shown) {
        return !shown.is_form && (shown.is_question || !dialog->is_question);
    };
    while (has_dialog() && is_replaced(*layers_.back()->dialog)) {
        focus = layers_.back()->before.get();
        layers_.pop_back();
    }
    widget_t& below = layers_.empty() ? static_cast<widget_t&>(content_) : *layers_.back()->shield;
    dialog->set_area(this);
    layers_.push_back(std::make_unique<layer_t>(std::move(dialog), focus));
    below.set_visible(false);
    add(grow(*layers_.back()->shield));
    announce(*layers_.back()->dialog);
    grab_focus();
    call_handler(opened_);
}

void dialog_area_t::grab_focus() {
    if (!has_dialog())
        return;
    layer_t& shown = *layers_.back();
    if (is_asked_for())
        shown.grab_focus();
    else
        shown.shield->raise({&shown, &layer_t::grab_focus});
}

void dialog_area_t::close_dialog() {
    if (has_dialog())
        close(*layers_.back()->dialog);
}

void dialog_area_t::close_message() {
    if (const dialog_t* const message = find_message())
        close(*message);
}

void dialog_area_t::close(const dialog_t& dialog) {
    const auto found =
        std::ranges::find(layers_, &dialog, [](const auto& layer) { return layer->dialog.get(); });
    if (found == layers_.end())
        return;
    const bool was_shown = found + 1 == layers_.end();
    const std::unique_ptr<layer_t> closed = std::move(*found);
    layers_.erase(found);
    closed->take_down();
    if (was_shown) {
        (layers_.empty() ? static_cast<widget_t&>(content_) : *layers_.back()->shield).set_visible(true);
        // Who answers by keys goes on where he was. Else he may still be writing to the dialog.
        GtkWidget* const before = closed->before.get();
        if (before && is_asked_for() && gtk_widget_get_mapped(before) && !focus_of(gtk()))
            give_back_focus(before);
        else
            grab_focus();
    }
    call_handler(closed_);
}

bool dialog_area_t::may_close(const callable_t<void()>& then, dialog_host_t* asked_in) {
    if (!is_written_in())
        return true;
    (asked_in ? *asked_in : *this).show_dialog(unsaved_dialog([this, then] {
        std::exchange(layers_, {}).clear(); // all at once: he isn't led back from one to the next
        content_.set_visible(true);
        then();
    }));
    return false;
}

} // namespace app
