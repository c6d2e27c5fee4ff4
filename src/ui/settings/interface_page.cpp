#include "ui/settings/interface_page.h"

#include <algorithm>

#include "config/program_texts.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr button_style_t wide = {
    .fill = quiet_grey, .has_outline = false, .is_bold = true, .size = {500, 37}};

} // namespace

interface_page_t::interface_page_t(const settings_place_t& place)
    : settings_page_t(place),
      is_automatic_(place, "kl.ui.lang.auto", {this, &interface_page_t::show_language}),
      language_(place, "kl.ui.lang", {this, &interface_page_t::show_language}),
      was_automatic_(is_automatic_.get()), old_language_(language_.get()),
      languages_({}, {this, &interface_page_t::choose_language}),
      restart_(tr("kl.cfg.ui.lang.hint"), {this, &interface_page_t::restart}, wide),
      alias_(place, "kl.vorlix.alias", {this, &interface_page_t::show_alias}),
      alias_text_("", {.font = "DejaVu Sans 12 bold"}),
      choose_alias_(
          tr("kl.connect.share.choose_alias"),
          [this] { this->place().main_window->show_page(main_page_kind_t::alias); }, wide),
      shows_id_(place, "kl.ui.alias_or_id", {.text = tr("kl.cfg.ui.id_or_alias")}),
      asks_for_comment_(place, "kl.ui.comment_session", {.text = tr("kl.cfg.ui.comment_session")}),
      rises_on_chat_(place, "kl.ui.to_top_on_chat", {.text = tr("kl.cfg.ui.to_top_on_chat")}),
      begins_with_book_(place, "kl.ui.abook_on_startup", {.text = tr("kl.cfg.ui.abook_on_startup")}),
      hides_column_(
          place, "kl.roster.adv_view",
          {.text = string_format(runtime_format(tr("kl.cfg.ui.hide_sidebar")), tr("kl.connect.title"))}),
      shows_connect_(place, "kl.ui.show_connect_group",
                     {.text = string_format(runtime_format(tr("kl.cfg.ui.show_connect_group")),
                                            tr("kl.connect.connect"), tr("kl.connect.title"))}) {
    string_array_t names = {tr("kl.cfg.ui.lang.auto")};
    for (const language_t& language : languages())
        names.push(language.name);
    languages_.set_texts(names);
    name_field(languages_, tr("kl.cfg.ui.lang"));
    const bool may_connect = place.settings.is_on("kl.features.connect");
    begins_with_book_.set_visible(may_connect && offers_address_book(*place.main_window));
    shows_connect_.set_visible(may_connect);
    show_language();
    show_alias();
    add(section(tr("kl.cfg.ui.lang"), languages_, restart_),
        section(tr("kl.sys_info.alias"), alias_text_, choose_alias_),
        section(tr("kl.cfg.ui.misc"),
                shows_id_,
                asks_for_comment_,
                begins_with_book_,
                rises_on_chat_,
                hides_column_,
                shows_connect_));
}

void interface_page_t::show_language() {
    const auto known = std::ranges::find_if(
        languages(), [code = language_.get()](const language_t& language) { return code == language.code; });
    if (is_automatic_.get())
        languages_.choose(0);
    else if (known != languages().end())
        languages_.choose(static_cast<uint32_t>(known - languages().begin()) + 1);
    else
        languages_.choose({});
    const string_t why =
        language_.why_locked().is_empty() ? is_automatic_.why_locked() : language_.why_locked();
    languages_.set_enabled(why.is_empty());
    languages_.set_tooltip(why);
    const translations_t wanted(wanted_language(place().settings));
    const bool is_another = // than the windows speak, since before the page was made
        &wanted.language() != &translations().language();
    restart_.set_text(wanted.translate_key("kl.cfg.ui.lang.hint")); // for who can't read this one
    restart_.set_enabled(is_another || is_automatic_.get() != was_automatic_ ||
                         (!was_automatic_ && language_.get() != old_language_));
}

void interface_page_t::choose_language() {
    const uint32_t chosen = languages_.chosen().value_or(0);
    const config_batch_t batch(place().settings);
    if (chosen > 0)
        language_.set(languages()[chosen - 1].code);
    is_automatic_.set(chosen == 0);
}

void interface_page_t::restart() {
    restart_.set_enabled(false); // a session may keep this window open beside the new one
    page_frame_t& window = *place().main_window;
    place().application.open_settings(settings_number::interface);
    window.when_free({&window, &page_frame_t::close_window});
}

void interface_page_t::show_alias() {
    const bool has_alias = alias_is_full(place().settings);
    alias_text_.set_text(alias_.get());
    alias_text_.set_visible(has_alias);
    choose_alias_.set_visible(!has_alias);
    choose_alias_.set_enabled(
        alias_offer_global(place().settings, !place().settings.can_write(layer_id_t::system)));
}

} // namespace app
