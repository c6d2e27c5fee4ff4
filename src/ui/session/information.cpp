#include "ui/session/information.h"

#include <algorithm>

#include "base/text/display_text.h"
#include "channels/files/file_texts.h"
#include "ui/session/computer_name.h"
#include "ui/toolkit/texts.h"

namespace app {

using information_t = peer::system_information_t;

namespace {

constexpr color_t caption_grey = color_t::grey(153, 255);
constexpr extent_t small_size = {850, 300}, full_size = {850, 540};

// What is known, and what it is.
constexpr info_row_style_t known = {
    .indent = 36, .name_width = 150, .gap = 10, .value_width = 80, .value_color = caption_grey};
constexpr info_row_style_t trusted = {
    .on_color = accept_green, .off_color = alert_red, .indent = 36, .name_width = 240, .value_width = -1};

std::unique_ptr<info_row_t> make_row(info_row_style_t style, const char* drawing, const string_t& name,
                                     const string_t& value) {
    if (drawing) {
        style.on = style.off = {drawing, 20};
        style.indent -= 20;
    }
    return std::make_unique<info_row_t>(style, name, value);
}

struct permission_row_t {
    permission_id_t permission;
    const char* name;
};
constexpr permission_row_t first_column[] = {
    {permission_id_t::input, "kl.status.sess.remote.perm.input"},
    {permission_id_t::clipboard, "kl.status.sess.remote.perm.clipboard"},
    {permission_id_t::file_manager, "kl.status.sess.remote.perm.file_manager"},
    {permission_id_t::audio, "kl.status.sess.remote.perm.audio"},
    {permission_id_t::tcp_tunnel, "kl.status.sess.remote.perm.tcp"}};
constexpr permission_row_t last_column[] = {
    {permission_id_t::lock_desk, "kl.status.sess.remote.perm.lock_account"},
    {permission_id_t::record_session, "kl.status.sess.remote.perm.record_session"},
    {permission_id_t::whiteboard, "kl.status.sess.remote.perm.whiteboard"},
    {permission_id_t::vpn, "kl.status.sess.remote.perm.vpn"},
    {permission_id_t::privacy_feature, "kl.status.sess.remote.perm.privacy"}};

string_t with_size(const information_t::item_t& item) {
    return item.size == 0 ? item.name
                          : string_format("%S (%S)",
                                          item.name,
                                          format_file_size(item.size, translations().french_units()));
}

// The host tells as much as he likes. No window could lay out all of it.
constexpr uint32_t most_entries = 200; // in a list
string_t shown_text(const string_t& told) {
    constexpr size_t longest = 1000;
    return harmless_line(view_trim(told), longest);
}

// Adds the facts, one below the other. What isn't known reads "n/a".
class fact_list_t {
public:
    explicit fact_list_t(column_t& rows) : rows_(rows) {}

