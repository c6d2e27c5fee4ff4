#include <set>

#include "base/text/format.h"
#include "ui/roster/book_form.h"
#include "ui/toolkit/tag_chip.h"
#include "ui/toolkit/texts.h"
#include "ui/toolkit/wrap_box.h"

namespace app {

namespace {

class rename_tag_form_t final : public book_form_t {
public:
    rename_tag_form_t(entry_actions_t& of, const string_t& tag)
        : book_form_t(of, {.title = "kl.abook.menu.rename"}), tag_(tag) {
        const uint32_t slash = tag.rfind("/");
        folder_ = slash == string_t::not_found ? string_t() : tag.substr(0, static_cast<int32_t>(slash) + 1);
        name_.set_text(slash == string_t::not_found ? tag : tag.substr(slash + 1));
        set_fields(row({}, std::make_unique<tag_chip_t>(tag), filler()),
                   row({.spacing = 5}, label(tr("kl.abook.dlg.new_name")), grow(name_)));
        connect(name_);
    }
    void grab_focus() override { name_.grab_focus(); }

private:
    bool is_complete() const override { return !name_.text().is_empty(); }
    void send() override {
        const string_t fresh = folder_ + name_.text();
        if (fresh == tag_)
            return close();
        const std::vector<string_t> branch = tag_branch(books().tags(), tag_);
        open_ = branch.size();
        trouble_.clear();
        if (open_ == 0) // somebody was quicker
            return close();
        for (const string_t& tag : branch)
            books().rename_tag(
                tag, fresh + tag.substr(tag_.length()), while_there([this](const string_t& trouble) {
                    if (trouble_.is_empty())
                        trouble_ = trouble;
                    if (--open_ == 0)
                        answer()(trouble_);
                }));
    }

    const string_t tag_;
    string_t folder_, trouble_;
    size_t open_ = 0; // questions
    entry_t name_;
    const std::unique_ptr<address_books_t::watch_t> watch_ = books().watch([this](uint32_t news) {
        if (news & address_books_t::current_news)
            end_with_book();
    });
};

// What entries are tagged with, and what else there is. Each change is made at once.
class tags_form_t final : public book_form_t {
public:
    tags_form_t(entry_actions_t& of, const roster_items_t& items)
        : book_form_t(of, {.title = "kl.abook.item.menu.manage_tags", .cancel = nullptr, .width = 700}),
          items_(items), watch_(books().watch({this, &tags_form_t::on_news})) {
        string_t names;
        for (const roster_item_t& item : items)
            names.append_separated(display_text(item), ", ");
        auto hint = label(string_format(runtime_format(tr("kl.abook.dlg.manage_tags.hint.own")), names),
                          {.is_cut = true});
        hint->set_tooltip(names);
        set_fields(std::move(hint),
                   own_,
                   row({.spacing = 5},
                       label(tr("kl.abook.osx.new.tag")),
                       new_tag_,
                       button(tr("kl.dlg.ok"), {this, &tags_form_t::add_typed}, {.size = {100, 30}}),
                       filler()),
                   label(tr("kl.abook.dlg.manage_tags.hint.all")),
                   others_,
                   label(tr("kl.abook.dlg.manage_tags.tip.add_linux"), wrapped),
                   label(tr("kl.abook.dlg.manage_tags.tip.add_new"), wrapped));
        new_tag_.on_enter({this, &tags_form_t::add_typed});
        new_tag_.on_escape({this, &dialog_t::close});
        new_tag_.on_focus([this](bool has_it) { is_writing_ = has_it; });
        refresh();
    }
    void grab_focus() override { new_tag_.grab_focus(); }

private:
    void on_news(uint32_t news) {
        if (news & address_books_t::current_news)
            return end_with_book();
        if (news & address_books_t::entries_news)
            for (const book_entry_t& entry : books().entries())
                for (roster_item_t& item : items_)
                    if (item.item_id == entry.item.item_id)
                        item.tags = entry.item.tags;
        if (news & (address_books_t::entries_news | address_books_t::tags_news))
            refresh();
    }
    void refresh() {
        std::set<string_t> own, others;
        for (const roster_item_t& item : items_)
            own.insert(item.tags.begin(), item.tags.end());
        for (const vorlix::roster_tag_t& tag : books().tags())
            if (!own.contains(tag.tag_name))
                others.insert(tag.tag_name);
        if (own == shown_own_ && others == shown_others_) // no chip moves under the pointer
            return;
        own_.clear();
        others_.clear();
        std::vector<string_t> all(own.begin(), own.end());
        all.insert(all.end(), others.begin(), others.end());
        for (const string_t& tag : own)
            own_.add(tag_chip_t::removable(tag, all, [this, tag] { change(tag, false); }));
        for (const string_t& tag : others)
            others_.add(tag_chip_t::choice(tag, all, [this, tag] { change(tag, true); }));
        shown_own_ = std::move(own);
        shown_others_ = std::move(others);
        if (!is_writing_) // the focus may have been on a chip
            new_tag_.grab_focus();
    }
    void send() override { // "OK" for all that the form shows, also what is still in the field
        const string_t tag = new_tag_.text();
        tag.is_empty() ? close() : books().tag(items_, {tag}, answer());
    }
    void add_typed() {
        const string_t tag = new_tag_.text();
        if (!tag.is_empty())
            change(tag, true);
    }
    void change(const string_t& tag, bool is_added) {
        const auto done =
            of_.while_there([&of = of_, life = life(), this, tag, is_added](const string_t& trouble) {
                if (life.expired()) { // he has closed it already
                    if (!trouble.is_empty())
                        of.tell(trouble);
                    return;
                }
                tell(trouble);
                if (!trouble.is_empty())
                    return;
                if (is_added && new_tag_.text() == tag)
                    new_tag_.set_text("");
                for (roster_item_t& item : items_) { // those that this page doesn't show
                    item.tags.remove(tag);
                    if (is_added)
                        item.tags.push(tag);
                }
                refresh();
            });
        wait();
        if (is_added)
            books().tag(items_, {tag}, done);
        else
            books().untag(items_, {tag}, done);
    }

    roster_items_t items_;
    bool is_writing_ = false;
    std::set<string_t> shown_own_, shown_others_;
    wrap_box_t own_{{.size = {-1, 100}, .background = white}};
    wrap_box_t others_{{.size = {-1, 100}, .background = white}};
    entry_t new_tag_{{.size = {200, -1}}};
    std::unique_ptr<address_books_t::watch_t> watch_;
};

} // namespace

void show_rename_tag_form(entry_actions_t& of, const string_t& tag) {
    of.dialogs.show_dialog(std::make_unique<rename_tag_form_t>(of, tag));
}

void show_tags_form(entry_actions_t& of, const roster_items_t& items) {
    of.dialogs.show_dialog(std::make_unique<tags_form_t>(of, items));
}

} // namespace app
