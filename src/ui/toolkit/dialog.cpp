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
    : column_t({.panel = {.is_backdrop = style.has_backdrop}}), is_form(style.is_form), title_("", heading),
      body_({.spacing = 10}), buttons_({.spacing = 10}) {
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
    if (host_)
        host_->close_dialog();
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

std::unique_ptr<dialog_t> confirm_dialog(const dialog_style_t& style, const string_t& text,
                                         callable_t<void()> confirmed) {
    constexpr button_style_t small = {.size = {90, 30}};
    auto dialog = std::make_unique<dialog_t>(style);
    const callable_t<void()> close{dialog.get(), &dialog_t::close};
    dialog->set_content(label(text, wrapped));
    dialog->on_escape(close);
    dialog->set_buttons(button(tr("kl.dlg.ok"), std::move(confirmed), small),
                        button(tr("kl.dlg.cancel"), close, small));
    return dialog;
}

dialog_area_t::dialog_area_t(child_t content) {
    content_.add(grow(std::move(content)));
    add(grow(content_));
}

dialog_area_t::~dialog_area_t() {
    keep_focus(nullptr);
    dialog_.reset(); // it may use the host
}

namespace {

GtkWidget* focus_of(GtkWidget* widget) {
    GtkWidget* const window = gtk_widget_get_toplevel(widget);
    return GTK_IS_WINDOW(window) ? gtk_window_get_focus(GTK_WINDOW(window)) : nullptr;
}

} // namespace

void dialog_area_t::keep_focus(GtkWidget* widget) {
    const auto place = reinterpret_cast<gpointer*>(&before_);
    if (before_)
        g_object_remove_weak_pointer(G_OBJECT(before_), place);
    before_ = widget;
    if (before_)
        g_object_add_weak_pointer(G_OBJECT(before_), place);
}

void dialog_area_t::show_dialog(std::unique_ptr<dialog_t> dialog) {
    const auto focus = [this] { // in the content
        GtkWidget* const found = focus_of(gtk());
        return found && gtk_widget_is_ancestor(found, content_.gtk()) ? found : nullptr;
    };
    if (!is_asked_for())
        tile_view_t::give_up_name(focus());
    if (!dialog_)
        keep_focus(focus_of(gtk())); // also beside the area: a toolbar's button
    dialog_ = std::move(dialog);
    dialog_->set_host(this);
    content_.set_visible(false);
    shield_ = std::make_unique<shield_t>(*dialog_);
    add(grow(*shield_));
    announce(*dialog_);
    grab_focus();
    call_handler(opened_);
}

void dialog_area_t::grab_focus() {
    if (!dialog_)
        return;
    if (is_asked_for())
        dialog_->grab_focus();
    else
        shield_->raise({dialog_.get(), &dialog_t::grab_focus});
}

void dialog_area_t::close_dialog() {
    dialog_.reset();
    shield_.reset();
    content_.set_visible(true);
    // Who answers by keys goes on where he was. Else he may still be writing to the dialog.
    if (before_ && is_asked_for() && gtk_widget_get_mapped(before_) && !focus_of(gtk()))
        gtk_widget_grab_focus(before_);
    keep_focus(nullptr);
    if (closed_)
        closed_();
}

} // namespace app
