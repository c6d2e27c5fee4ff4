#pragma once

#include "ui/roster/entry_actions.h"
#include "ui/toolkit/entry.h"

namespace app {

// A form of the address book's page. It stays until the relay has agreed. If it refuses, the form says why,
// and keeps what was typed.
//
//   class new_book_form_t final : public book_form_t {
//       new_book_form_t(entry_actions_t& of) : book_form_t(of, "kl.abook.menu.add") { set_fields(name_); }
//       bool is_complete() const override { return !name_.text().is_empty(); }
//       void send() override { books().add_book(name_.text(), answer()); }
//       ...
//   };
class book_form_t : public dialog_t {
protected:
    struct form_style_t {
        const char* title;
        const char* ok = "kl.dlg.ok";
        const char* cancel = "kl.dlg.cancel"; // none: what is done there is done at once
        int32_t width = 500;
    };
    book_form_t(entry_actions_t& of, const form_style_t& style);

    template <std::convertible_to<child_t>... C>
    void set_fields(C&&... fields) {
        set_content(std::forward<C>(fields)..., trouble_);
        check();
    }
    void connect(entry_t& field); // Return, Escape and each change
    void check();                 // whether it's complete now: else its OK is grey
    void accept();
    void ask_first(); // within send(): the user still has to say something
    void wait();      // says so, if the answer takes long
    void tell(const string_t& trouble);
    void end_with_book(); // closes, and says why: it was about the one that another computer has deleted
    void show_own_buttons() { set_buttons(ok_, cancel_); }

    virtual bool is_complete() const { return true; }
    virtual void send() { close(); }   // and answer() later
    virtual void finish() { close(); } // the relay has agreed
    virtual void cancel() { close(); } // the user has changed his mind

    address_books_t& books() const { return of_.frame.computers().books; }
    // The user may close the form before the relay answers.
    std::weak_ptr<char> life() const { return life_; }
    template <class Call>
    auto while_there(Call&& call) const {
        return [call = std::forward<Call>(call), life = life()](const auto&... args) {
            if (!life.expired())
                call(args...);
        };
    }
    address_books_t::done_t answer() {
        return while_there([this](const string_t& trouble) { take_answer(trouble); });
    }

    entry_actions_t& of_;

private:
    void take_answer(const string_t& trouble);

    bool is_waiting_ = false;
    label_t trouble_{"", {.color = alert_red, .wraps = true}};
    button_t ok_, cancel_;
    ui_timer_t patience_;
    const std::shared_ptr<char> life_ = std::make_shared<char>();
};

void show_new_book_form(entry_actions_t& of,
                        callable_t<void(uint64_t book)> then = {});        // without it, the book is selected
void show_books_form(entry_actions_t& of);                                 // to rename and delete them
void show_add_form(entry_actions_t& of, const roster_items_t& items = {}); // to a book
void show_move_form(entry_actions_t& of, const roster_items_t& items);     // from the current one to another
void show_tags_form(entry_actions_t& of, const roster_items_t& items);
void show_rename_tag_form(entry_actions_t& of, const string_t& tag); // and those below it

} // namespace app
