#include "ui/settings/network_page.h"

#include "base/bytes/encodings.h"
#include "base/text/utf8.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr int32_t caption_width = 90;

entry_style_t captioned(const char* caption, int32_t width, bool is_secret = false) {
    return {
        .caption = tr(caption), .caption_width = caption_width, .is_secret = is_secret, .size = {width, -1}};
}

std::optional<uint16_t> port_of(const entry_t& entry) {
    uint16_t port = 0;
    return string_parse_uint16(utf8_plain(entry.text()), port) ? std::optional(port) : std::nullopt;
}

} // namespace

network_page_t::network_page_t(const settings_place_t& place)
    : settings_page_t(place), mode_(place, "kl.vorlix.proxy.mode", {this, &network_page_t::show}),
      address_(place, "kl.vorlix.proxy.addr", {this, &network_page_t::show}),
      port_(place, "kl.vorlix.proxy.port", {this, &network_page_t::show}),
      has_login_(place, "kl.vorlix.proxy.auth", {this, &network_page_t::show}),
      user_(place, "kl.vorlix.proxy.user", {this, &network_page_t::show}),
      listen_port_(place, "kl.vorlix.listen_port", {this, &network_page_t::show}),
      listen_entry_(captioned("kl.cfg.connection.general.local_port", 220)),
      never_(tr("kl.cfg.connection.proxy.never_use"), modes_, {this, &network_page_t::change}),
      detect_(tr("kl.cfg.connection.proxy.try_detect"), modes_, {this, &network_page_t::change}),
      specific_(tr("kl.cfg.connection.proxy.specific_server"), modes_, {this, &network_page_t::change}),
      address_entry_(captioned("kl.cfg.connection.proxy.server", 300)),
      port_entry_({.caption = tr("kl.cfg.connection.proxy.port"), .size = {175, -1}}),
      login_box_(tr("kl.cfg.connection.proxy.auth.use"), {this, &network_page_t::change_login}),
      user_entry_(captioned("kl.cfg.connection.proxy.auth.user", 300)),
      password_entry_(captioned("kl.cfg.connection.proxy.auth.passwd", 300, true)),
      apply_(tr("kl.dlg.apply"), {this, &network_page_t::apply}, filled(accept_green, {140, 30})),
      content_({.spacing = 10}) {
    for (entry_t* const entry : {&listen_entry_, &address_entry_, &port_entry_})
        entry->on_change({this, &network_page_t::change});
    for (entry_t* const entry : {&user_entry_, &password_entry_})
        entry->on_change({this, &network_page_t::change_login});
    for (entry_t* const entry :
         {&listen_entry_, &address_entry_, &port_entry_, &user_entry_, &password_entry_})
        entry->on_enter({this, &network_page_t::apply});
    content_.add(section(tr("kl.cfg.connection.general"), indented(aligned(0, 0, listen_entry_))),
                 section(tr("kl.cfg.connection.proxy"),
                         never_,
                         detect_,
                         specific_,
                         indented(row({.spacing = 20}, address_entry_, port_entry_)),
                         login_box_,
                         indented(aligned(0, 0, user_entry_)),
                         indented(aligned(0, 0, password_entry_))),
                 aligned(0, 0, row({.size = {550, -1}}, filler(), apply_)));
    add(content_);
    show();
}

// An address that nobody has applied is there the next time, but doesn't change a proxy that is in use.
network_page_t::~network_page_t() {
    if (is_changed_ && mode_.get() != specific)
        store_address();
}

network_page_t::mode_t network_page_t::chosen_mode() const {
    return specific_.is_on() ? specific : detect_.is_on() ? detect : never;
}

void network_page_t::show() {
    if (!is_changed_) {
        is_showing_ = true;
        const uint16_t own = listen_port_.get();
        listen_entry_.set_text(string_format("%u", own == 0 ? vorlix::usual_port : own));
        never_.set_on(mode_.get() == never);
        detect_.set_on(mode_.get() == detect);
        specific_.set_on(mode_.get() == specific);
        address_entry_.set_text(address_.get());
        port_entry_.set_text(port_.get() == 0 ? string_t() : string_format("%u", port_.get()));
        login_box_.set_on(has_login_.get());
        user_entry_.set_text(user_.get());
        password_entry_.set_text("");
        is_showing_ = false;
    }
    show_parts();
}