    void add(const char* caption, const string_t& value, const char* drawing = nullptr) {
        const string_t shown = shown_text(value);
        constexpr int32_t beside = 330; // the caption, the margins and a scroll bar
        info_row_style_t style = {.indent = 36};
        style.value_width = std::min(style.value_width, screen_size().width - beside);
        if (shown.is_empty())
            style.value_color = caption_grey;
        rows_.add(make_row(
            style, drawing, tr(caption), shown.is_empty() ? tr("kl.sys_info.not_available") : shown));
    }
    // A group of rows for each entry, or the first one where there is none.
    template <class List, class Add>
    void add_each(const List& entries, const char* caption, const char* drawing, Add add_entry) {
        if (entries.is_empty())
            add(caption, {}, drawing);
        for (uint32_t i = 0; i < std::min(entries.count(), most_entries); ++i)
            add_entry(entries.at(i));
    }

private:
    column_t& rows_;
};

} // namespace

session_information_t::session_information_t(session_t& session, child_t pictures)
    : link_area_t(std::move(pictures), {this, &session_information_t::open}), session_(session),
      system_(session.find<system_information_t>()), time_(trusted) {
    if (screen_size().width < full_size.width)
        all_.scroll_sideways();
}

void session_information_t::open() {
    if (!session_.is_live() || session_.is_recording()) // which doesn't know whom it shows
        return;
    if (system_)
        system_->ask();
    refresh();
    all_.set_size(small_size);
    popup_.show_under(*this, full_size);
    refresh();
    clock_.start(1000);
}

void session_information_t::refresh() {
    if (!popup_.is_visible())
        return clock_.stop();
    if (!session_.is_live())
        return popup_.hide();
    show_person();
    show_permissions();
    show_system();
}

void session_information_t::show_person() {
    const local::person_t person = session_.peer_identity();
    const string_t id = person.id ? string_format("%u", person.id) : string_t(); // none without a relay
    const bool is_private = session_.permission_state(permission_id_t::privacy_feature).is_active();
    const auto answer = system_ ? system_->answer() : nullptr;
    const string_t version = answer ? shown_text(answer->version) : string_t();
    auto identity = make_row(trusted,
                             nullptr,
                             tr(person.is_verified ? "kl.status.sess.remote.identity_verified"
                                                   : "kl.status.sess.remote.identity_not_verified"),
                             {});
    identity->set_on(person.is_verified);
    time_.set_on(person.is_verified);
    auto privacy =
        make_row({.on_color = accept_green, .indent = 36, .name_width = 210, .value_width = -1},
                 "eye_crossed_out",
                 tr(is_private ? "kl.status.tooltip.privacy" : "kl.status.tooltip.privacy_disabled"),
                 {});
    privacy->set_on(is_private);
    person_.clear();
    person_.add(make_row(known,
                         "person",
                         person.address == id || person.address == "-" ? string_t() : person.address,
                         tr("kl.sys_info.alias")),
                make_row(known, nullptr, readable_address(id), tr("kl.sys_info.kelvane_id")),
                make_row(known,
                         nullptr,
                         version.is_empty() && answer ? tr("kl.sys_info.not_available") : version,
                         tr("kl.sys_info.version")),
                std::move(identity),
                time_,
                std::move(privacy));
    show_time();
}

void session_information_t::show_time() {
    if (!popup_.is_visible())
        return clock_.stop();
    time_.set_name(
        string_format("%S: %S", tr("kl.status.sess.remote.time"), format_duration(session_.elapsed_ms())));
}

void session_information_t::show_permissions() {
    const auto fill = [this](column_t& column, std::span<const permission_row_t> rows) {
        column.clear();
        for (const permission_row_t& row : rows) {
            const peer::feature_state_t state = session_.permission_state(row.permission);
            const bool is_allowed = state.is_supported() && state.is_allowed();
            const char* const text = is_allowed ? "kl.status.sess.remote.perm.is_allowed"
                                                : "kl.status.sess.remote.perm.is_not_allowed";
            auto line = std::make_unique<info_row_t>(info_row_style_t{.on = {"check", 20, accept_green},
                                                                      .off = {"cross", 20, caption_grey},
                                                                      .off_color = caption_grey,
                                                                      .indent = 10,
                                                                      .name_width = 220,
                                                                      .gap = 0,
                                                                      .value_width = -1},
                                                     string_format(runtime_format(tr(text)), tr(row.name)));
            line->set_on(is_allowed);
            column.add(std::move(line));
        }
    };
    fill(first_permissions_, first_column);
    fill(last_permissions_, last_column);
}

void session_information_t::show_system() {
    const auto answer = system_ ? system_->answer() : nullptr;
    facts_.clear();
    if (!answer || answer->flags != 0)
        return all_.set_size(small_size);
    fact_list_t facts(facts_);
    facts_.add(rule());
    facts.add("kl.sys_info.os", string_format("%S (%u-bit)", answer->system, answer->bits), "interface");
    facts.add("kl.sys_info.comp_name", answer->computer);
    facts.add("kl.sys_info.user_name", answer->user);
    facts.add("kl.sys_info.domain", answer->domain);
    facts.add(
        "kl.sys_info.ram_total", format_file_size(answer->memory, translations().french_units()), "memory");
    facts.add("kl.sys_info.mainboard", answer->mainboard);
    facts.add_each(answer->processors, "kl.sys_info.cpu", nullptr, [&](const auto& processor) {
        facts.add("kl.sys_info.cpu", string_format("%S (x%u)", processor.model, processor.count));
    });
    facts.add_each(answer->graphics, "kl.sys_info.graphics_card", nullptr, [&](const auto& card) {
        facts.add("kl.sys_info.graphics_card", with_size(card));
    });
    facts.add_each(answer->disks, "kl.sys_info.hdd", nullptr, [&](const auto& disk) {
        facts.add("kl.sys_info.hdd", with_size(disk));
    });
    facts.add_each(answer->monitors, "kl.tutorial.monitor.title", "monitor", [&](const auto& monitor) {
        facts.add("kl.tutorial.monitor.title", monitor.name, "monitor");
        facts.add("kl.cfg.priv.screen_frame.width", string_format("%u", monitor.width));
        facts.add("kl.cfg.priv.screen_frame.height", string_format("%u", monitor.height));
    });
    facts.add_each(answer->networks, "kl.sys_info.net.nic", "network", [&](const auto& network) {
        facts.add("kl.sys_info.net.nic", network.name, "network");
        facts.add("kl.sys_info.net.mac", network.mac);
        facts.add("kl.sys_info.net.ip", network.ip);
        facts.add("kl.sys_info.net.netmask", network.netmask);
        facts.add("kl.sys_info.net.gateway", network.gateway);
        facts.add("kl.sys_info.net.dhcp", network.dhcp);
        facts.add("kl.sys_info.net.dns", network.dns);
    });
    all_.set_size(full_size);
}

} // namespace app
