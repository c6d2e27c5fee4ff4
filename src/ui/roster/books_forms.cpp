/*
 * Provides two dialogs on top of book_form_t: one adds a book, the other renames and deletes
 * several at once. In the second, edits and crosses only change the form's own lines until
 * accept() calls send(). If books are to go, send() first swaps the fields for a question, and a
 * yes leads through confirm() to accept() again. Then the renames are sent, and the deletions
 * after them.
 */
#include <algorithm>

#include "base/text/format.h"
#include "ui/roster/book_form.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

class new_book_form_t final : public book_form_t {
public:
    new_book_form_t(entry_actions_t& of, callable_t<void(uint64_t)> then)
        : book_form_t(of, {.title = "kl.abook.menu.add"}), then_(std::move(then)) {
        set_fields(row({.spacing = 5}, label(tr("kl.abook.dlg.new_name")), grow(name_)));
        connect(name_);
    }
    void grab_focus() override { name_.grab_focus(); }

private:
    bool is_complete() const override { return !name_.text().is_empty(); }
    void send() override {
        // The new book's number has to be stored before answer() runs, since on success that calls
        // finish(), which reads it.
        books().add_book(name_.text(), while_there([this](const string_t& trouble, uint64_t book) {
                             book_ = book;
                             answer()(trouble);
                         }));
    }
    void finish() override {
        // All three are copied or fetched before close(), after which no member may be touched.
        const callable_t<void(uint64_t)> then = then_; // which goes with the form
        const uint64_t book = book_;
        address_books_t& all = books();
        close();
        then ? then(book) : all.select(book);
    }

    const callable_t<void(uint64_t)> then_;
    uint64_t book_ = 0;
    entry_t name_;
};

// Names with crosses. Where books are to go, it asks whether that is meant.
class books_form_t final : public book_form_t {
public:
    explicit books_form_t(entry_actions_t& of)
        : book_form_t(of, {.title = "kl.abook.menu.manage", .ok = "kl.dlg.apply"}) {
        for (const vorlix::roster_t& book : books().books()) {
            // Each line has its own allocation, so the reference in its click handler and the
            // field in list_ stay valid while the vector grows or lines move to removed_.
            lines_.push_back(std::make_unique<line_t>(book));
            line_t& line = *lines_.back();
            line.name.set_text(book.book_name);
            line.name.add(centered(line.remove));
            line.remove.on_click([this, &line] { remove(line); });
            connect(line.name);
            list_.add(line.name);
        }
        list_area_.set_size(list_size);
        show_names();
    }
    void grab_focus() override {
        if (is_asking_)
            no_.grab_focus();
        else if (!lines_.empty())
            lines_.front()->name.grab_focus();
        else
            dialog_t::grab_focus();
    }

private:
    struct line_t {
        explicit line_t(const vorlix::roster_t& its_book) : book(its_book) {}
        vorlix::roster_t book;
        entry_t name{{.drawing = {"phone_book", 20}}};
        button_t remove{"", {}, {.drawing = {"cross", 12}, .has_outline = false, .size = {24, 24}}};
    };

    void show_names() {
        is_asking_ = false;
        const string_t help =
            string_format(runtime_format(tr("kl.abook.dlg.manage.message")), tr("kl.dlg.apply"));
        set_fields(label(help, wrapped), grow(list_area_));
        show_own_buttons();
    }
    void remove(const line_t& line) {
        const auto found = std::ranges::find(lines_, &line, &std::unique_ptr<line_t>::get);
        list_.remove(found->get()->name);
        // The line is kept, not destroyed: its button's handler is still running, and restore()
        // may need it.
        removed_.push_back(std::move(*found)); // with the button that was clicked
        lines_.erase(found);
        // An earlier yes didn't cover this book, so send() has to ask again.
        is_confirmed_ = false;
        check();
        grab_focus();
    }

    void restore() { // the books that were to go. What has been typed still counts
        // They come back at the end: of A, B and C, with A removed and restored, the order is B,
        // C, A.
        for (auto& line : removed_) {
            list_.add(line->name);
            lines_.push_back(std::move(line));
        }
        removed_.clear();
    }

    bool is_complete() const override {
        // Removed lines don't count, so an empty name in one of them blocks nothing. With no lines
        // left this is true, and so all books can be deleted.
        return std::ranges::none_of(lines_, [](const auto& line) { return line->name.text().is_empty(); });
    }
    void send() override {
        if (!removed_.empty() && !is_confirmed_)
            return show_question();
        std::vector<vorlix::roster_t> renamed;
        for (const auto& line : lines_) {
            // Compared with the name from when the form was opened, so only books with another
            // name are sent.
            if (line->name.text() != line->book.book_name)
                renamed.push_back({line->book.book_id, line->name.text(), line->book.book_bits});
        }
        std::vector<uint64_t> gone;
        for (const auto& line : removed_)
            gone.push_back(line->book.book_id);
        // Deleting waits until renaming has succeeded; a refusal is shown and nothing is deleted.
        // gone is a copy, so a cross clicked meanwhile doesn't add to it.
        books().rename_books(renamed, while_there([this, gone](const string_t& trouble) {
                                 if (trouble.is_empty())
                                     books().delete_books(gone, answer());
                                 else
                                     answer()(trouble);
                             }));
    }

    void show_question() {
        // Ends the waiting that accept() began; otherwise the accept() after a yes would return at
        // once.
        ask_first();
        auto names = column({.spacing = 5, .border = 5, .panel = {.background = white}});
        // Shows the names the books had when the form was opened, not what was typed over them.
        for (const auto& line : removed_)
            names->add(label(line->book.book_name, {.is_bold = true, .is_cut = true}));
        auto area = scroll_area(std::move(names));
        area->set_size(list_size);
        set_content(label(tr("kl.abook.dlg.manage.delete"), wrapped),
                    std::move(area),
                    label(tr("kl.abook.dlg.manage.undo_warning"), {.color = alert_red, .wraps = true}));
        set_buttons(yes_, no_);
        is_asking_ = true;
        grab_focus();
    }
    void confirm(bool is_meant) {
        is_confirmed_ = is_meant;
        if (!is_meant)
            restore();
        // The fields have to be back before accept(), because the label for waiting and trouble is
        // among them and not in the question. This also clears is_asking_, which grab_focus()
        // looks at.
        show_names();
        grab_focus();
        if (is_meant)
            accept();
    }

    static constexpr extent_t list_size = {-1, 165};

    // Declared before list_, and so destroyed after it: the column goes while the fields it holds
    // still exist.
    std::vector<std::unique_ptr<line_t>> lines_, removed_;
    bool is_asking_ = false;
    bool is_confirmed_ = false;
    column_t list_{{.spacing = 5, .border = 5, .panel = {.background = white}}};
    scroll_area_t list_area_{list_};
    button_t yes_{tr("kl.dlg.yes"), [this] { confirm(true); }, dialog_button};
    button_t no_{tr("kl.dlg.no"), [this] { confirm(false); }, dialog_button};
};

} // namespace

void show_new_book_form(entry_actions_t& of, callable_t<void(uint64_t)> then) {
    of.dialogs.show_dialog(std::make_unique<new_book_form_t>(of, std::move(then)));
}

void show_books_form(entry_actions_t& of) {
    of.dialogs.show_dialog(std::make_unique<books_form_t>(of));
}

} // namespace app
