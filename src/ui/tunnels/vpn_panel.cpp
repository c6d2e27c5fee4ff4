/*
 * Shows the VPN of a session on a panel of its own, with its state, addresses and traffic while it
 * runs and its settings while it doesn't. The panel holds hardly any state: each refresh reads the
 * VPN anew and sets texts, visibility and buttons from that. The address fields write to the
 * peer's settings when they are left, on Enter and before a start. The menu item only asks for the
 * panel, which brings itself to the front at its next refresh.
 */
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "tunnels/viewer_tunnels.h"
#include "ui/toolkit/entry.h"
#include "ui/tunnels/tunnel_parts.h"

namespace app {

namespace {

using local::vpn_news_t;

// How an error is called, here and at the other computer.
constexpr struct {
    const char *here, *there;
} errors[] = {
    {nullptr, nullptr},
    {"kl.vpn.error.no_ip_found", "kl.vpn.error.no_ip_found"},
    {"kl.vpn.error.tun_device", "kl.vpn.error.tun_device"},
    {"kl.vpn.error.not_supported_tun_local", "kl.vpn.error.not_supported_tun_remote"},
    {"kl.vpn.error.not_supported_client", "kl.vpn.error.not_supported_client"},
    {"kl.vpn.error.remote_error", "kl.vpn.error.remote_error"},
    {"kl.vpn.error.ip_rejected", "kl.vpn.error.ip_rejected"},
    {"kl.vpn.error.preparation_failed_local", "kl.vpn.error.preparation_failed_remote"},
    {"kl.vpn.error.already_in_use", "kl.vpn.error.already_in_use"},
};

// A state beyond the table gives an empty text. Only the text of the failed state is used as a
// format, with the error put into it.
string_t state_text(const viewer_vpn_t::status_t& status) {
    constexpr const char* states[] = {
        "kl.vpn.state.offline", "kl.vpn.state.connecting", "kl.vpn.state.connected", "kl.vpn.state.error"};
    const string_t text = status.state < std::size(states) ? tr(states[status.state]) : string_t();
    if (status.state != vpn_news_t::failed)
        return text;
    // The code comes from a message, so it is checked against the table before it is used as an
    // index. Code 3 gives the "local" wording if the error arose here and the "remote" one
    // otherwise. Code 0, or one past the end, leaves the place empty.
    const char* const error = status.error >= std::size(errors) ? nullptr
                              : status.is_error_here            ? errors[status.error].here
                                                                : errors[status.error].there;
    return string_format(runtime_format(text), error ? tr(error) : string_t());
}

// 1023 stays "1023.00 B", and 1100 becomes "1.07 KiB". The index can't pass the end of the table:
// the largest 64-bit number is about 16 EiB, which takes six divisions and so ends at the last
// unit.
string_t traffic_text(uint64_t bytes) {
    constexpr const char* units[] = {"B", "KiB", "MiB", "GiB", "TiB", "PiB", "EiB"};
    constexpr const char* french_units[] = {"o", "Kio", "Mio", "Gio", "Tio", "Pio", "Eio"};
    auto value = static_cast<double>(bytes);
    size_t unit = 0;
    for (; value >= 1024; ++unit)
        value /= 1024;
    return string_format("%.2f %s", value, translations().french_units() ? french_units[unit] : units[unit]);
}

// An address that is kept for this computer, once it is one.
class address_entry_t final : public entry_t {
public:
    // Stores on Enter and when the focus leaves, not at each key, as an address is mostly invalid
    // while it is typed.
    address_entry_t(const char* caption, peer_setting_t<uint32_t>& setting)
        : entry_t({.caption = tr(caption), .caption_width = 110, .size = {300, -1}}), setting_(setting) {
        on_enter({this, &address_entry_t::store});
        on_focus([this](bool has_it) {
            if (!has_it)
                store();
        });
        show();
    }
    // Remembers the number it shows, which refresh() compares with the setting.
    void show() {
        shown_ = setting_.get();
        set_text(ipv4_t(shown_).to_string());
    }
    void refresh() { // but for what is half typed
        // Compares the setting with what was last shown, not with the text. Typing changes
        // neither, so a half-typed address survives a refresh, and only a change from elsewhere
        // replaces it.
        if (setting_.get() != shown_)
            show();
    }
    void store() {
        // Text that isn't an address is replaced by the stored one.
        ipv4_t address;
        if (!ipv4_parse(utf8_plain(text()), address))
            return show();
        // shown_ is assigned before set() is entered, so a refresh caused by the change finds both
        // equal and leaves the field alone. An unchanged address isn't written again.
        if (address.value() != setting_.get())
            setting_.set(shown_ = address.value());
    }

private:
    peer_setting_t<uint32_t>& setting_;
    uint32_t shown_ = 0;
};

class vpn_panel_t final : public session_panel_t {
public:
    vpn_panel_t(session_view_t& view, viewer_vpn_t& vpn)
        : session_panel_t({"vpn"}, {.spacing = 10, .border = 15}, tr("kl.status.sess.remote.perm.vpn")),
          view_(view), vpn_(vpn) {
        info_.add(here_, there_, received_, sent_);
        settings_.add(automatic_,
                      row({},
                          column({.spacing = 5}, start_address_, own_address_, other_address_, netmask_),
                          filler()));
        buttons_.add(start_, stop_);
        add(label(tr("kl.vpn.title"), heading),
            state_,
            info_,
            settings_,
            message_,
            row({}, buttons_, filler()));
        show_settings();
    }

