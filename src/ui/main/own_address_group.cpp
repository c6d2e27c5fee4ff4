/*
 * Shows the user his own address with its picture and a line of help, and lets him copy it or
 * invite others by mail. refresh() is the one place where a new address reaches the widgets: it
 * compares what find_own_address() says with own_ and stops if nothing has changed. It is run by
 * the constructor, by a change of the settings through port_, and by a clock while no relay is
 * named. The picture takes another way: a job on workers_ decodes it and hands the result to
 * port_. Both ports are opened at the end of the constructor, once the widgets are in place.
 */
#include "ui/main/own_address_group.h"

#include "config/program_texts.h"
#include "desktop/open.h"
#include "feature/local_identity.h"
#include "ui/main/groups.h"
#include "ui/main/invitation.h"
#include "ui/settings/pages.h"
#include "ui/toolkit/clipboard.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr extent_t picture_size = {24, 24};

} // namespace

// The menu's handlers keep a reference to the frame, so it has to outlive the group. menu_items()
// runs while menu_ is being initialised, and may use only members declared before it, except in
// handlers that are called later.
own_address_group_t::own_address_group_t(page_frame_t& frame, place_t place)
    : application_(frame.application()), settings_(application_.surroundings().settings),
      menu_(menu_items(frame)), help_("", small_text),
      copied_(tr("kl.connect.share.email.copied"), small_text), port_(application_.surroundings().ui),
      workers_(application_.surroundings().pool.workers()),
      observer_(settings_, own_address_keys(),
                [this] {
                    port_.post({this, &own_address_group_t::refresh});
                }),
      picture_observer_(settings_, string_array_t{"kl.privacy.trigger", "kl.privacy.image.show"}, [this] {
          workers_.post({this, &own_address_group_t::load_picture});
      }) {
    const callable_t<void()> invite{this, &own_address_group_t::invite};
    address_.on_menu([this] { menu_.show_for(address_); });
    name_field(address_, tr("kl.connect.share"));
    auto envelope = link_area(image({"envelope", 16}), invite);
    envelope->set_tooltip(tr("kl.connect.share.email"));
    envelope->keep_for_pointer(); // the link beside it does the same
    invitation_.add(std::move(envelope), link(tr("kl.connect.share.email"), invite));
    const color_t color = group_color(settings_, "kl.ui.id_group.color");
    auto content = column({.spacing = 8, .border = 10},
                          group_title("kl.connect.share", color),
                          address_,
                          help_,
                          invitation_,
                          copied_);
    if (place == place_t::page)
        add(grow(accented(color, group_size, std::move(content))));
    else
        add(std::move(content));
    copied_.set_visible(false);
    port_.open();
    workers_.open();
    workers_.post({this, &own_address_group_t::load_picture});
    refresh();
}

// The workers go first, since a job there ends with a post to port_.
own_address_group_t::~own_address_group_t() {
    workers_.close();
    port_.close();
}

std::vector<menu_item_t> own_address_group_t::menu_items(page_frame_t& frame) {
    // is_id_shown is the state in which the entry is offered, and choosing it sets the opposite.
    // While the alias is shown, shows_id_ is false: only "show_id" is visible, and it sets true.
    // That key is among own_address_keys(), so observer_ then brings the refresh.
    const auto toggle = [this](const char* text, bool is_id_shown) {
        return menu_item_t{.text = tr(text),
                           .drawing = {"refresh"},
                           .chosen = [this, is_id_shown] { shows_id_.set(!is_id_shown); },
                           .is_visible =
                               [this, is_id_shown] {
                                   return alias_is_full(settings_) && shows_id_.get() == is_id_shown &&
                                          !shows_id_.is_fixed();
                               }};
    };
    return {{.text = tr("kl.connect.share.clipboard"),
             .drawing = {"clipboard"},
             .chosen = {this, &own_address_group_t::copy_address}},
            {.text = tr("kl.connect.share.invitation"),
             .drawing = {"speech_bubble"},
             .chosen = {this, &own_address_group_t::copy_invitation}},
            {.text = tr("kl.connect.share.email"),
             .drawing = {"envelope"},
             .chosen = {this, &own_address_group_t::invite}},
            {.text = tr("kl.connect.share.choose_alias"),
             .drawing = {"contact"},
             .chosen = [&frame] { frame.show_page(main_page_kind_t::alias); },
             .is_visible = [this] { return offers_alias(application_); }},
            toggle("kl.connect.share.show_id", false),
            toggle("kl.connect.share.show_alias", true),
            {.text = tr("kl.connect.share.userpicture"),
             .drawing = {"person"},
             .chosen = [&frame] { frame.show_page(main_page_kind_t::settings, settings_number::privacy); },
             .is_visible = [this] { return offers_settings(settings_, settings_number::privacy); }}};
}

void own_address_group_t::refresh() {
    // Decided at each refresh, so that naming a relay in the settings stops the clock, and
    // removing it starts the clock again.
    names_relay(settings_) ? clock_.stop() : clock_.start(2000);
    const own_address_t now = find_own_address(application_);
    // Returning here also leaves the note about the copied invitation in place until the address
    // or its help changes.
    if (now == own_) // so that a selected text stays selected
        return;
    own_ = now;
    address_.set_text(own_.address.is_empty() ? "-" : own_.address);
    address_.set_tooltip(own_.other);
    // The tooltip goes along with the picture here and in load_picture(), so whichever of the two
    // comes last, both are up to date.
    address_.set_picture(picture_, own_.other);
    help_.set_text(own_.help);
    invitation_.set_visible(!own_.address.is_empty());
    copied_.set_visible(false);
}

void own_address_group_t::refresh_if_seen() {
    if (is_mapped()) // else a session has its place
        refresh();
}

void own_address_group_t::load_picture() { // on a worker, since it reads files
    const picture_t small = decode_picture(local_identity_picture(settings_).bytes()).fitted(picture_size);
    // The worker touches neither picture_ nor own_: it passes on a copy of the small picture, and
    // the members are used only in the handler on port_.
    port_.post([this, small] {
        picture_ = small;
        address_.set_picture(picture_, own_.other);
    });
}

void own_address_group_t::copy_address() {
    if (!own_.address.is_empty())
        copy_text(own_.address);
}

void own_address_group_t::copy_invitation() {
    if (!own_.address.is_empty())
        copy_text(invitation_text(own_.address));
}

void own_address_group_t::invite() {
    // If no mail could be started, the invitation goes to the clipboard instead, and copied_ tells
    // the user so.
    if (own_.address.is_empty() || invite_by_email(own_.address))
        return;
    copy_invitation();
    copied_.set_visible(true);
}

} // namespace app
