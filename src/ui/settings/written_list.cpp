#include "ui/settings/written_list.h"

#include <algorithm>

#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

written_list_t::written_list_t(const string_t& title, dispatcher_t& ui, calls_t calls)
    : row_t({.spacing = 5}), calls_(std::move(calls)),
      list_({}, {.text = [this](uint32_t row, uint32_t /*column*/) { return names_[row].text; }}),
      add_("", {this, &written_list_t::add_name}, {.drawing = {"plus", 16}}),
      remove_("", {this, &written_list_t::remove_names}, {.drawing = {"minus", 16}}), port_(ui) {
    add_.set_tooltip(tr("kl.cfg.sec.acl.add"));
    remove_.set_tooltip(tr("kl.cfg.sec.acl.remove"));
    name_field(list_, title);
    list_.on_open({this, &written_list_t::edit});
    list_.on_edit({this, &written_list_t::finish});
    list_.on_edit_canceled({this, &written_list_t::end});
    add(grow(list_), column({.spacing = 5}, add_, remove_));
    port_.open();
}

written_list_t::~written_list_t() {
    port_.close();
}

void written_list_t::set_full(bool on) {
    add_.set_enabled(!on);
}

void written_list_t::show(const std::vector<string_t>& names) {
    if (list_.is_edited() || std::ranges::equal(names_, names, {}, &name_t::text))
        return; // what is half written stays; the end of it comes here again
    names_.clear();
    show_names(); // else the cursor would go to the last of the new ones
    for (const string_t& name : names)
        names_.push_back({++last_key_, name});
    show_names();
}

void written_list_t::show_names() {
    std::vector<row_key_t> keys;
    for (const name_t& name : names_)
        keys.push_back(name.key);
    list_.show(std::move(keys));
}

void written_list_t::add_name() {
    if (!list_.is_edited())
        return write_new(); // at once: the next keys are for it
    list_.grab_focus();     // what is being written is kept, and the list shown anew before the next one
    port_.post([this] {
        if (!list_.is_edited())
            write_new();
    });
}

void written_list_t::write_new() {
    names_.push_back({++last_key_, {}});
    show_names();
    edit(static_cast<uint32_t>(names_.size() - 1));
}

void written_list_t::edit(uint32_t row) {
    list_.select(row);
    list_.edit(row);
}

void written_list_t::finish(uint32_t row, const string_t& text) {
    calls_.written(string_t(names_[row].text), text);
    end();
}

void written_list_t::remove_names() {
    for (const uint32_t row : list_.selected()) { // one at most
        const string_t name = names_[row].text;
        if (!name.is_empty())
            calls_.removed(name);
        names_.erase(names_.begin() + row);
        show_names(); // also without one that is still being written
    }
    end();
}

void written_list_t::end() {
    port_.post(calls_.ended); // the list is still busy with what was written
}

} // namespace app