    // A session for a VPN has no other use for its page. In others the user asks for it.
    void refresh() override {
        session_t& session = view_.session();
        // Read once into a local, so that the question is taken whichever way the condition below
        // turns out.
        const bool is_asked_for = vpn_.take_question();
        // True only until the panel has its tab, so it isn't brought to the front again at each
        // refresh.
        const bool is_first = !has_tab_ && session.is_for(peer::session_channel_bit_t::vpn);
        if (session.is_live() && (is_asked_for || is_first)) {
            has_tab_ = true;
            show_settings(); // those for the other computer, which is known now
            view_.select_panel(*this);
        }
        if (automatic_.is_on() != vpn_.is_automatic.get()) // it has changed on the page for all computers
            show_settings();
        // A change of an address alone doesn't touch the box above, so the fields look for it
        // themselves.
        for (address_entry_t* const entry : entries())
            entry->refresh();
        const bool can = vpn_.can();
        const viewer_vpn_t::status_t status = vpn_.status();
        // Connecting counts as running, so an attempt can be stopped. A failed one doesn't, so the
        // settings come back and Start can be pressed again.
        const bool runs = status.state == vpn_news_t::connecting || status.state == vpn_news_t::connected;
        // The text is chosen at each refresh but seen only if the VPN can't be used. It tells a
        // missing right from a computer that doesn't support it.
        message_.set_text(tr(vpn_.right().is_supported() ? "kl.vpn.not_allowed" : "kl.vpn.not_supported"));
        message_.set_visible(!can);
        buttons_.set_visible(can);
        info_.set_visible(can && runs);
        settings_.set_visible(can && !runs);
        start_.set_enabled(!runs);
        stop_.set_enabled(runs);
        const auto show = [](label_t& line, const char* caption, const string_t& text) {
            line.set_text(tr(caption) + " " + text);
        };
        show(state_, "kl.vpn.status", state_text(status));
        show(here_, "kl.vpn.client_ip", status.here.to_string());
        show(there_, "kl.vpn.server_ip", status.there.to_string());
        show(received_, "kl.vpn.rcvd", traffic_text(status.received));
        show(sent_, "kl.vpn.sent", traffic_text(status.sent));
    }
    // So that the space bar starts it as soon as the panel is opened.
    void grab_focus() override { start_.grab_focus(); }
    bool has_tab() const override { return has_tab_; }

private:
    std::array<address_entry_t*, 4> entries() {
        return {&start_address_, &own_address_, &other_address_, &netmask_};
    }
    // Automatic needs only the address to start from, otherwise both ends are given by hand. The
    // netmask is shown either way. All fields are filled again, including the hidden ones, which
    // also drops anything half typed.
    void show_settings() {
        const bool is_automatic = vpn_.is_automatic.get();
        automatic_.set_on(is_automatic);
        for (address_entry_t* const entry : entries())
            entry->show();
        start_address_.set_visible(is_automatic);
        own_address_.set_visible(!is_automatic);
        other_address_.set_visible(!is_automatic);
    }
    // Doesn't rely on a field losing the focus first: what still stands in one is stored before
    // the VPN starts. A field with an invalid address falls back to its setting, and the start
    // goes on with that.
    void start() {
        for (address_entry_t* const entry : entries())
            entry->store();
        vpn_.start();
    }

    session_view_t& view_;
    // Must stay above the address fields, which bind to its settings when they are made.
    viewer_vpn_t& vpn_;
    bool has_tab_ = false;
    label_t state_, here_, there_, received_, sent_;
    column_t info_{{.spacing = 5}};
    check_box_t automatic_{tr("kl.vpn.auto_start"), [this] {
                               vpn_.is_automatic.set(automatic_.is_on());
                               show_settings();
                           }};
    address_entry_t start_address_{"kl.vpn.start_ip", vpn_.start_address};
    address_entry_t own_address_{"kl.vpn.client_ip", vpn_.own_address};
    address_entry_t other_address_{"kl.vpn.server_ip", vpn_.other_address};
    address_entry_t netmask_{"kl.vpn.subnet", vpn_.netmask};
    column_t settings_{{.spacing = 5}};
    label_t message_{"", wrapped};
    button_t start_{tr("kl.vpn.start"), {this, &vpn_panel_t::start}, {.size = {150, 30}}};
    button_t stop_{tr("kl.vpn.stop"), {&vpn_, &viewer_vpn_t::stop}, {.size = {150, 30}}};
    row_t buttons_{{.spacing = 10}};
};

bool has_vpn(session_view_t& view) {
    return view.application().surroundings().settings.is_on("kl.features.vpn");
}

} // namespace

// Asks the same two things as vpn_panel(), so the item is there exactly when the panel is.
std::vector<menu_item_t> vpn_item(session_view_t& view) {
    viewer_vpn_t* const vpn = view.session().find<viewer_vpn_t>();
    if (!vpn || !has_vpn(view))
        return {};
    // Choosing it only leaves a question, which the panel takes at its next refresh.
    return {{.text = tr("kl.menu.action.vpn"),
             .drawing = {"vpn"},
             .chosen = {vpn, &viewer_vpn_t::ask_for_panel},
             .is_enabled = [&view, vpn] { return view.session().is_live() && vpn->can(); }}};
}

// The panel refers to the VPN without owning it, so the session has to outlive the panel.
std::unique_ptr<session_panel_t> vpn_panel(session_view_t& view) {
    viewer_vpn_t* const vpn = view.session().find<viewer_vpn_t>();
    if (!vpn || !has_vpn(view))
        return nullptr;
    return std::make_unique<vpn_panel_t>(view, *vpn);
}

} // namespace app
