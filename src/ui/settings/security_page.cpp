/*
 * Lays out the controls for incoming sessions, bound to configuration keys, and adds the sections
 * that the accept, connect and discovery features call for. The controls are members and are built
 * whether or not they are added, so the features decide about the layout alone. The disconnect
 * timeout has an Apply button, and a watcher on the mode key greys or frees its field. A request
 * for the password comes in through show_part, which asks for it or has the page unlocked first.
 */
#include "ui/settings/security_page.h"

#include "base/text/utf8.h"
#include "config/access_password.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr uint32_t seconds_per_minute = 60;
constexpr button_style_t wide = quiet({500, 37});

// Turns typed minutes into the seconds that are stored, so "25" gives 1500. Zero is refused, and
// so is what would overflow: 71582788 is the largest number taken, since one more times 60 no
// longer fits into 32 bits.
std::optional<uint32_t> read_minutes(const string_t& text) {
    uint32_t minutes = 0;
    if (!string_parse_uint32(text, minutes) || minutes == 0 || minutes > UINT32_MAX / seconds_per_minute)
        return {};
    return minutes * seconds_per_minute;
}

} // namespace

security_page_t::security_page_t(const settings_place_t& place)
    : settings_page_t(place), requests_(place, "kl.security.interactive_access",
                                        {{0, tr("kl.cfg.sec.access_mode.allow_always")},
                                         {1, tr("kl.cfg.sec.access_mode.allow_running")},
                                         {2, tr("kl.cfg.sec.access_mode.allow_never")}}),
      allow_token_(place, "kl.security.allow_logon_token",
                   {.text = tr("kl.cfg.sec.auto_logon.allow_token"),
                    .tooltip = tr("kl.cfg.sec.auto_logon.allow_token_tt")}),
      clear_tokens_(
          tr("kl.cfg.sec.auto_logon.clear_token"), [this] { token_salt_renew(this->place().settings); },
          wide),
      two_factor_(place), profiles_(place), access_list_(place),
      discovery_(place, "kl.discovery.enabled", {.text = tr("kl.cfg.sec.discovery.enabled")}),
      hidden_(place, "kl.discovery.hidden", {.text = tr("kl.cfg.sec.discovery.hidden")}),
      disconnect_(place, "kl.security.auto_disconnect.mode",
                  {.text = tr("kl.cfg.sec.auto_disconnect.enable"), .is_number = true}),
      timeout_(place, "kl.security.auto_disconnect.timeout",
               {.caption = tr("kl.cfg.sec.auto_disconnect.timeout"), .size = {330, -1}},
               {.show = [](uint32_t seconds) { return string_format("%u", seconds / seconds_per_minute); },
                .read = read_minutes}),
      apply_(tr("kl.dlg.apply"), {&timeout_, &setting_entry_t<uint32_t>::store}, filled(accept_green)),
      disconnects_(place, "kl.security.auto_disconnect.mode", {this, &security_page_t::show_timeout}),
      online_status_(place, "kl.online_status.receive", {.text = tr("kl.cfg.sec.online_status.receive")}) {
    const auto is_on = [&place](const char* key) { return place.settings.is_on(key); };
    const bool accepts = is_on("kl.features.accept"), connects = is_on("kl.features.connect");

    clear_tokens_.set_tooltip(tr("kl.cfg.sec.auto_logon.clear_token_tt"));
    clear_tokens_.set_enabled(!place.is_locked);
    show_timeout();
    timeout_.replace_input(utf8_plain);
    // Lets digits through and also an empty text, so that the field can be cleared. The range is
    // left to read_minutes: "0" can be written, but has no value to store.
    timeout_.accept_only([](const string_t& text) {
        return text.view().find_first_not_of("0123456789") == char_view_t::npos;
    });
    timeout_.on_typing([this] { apply_.set_enabled(timeout_.is_typed()); });
    apply_.set_enabled(false);

    if (accepts) {
        two_factor_.set_visible(is_on("kl.features.two_factor_auth"));
        add(section(tr("kl.cfg.sec.access_mode"), requests_),
            section(tr("kl.cfg.sec.perm.permissions"),
                    allow_token_,
                    indented(clear_tokens_),
                    two_factor_,
                    profiles_),
            section(tr("kl.cfg.sec.acl"), access_list_));
    } else {
        add(section(tr("kl.cfg.sec.perm.permissions"), profiles_));
    }
    if (connects && is_on("kl.features.discovery")) {
        // Being hidden concerns a computer that can be called, so without accept the box for
        // finding others stands alone.
        hidden_.set_visible(accepts);
        add(section(tr("kl.cfg.sec.discovery.title"), discovery_, hidden_));
    }
    if (accepts)
        add(section(tr("kl.cfg.sec.auto_disconnect.title"),
                    disconnect_,
                    indented(row({.spacing = 25}, grow(timeout_), apply_))));
    if (connects)
        add(section(tr("kl.cfg.sec.online_status.title"), online_status_));
}

void security_page_t::show_timeout() { // who can't switch it off can't make it endless, either
    // A disabled field doesn't count in is_changed, so what was typed no longer holds up closing
    // once the mode is off.
    timeout_.set_enabled(disconnects_.get() && disconnects_.why_locked().is_empty());
}

// Other numbers are ignored, as is a password that can't be set here. A locked page passes the
// number on to unlock instead of asking at once.
void security_page_t::show_part(uint32_t number) {
    if (number != settings_number::set_password || !profiles_.can_set_password())
        return;
    if (place().is_locked)
        place().unlock(number);
    else
        profiles_.ask_for_password();
}

} // namespace app
