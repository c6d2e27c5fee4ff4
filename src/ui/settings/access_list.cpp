#include "ui/settings/access_list.h"

#include <algorithm>

#include "base/text/utf8.h"
#include "base/text/views.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr char list_key[] = "kl.security.acl_list";

// An ID is shown in groups, and compared without them.
string_t plain_entry(char_view_t text) {
    const std::string plain = utf8_plain(text);
    return plain.find_first_not_of("0123456789*?") == plain.npos ? char_view_t(plain) : view_trim(text);
}

} // namespace

access_list_t::access_list_t(const settings_place_t& place)
    : column_t({.spacing = 10}), settings_(place.settings), layer_(place.layer),
      port_(place.application.surroundings().ui), entries_(settings_, layer_, list_key,
                                                           [this] {
                                                               port_.post({this, &access_list_t::show});
                                                           }),
      is_on_(place, "kl.security.acl_enabled", {this, &access_list_t::show_lock}),
      restrict_(place, "kl.security.acl_enabled", {.text = tr("kl.cfg.sec.acl.restrict_access")}),
      add_("", {this, &access_list_t::add_row}, {.drawing = {"plus", 16}}),
      remove_("", {this, &access_list_t::remove_rows}, {.drawing = {"minus", 16}}) {
    add_.set_tooltip(tr("kl.cfg.sec.acl.add"));
    remove_.set_tooltip(tr("kl.cfg.sec.acl.remove"));
    name_field(list_, tr("kl.cfg.sec.acl.restrict_access"));
    list_.on_open({this, &access_list_t::edit});
    list_.on_edit([this](uint32_t row, uint32_t /*column*/, const string_t& text) { finish(row, text); });
    list_.on_edit_canceled({this, &access_list_t::cancel});
    add(restrict_,
        row({.spacing = 5}, grow(list_), column({.spacing = 5}, add_, remove_)),
        label(tr("kl.cfg.sec.acl.hint"), {.font = "DejaVu Sans Light 10", .wraps = true}));
    port_.open();
    show();
    show_lock();
}

access_list_t::~access_list_t() {
    port_.close();
}

void access_list_t::show_lock() {
    const auto stored = settings_.read(list_key);
    const bool is_open = is_on_.get() && is_on_.why_locked().is_empty() && !(stored && stored->is_fixed());
    for (widget_t* const part : std::initializer_list<widget_t*>{&list_, &add_, &remove_})
        part->set_enabled(is_open);
}

void access_list_t::show() {
    if (list_.is_edited()) // what is half written stays; the end of it comes here again
        return;
    string_array_t names;
    for (const config_entry_t& entry : entries_.entries())
        names.push(entry.name);
    if (names == names_)
        return;
    names_ = names;
    list_.clear();
    for (const string_t& name : names_)
        list_.add({{name}});
}

void access_list_t::add_row() {
    if (!list_.is_edited())
        return edit(list_.add({{""}})); // at once: the next keys are for it
    list_.grab_focus(); // what is being written is kept, and the list shown anew before the next one
    port_.post([this] {
        if (!list_.is_edited())
            edit(list_.add({{""}}));
    });
}

void access_list_t::edit(uint32_t row) {
    list_.select(row);
    list_.edit(row);
}

void access_list_t::finish(uint32_t row, const string_t& text) {
    const string_t name = plain_entry(text);
    const bool is_new = row >= names_.count();
    if (settings_text_is_valid(name) && name.find(",") == string_t::not_found &&
        (is_new ? entries_.set(name, "true") : entries_.rename(names_.at(row), name)))
        tell();
    cancel();
}

void access_list_t::cancel() {
    port_.post([this] { // the list is still busy with what was written
        if (list_.is_edited())
            return;
        names_.clear();
        list_.clear();
        show();
    });
}

void access_list_t::remove_rows() {
    for (const uint32_t row : list_.selected()) { // one at most
        if (row < names_.count() && entries_.remove(names_.at(row)))
            tell();
        list_.remove(row); // also one that is still being written
    }
    cancel();
}

void access_list_t::tell() {
    setting_t<bool> trigger(settings_, layer_, "kl.security.acl_trigger");
    trigger.set(!trigger.get());
}

} // namespace app
