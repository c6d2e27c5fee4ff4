/*
 * Takes a form from typing to the relay's answer. accept() locks it and calls the derived send(),
 * whose answer() leads back to take_answer(); that unlocks it and either shows the trouble or
 * calls finish(). One label serves both the waiting notice and the refusal.
 */
#include "ui/roster/book_form.h"

#include "ui/toolkit/texts.h"

namespace app {

book_form_t::book_form_t(entry_actions_t& of, const form_style_t& style)
    : dialog_t({.drawing = {"phone_book", 48, strong_blue},
                .title = tr(style.title),
                .width = style.width,
                .is_form = true}),
      of_(of), ok_(tr(style.ok), {this, &book_form_t::accept}, filled(accept_green, dialog_button.size)),
      cancel_(style.cancel ? tr(style.cancel) : string_t(), {this, &book_form_t::cancel}, dialog_button),
      patience_([this] {
          patience_.stop();
          trouble_.set_color(dark_grey);
          trouble_.set_text(tr("kl.abook.dlg.waiting"));
          trouble_.set_visible(true);
      }) {
    show_own_buttons();
    cancel_.set_visible(style.cancel != nullptr);
    trouble_.set_visible(false);
    on_escape({this, &book_form_t::cancel});
}

void book_form_t::connect(entry_t& field) {
    field.on_enter({this, &book_form_t::accept});
    field.on_escape({this, &book_form_t::cancel});
    field.on_change({this, &book_form_t::check});
}

void book_form_t::check() {
    ok_.set_enabled(!is_waiting_ && is_complete());
}

void book_form_t::accept() {
    // Return comes here straight from a field, even while OK is grey, so both conditions are
    // tested again.
    if (is_waiting_ || !is_complete())
        return;
    is_waiting_ = true;
    wait();
    check();
    // Last, because send() may close the form or, through ask_first(), undo the waiting state set
    // above.
    send();
}

void book_form_t::wait() {
    constexpr uint32_t patience_ms = 1000;
    trouble_.set_visible(false);
    patience_.start(patience_ms);
}

void book_form_t::ask_first() {
    is_waiting_ = false;
    patience_.stop();
    check();
}

void book_form_t::tell(const string_t& trouble) {
    patience_.stop();
    trouble_.set_color(alert_red);
    trouble_.set_text(trouble);
    trouble_.set_visible(!trouble.is_empty());
}

void book_form_t::end_with_book() {
    // Taken out of the form first, so that nothing of it is used after close().
    entry_actions_t& of = of_;
    close();
    of.tell(tr("kl.abook.dlg.deleted"));
}

void book_form_t::take_answer(const string_t& trouble) {
    is_waiting_ = false;
    tell(trouble);
    check();
    if (trouble.is_empty())
        finish();
}

} // namespace app
