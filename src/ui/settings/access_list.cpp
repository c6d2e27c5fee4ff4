#include "ui/settings/access_list.h"

#include "base/text/utf8.h"
#include "base/text/views.h"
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
      list_(tr("kl.cfg.sec.acl.restrict_access"), place.application.surroundings().ui,
            {.written = {this, &access_list_t::write},
             .removed =
                 [this](const string_t& name) {
                     if (entries_.remove(name))
                         tell();
                 },
             .ended = {this, &access_list_t::show}}) {
    add(restrict_, list_, label(tr("kl.cfg.sec.acl.hint"), {.font = "DejaVu Sans Light 10", .wraps = true}));
    port_.open();
    show();
    show_lock();
}

access_list_t::~access_list_t() {
    port_.close();
}

void access_list_t::show_lock() {
    const auto stored = settings_.read(list_key);
    list_.set_enabled(is_on_.get() && is_on_.why_locked().is_empty() && !(stored && stored->is_fixed()));
}

void access_list_t::show() {
    std::vector<string_t> names;
    for (const config_entry_t& entry : entries_.entries())
        names.push_back(entry.name);
    list_.show(names);
}

void access_list_t::write(const string_t& before, const string_t& text) {
    const string_t name = plain_entry(text);
    if (settings_text_is_valid(name) && name.find(",") == string_t::not_found &&
        (before.is_empty() ? entries_.set(name, "true") : entries_.rename(before, name)))
        tell();
}

void access_list_t::tell() {
    setting_t<bool> trigger(settings_, layer_, "kl.security.acl_trigger");
    trigger.set(!trigger.get());
}

} // namespace app
