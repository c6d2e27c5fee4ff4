#include "ui/settings/wol_page.h"

#include "base/text/parse.h"
#include "base/text/utf8.h"
#include "config/failure_text.h"
#include "desktop/open.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

enum mode_t : uint32_t { off, for_all, for_group };

constexpr text_style_t small_text = {.font = "DejaVu Sans Light 10", .wraps = true};

// However it is grouped; 0 where it is none.
uint32_t id_of(const string_t& text) {
    uint32_t id = 0;
    string_parse_uint32(utf8_plain(text), id);
    return id;
}

string_t trouble_of(result_t result) {
    return result.is_success() ? string_t() : failure_text(translations(), result);
}

} // namespace

wol_page_t::wol_page_t(const settings_place_t& place)
    : settings_page_t(place), group_(place.application.service(), place.settings,
                                     place.application.surroundings().ui, {this, &wol_page_t::on_change}),
      mode_(place, "kl.wol.mode", {this, &wol_page_t::show_lock}),
      modes_(place, "kl.wol.mode",
             {{off, tr("kl.cfg.wol.mode.off")},
              {for_all, tr("kl.cfg.wol.mode.on_auto")},
              {for_group, tr("kl.cfg.wol.mode.on_manual")}}),
      list_(tr("kl.cfg.wol.mode.on_manual"), place.application.surroundings().ui,
            {.written =
                 [this](const string_t& before, const string_t& text) {
                     if (id_of(before) == id_of(text))
                         return;
                     group_.replace(id_of(before), id_of(text)); // a text that is no ID takes the old one out
                     show_trouble(result_success);               // of the change before
                 },
             .removed =
                 [this](const string_t& id) {
                     group_.remove(id_of(id));
                     show_trouble(result_success);
                 },
             .ended = {this, &wol_page_t::show}}),
      trouble_("", {.color = alert_red, .wraps = true}) {
    const auto open_help = [] {
        open_link(translations().translate_key_hashed("kl.cfg.wol.help_link.href"));
    };
    add(section(tr("kl.cfg.wol.mode"),
                modes_,
                list_,
                trouble_,
                label(tr("kl.cfg.wol.mode.on_manual.hint"), small_text),
                aligned(0, 0, link(tr("kl.connect.webhelp"), open_help))));
    trouble_.set_visible(false);
    show();
}

void wol_page_t::show_lock() {
    list_.set_enabled(mode_.get() == for_group && mode_.why_locked().is_empty());
    list_.set_full(group_.ids().count() >= max_wake_group);
}

void wol_page_t::show() {
    std::vector<string_t> ids;
    for (const uint32_t id : group_.ids())
        ids.push_back(string_format("%u", id));
    list_.show(ids);
    show_lock();
}

void wol_page_t::show_trouble(result_t result) {
    trouble_.set_text(trouble_of(result));
    trouble_.set_visible(!result.is_success());
}

void wol_page_t::on_change(result_t result) {
    show_trouble(result);
    show();
}

} // namespace app
