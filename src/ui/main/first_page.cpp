#include "ui/main/first_page.h"

#include <gtk/gtk.h>

#include "ui/main/invitation.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/clipboard.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr extent_t group_size = {434, -1};
constexpr text_style_t small = {.font = "DejaVu Sans Light 10", .color = dark_grey, .wraps = true};

color_t color_of(config_store_t& settings, const char* key) {
    return setting_t<color_t>(settings, layer_id_t::none, key).get();
}

std::unique_ptr<label_t> title(const char* key, color_t color) {
    return label(tr(key), {.font = "DejaVu Sans 14", .color = color});
}

string_array_t observed_keys() {
    string_array_t keys = own_address_keys();
    keys.append_all({"kl.features.", "kl.roster.adv_view", "kl.ui.show_connect_group"});
    return keys;
}

} // namespace

first_page_t::first_page_t(application_t& application, callable_t<void()> call)
    : column_t({.panel = {.background = page_grey}}), application_(application),
      settings_(application.surroundings().settings),
      share_menu_({{.text = tr("kl.connect.share.clipboard"),
                    .drawing = {"contact"},
                    .chosen = {this, &first_page_t::copy_address}},
                   {.text = tr("kl.connect.share.invitation"),
                    .drawing = {"speech_bubble"},
                    .chosen = {this, &first_page_t::copy_invitation}},
                   {.text = tr("kl.connect.share.email"),
                    .drawing = {"envelope"},
                    .chosen = {this, &first_page_t::invite}}}),
      own_help_("", small), invitation_({.spacing = 5}), copied_(tr("kl.connect.share.email.copied"), small),
      own_group_(), address_({.font = "DejaVu Sans 12"}, call), connect_group_(),
      port_(application.surroundings().ui), observer_(settings_, observed_keys(), [this] {
          port_.post({this, &first_page_t::refresh});
      }) {
    const callable_t<void()> invite{this, &first_page_t::invite};
    const color_t own_color = color_of(settings_, "kl.ui.id_group.color");
    const color_t connect_color = color_of(settings_, "kl.ui.connect_group.color");

    own_address_.on_menu([this] { share_menu_.show_for(own_address_); });
    invitation_.add(link_area(image({"envelope", 16}), invite), link(tr("kl.connect.share.email"), invite));
    own_group_.add(accented(own_color,
                            group_size,
                            column({.spacing = 8, .border = 10},
                                   title("kl.connect.share", own_color),
                                   own_address_,
                                   own_help_,
                                   invitation_,
                                   copied_)));
    connect_group_.add(
        accented(connect_color,
                 group_size,
                 column({.spacing = 8, .border = 10},
                        title("kl.connect.connect", connect_color),
                        label(tr("kl.connect.connect.help"), small),
                        address_,
                        row({},
                            filler(),
                            column({},
                                   gap({120, 0}), // or more, for larger letters
                                   button(tr("kl.connect.connect.btn"), call, filled(accept_green)))))));
    add(grow(
        scroll_area(aligned(0.5, 0.3, column({.spacing = 20, .border = 20}, own_group_, connect_group_)))));
    copied_.set_visible(false);
    port_.open();
    refresh();
}

first_page_t::~first_page_t() {
    port_.close();
}

void first_page_t::refresh() {
    own_group_.set_visible(may_accept_.get() && shows_own_.get());
    connect_group_.set_visible(may_connect_.get() && shows_connect_.get());
    names_relay(settings_) ? clock_.stop() : clock_.start(2000);

    const own_address_t now = find_own_address(application_);
    if (now == own_) // so that a selected text stays selected
        return;
    own_ = now;
    own_address_.set_text(own_.address.is_empty() ? "-" : own_.address);
    own_address_.set_tooltip(own_.other);
    own_help_.set_text(own_.help);
    invitation_.set_visible(!own_.address.is_empty());
    copied_.set_visible(false);
}

void first_page_t::refresh_if_seen() {
    if (gtk_widget_get_mapped(gtk())) // else a session has its place
        refresh();
}

void first_page_t::copy_address() {
    if (!own_.address.is_empty())
        copy_text(own_.address);
}

void first_page_t::copy_invitation() {
    if (!own_.address.is_empty())
        copy_text(invitation_text(own_.address));
}

void first_page_t::invite() {
    if (own_.address.is_empty() || invite_by_email(own_.address))
        return;
    copy_invitation();
    copied_.set_visible(true);
}

} // namespace app