void network_page_t::show_parts() {
    const string_t why = mode_.why_locked();
    content_.set_enabled(why.is_empty());
    content_.set_tooltip(why);
    const auto allow = [](widget_t& control, const string_t& why_not, bool counts) {
        control.set_enabled(counts && why_not.is_empty());
        control.set_tooltip(why_not);
    };
    const bool is_specific = chosen_mode() == specific, has_proxy = chosen_mode() != never;
    allow(listen_entry_, listen_port_.why_locked(), true);
    allow(address_entry_, address_.why_locked(), is_specific);
    allow(port_entry_, port_.why_locked(), is_specific);
    allow(login_box_, has_login_.why_locked(), has_proxy);
    allow(user_entry_, user_.why_locked(), has_proxy && login_box_.is_on());
    allow(password_entry_, has_login_.why_locked(), has_proxy && login_box_.is_on());
    apply_.set_enabled(is_changed_);
}

void network_page_t::change() {
    if (is_showing_)
        return;
    is_changed_ = true;
    for (entry_t* const entry :
         {&listen_entry_, &address_entry_, &port_entry_, &user_entry_, &password_entry_})
        entry->set_frame_color(frame_grey);
    show_parts();
}

void network_page_t::change_login() {
    is_login_changed_ = is_login_changed_ || !is_showing_;
    change();
}

// Whether all that counts is there. What is missing or wrong gets a red frame, and nothing is lost.
bool network_page_t::is_complete() {
    const bool has_server = chosen_mode() == specific;
    const bool has_login = is_login_changed_ && login_box_.is_on() && chosen_mode() != never;
    entry_t* wrong = nullptr;
    const auto check = [&wrong](entry_t& entry, bool is_good) {
        entry.set_frame_color(is_good ? frame_grey : alert_red);
        if (!is_good && !wrong)
            wrong = &entry;
    };
    check(listen_entry_, listen_entry_.text().is_empty() || port_of(listen_entry_));
    check(address_entry_, !has_server || !utf8_plain(address_entry_.text()).empty());
    check(port_entry_, !has_server || port_of(port_entry_).value_or(0) != 0);
    check(user_entry_, !has_login || !user_entry_.text().is_empty());
    check(password_entry_, !has_login || !password_entry_.text().is_empty());
    if (wrong)
        wrong->grab_focus();
    return !wrong;
}

void network_page_t::apply() {
    if (!is_changed_ || !is_complete())
        return;
    config_store_t& settings = place().settings;
    {
        const config_batch_t batch(settings); // the relay client hears of the finished whole
        const auto write = [&](auto& setting, auto value) {
            if (value != setting.get())
                settings.write(place().layer, setting.key(), string_format("%u", value));
        };
        const uint16_t own = port_of(listen_entry_).value_or(0); // nothing is the usual one, too
        write(listen_port_, own == vorlix::usual_port ? uint16_t{0} : own);
        if (chosen_mode() == specific)
            store_address();
        write(mode_, uint32_t{chosen_mode()});
        if (is_login_changed_)
            store_login();
    }
    is_changed_ = is_login_changed_ = false;
    show();
}

void network_page_t::store_address() {
    const auto port = port_of(port_entry_);
    const string_t address = utf8_plain(address_entry_.text()); // pasted with a blank, it would be unknown
    if (!port || *port == 0 || address.is_empty())
        return;
    const config_batch_t batch(place().settings);
    place().settings.write(place().layer, address_.key(), address);
    place().settings.write(place().layer, port_.key(), string_format("%u", *port));
}

// The password is only ever written, and to the file that nobody else can read.
void network_page_t::store_login() {
    config_store_t& settings = place().settings;
    const string_t user = user_entry_.text(), password = password_entry_.text();
    const bool is_whole = login_box_.is_on() && !user.is_empty() && !password.is_empty();
    const char_view_t with_end(password.c_str(), password.length() + size_t{1});
    settings.write(place().layer, has_login_.key(), login_box_.is_on() ? "true" : "false");
    settings.write(place().layer, user_.key(), is_whole ? user : string_t());
    settings.write(layer_id_t::service,
                   "kl.vorlix.proxy.pass",
                   is_whole ? blob_to_hex(blob_t(bytes_of(with_end))) : string_t());
    settings.write(layer_id_t::system, "kl.vorlix.proxy.pass", "");
    for (const layer_id_t layer : {layer_id_t::service, layer_id_t::system}) // an administrator's would win
        settings.write(layer, "kl.vorlix.proxy.pass_plain", "");
}

} // namespace app
