#include "ui/settings/wol_page.h"

#include "base/text/parse.h"
#include "base/text/utf8.h"
#include "desktop/open.h"
#include "ui/toolkit/field_name.h"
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
    if (result.is_success())
        return {};
    if (result == result_relay_offline || result == result_timeout || result == result_closed)
        return tr("kl.dlg.closed.not_connected.message");
    return string_format(runtime_format(tr("kl.cfg.wol.refused")), result.to_string());
}

} // namespace

wol_page_t::wol_page_t(const settings_place_t& place)
    : settings_page_t(place), port_(place.application.surroundings().ui),
      group_(place.application.service(), place.settings, place.application.surroundings().ui,
             {this, &wol_page_t::on_change}),
      mode_(place, "kl.wol.mode", {this, &wol_page_t::show_lock}),
      modes_(place, "kl.wol.mode",
             {{off, tr("kl.cfg.wol.mode.off")},
              {for_all, tr("kl.cfg.wol.mode.on_auto")},
              {for_group, tr("kl.cfg.wol.mode.on_manual")}}),
      add_("", {this, &wol_page_t::add_row}, {.drawing = {"plus", 16}}),
      remove_("", {this, &wol_page_t::remove_rows}, {.drawing = {"minus", 16}}),
      trouble_("", {.color = alert_red, .wraps = true}) {
    add_.set_tooltip(tr("kl.cfg.sec.acl.add"));
    remove_.set_tooltip(tr("kl.cfg.sec.acl.remove"));
    name_field(list_, tr("kl.cfg.wol.mode.on_manual"));
    list_.on_open({this, &wol_page_t::edit});
    list_.on_edit([this](uint32_t row, uint32_t /*column*/, const string_t& text) { finish(row, text); });
    list_.on_edit_canceled({this, &wol_page_t::end_edit});
    const auto open_help = [] {
        open_link(translations().translate_key_hashed("kl.cfg.wol.help_link.href"));
    };
    add(section(tr("kl.cfg.wol.mode"),
                modes_,
                row({.spacing = 5}, grow(list_), column({.spacing = 5}, add_, remove_)),
                trouble_,
                label(tr("kl.cfg.wol.mode.on_manual.hint"), small_text),
                aligned(0, 0, link(tr("kl.connect.webhelp"), open_help))));
    port_.open();
    trouble_.set_visible(false);
    show();
}

wol_page_t::~wol_page_t() {
    port_.close();
}

void wol_page_t::show_lock() {
    const bool is_open = mode_.get() == for_group && mode_.why_locked().is_empty();
    list_.set_enabled(is_open);
    remove_.set_enabled(is_open);
    add_.set_enabled(is_open && ids_.count() < max_wake_group);
}

void wol_page_t::show() {
    if (list_.is_edited()) // what is half written stays; the end of it comes here again
        return;
    ids_ = group_.ids();
    list_.clear();
    for (const uint32_t id : ids_)
        list_.add({{string_format("%u", id)}});
    show_lock();
}

void wol_page_t::on_change(result_t result) {
    trouble_.set_text(trouble_of(result));
    trouble_.set_visible(!result.is_success());
    show();
}

void wol_page_t::add_row() {
    if (!list_.is_edited())
        return edit(list_.add({{""}})); // at once: the next keys are for it
    list_.grab_focus(); // what is being written is kept, and the list shown anew before the next one
    port_.post([this] {
        if (!list_.is_edited())
            edit(list_.add({{""}}));
    });
}

void wol_page_t::edit(uint32_t row) {
    list_.select(row);
    list_.edit(row);
}

// A text that is no ID takes the old one out of the list.
void wol_page_t::finish(uint32_t row, const string_t& text) {
    const uint32_t old_id = row < ids_.count() ? ids_.at(row) : 0, new_id = id_of(text);
    if (old_id != new_id)
        group_.replace(old_id, new_id);
    end_edit();
}

void wol_page_t::end_edit() {
    port_.post({this, &wol_page_t::show}); // the list is still busy with what was written
}

void wol_page_t::remove_rows() {
    for (const uint32_t row : list_.selected()) { // one at most
        if (row < ids_.count())
            group_.remove(ids_.at(row));
        list_.remove(row); // also one that is still being written
    }
    end_edit();
}

} // namespace app
