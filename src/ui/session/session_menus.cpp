#include "ui/session/session_menus.h"

#include "ui/session/session_dialogs.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

// One of several values of a setting, and one that is on or off.
template <class T>
menu_item_t option(const char* text, peer_setting_t<T>& setting, T value) {
    return {.text = tr(text),
            .chosen = [&setting, value] { setting.set(value); },
            .is_on = [&setting, value] { return setting.get() == value; }};
}
template <class T>
menu_item_t check(const char* text, peer_setting_t<T>& setting) {
    return {.text = tr(text),
            .is_on = [&setting] { return setting.get() == T{1}; },
            .turn = [&setting](bool on) { setting.set(on); }};
}

menu_item_t view_mode(const char* text, peer_setting_t<uint32_t>& setting, view_mode_t mode) {
    return {.text = tr(text),
            .chosen = [&setting, mode] { setting.set(static_cast<uint32_t>(mode)); },
            .is_on = [&setting, mode] { return view_mode_from_setting(setting.get()) == mode; }};
}

menu_item_t permission(const char* text, session_t& session, permission_id_t id) {
    const auto can = [&session, id] {
        const peer::feature_state_t state = session.permission_state(id);
        return session.is_live() && state.is_allowed() && state.is_supported();
    };
    return {.text = tr(text),
            .is_on = [&session, id] { return session.permission_state(id).is_active(); },
            .turn = [&session, id](bool on) { session.request_permission(id, on); },
            .is_enabled = can};
}

} // namespace

std::vector<menu_item_t> action_menu(session_t& session, const page_actions_t& page,
                                     setting_t<bool>& may_accept) {
    return {{.text = tr("kl.menu.action.switch_sides"),
             .drawing = {"swap_sides"},

             .chosen = [&] { page.show_dialog(switch_sides_dialog(session)); },
             .is_enabled = [&] { return session.can_switch_sides() && may_accept.get(); }},
            {.text = tr("kl.menu.action.screenshot"),
             .drawing = {"camera"},
             .chosen = page.take_screenshot,
             .is_enabled = page.has_picture},
            {.text = tr("kl.menu.action.remote_restart"),
             .drawing = {"restart"},
             .chosen = [&] { page.show_dialog(restart_dialog(session)); },
             .is_enabled = {&session, &session_t::can_restart}}};
}

std::vector<menu_item_t> keyboard_menu(session_t& session) {
    auto& mode = session.settings().keyboard_mode;
    return {option("kl.menu.keyboard.map_11", mode, 1u),
            option("kl.menu.keyboard.translate", mode, 2u),
            option("kl.menu.keyboard.auto", mode, 0u)};
}

std::vector<menu_item_t> display_menu(session_t& session, const page_actions_t& page) {
    peer_settings_t& settings = session.settings();
    menu_item_t adaptive = check("kl.menu.display.imgqual.adaptive", settings.quality_adaptive);
    adaptive.is_visible = {&session, &session_t::adaptive_available};
    menu_item_t lossless = check("kl.menu.display.imgqual.lossless", settings.quality_lossless);
    lossless.is_enabled = {&session, &session_t::can_lossless};
    menu_item_t follow_focus = check("kl.menu.display.follow_remote_focus", settings.follow_remote_focus);
    follow_focus.is_enabled = [&session] {
        return session.peer_capabilities().has(peer::capability_t::report_kbd_focus);
    };
    return {
        {.text = tr("kl.menu.display.view.fullscreen"),
         .drawing = {"full_screen"},
         .chosen = page.toggle_full_screen},
        view_mode("kl.menu.display.view.original", settings.view_mode, view_mode_t::original),
        view_mode("kl.menu.display.view.stretch", settings.view_mode, view_mode_t::stretch),
        view_mode("kl.menu.display.view.shrink", settings.view_mode, view_mode_t::shrink),
        {.text = tr("kl.menu.display.view.adapt"),
         .drawing = {"adapt"},
         .chosen = page.adapt_resolution,
         .is_enabled = {&session, &session_t::can_request_dimensions}},
        {},
        option("kl.menu.display.imgqual.best", settings.quality_preset, 0u),
        option("kl.menu.display.imgqual.fast", settings.quality_preset, 2u),
        option("kl.menu.display.imgqual.balanced", settings.quality_preset, 1u),
        adaptive,
        lossless,
        {},
        option("kl.menu.display.show_mouse_cursor.disabled", settings.show_remote_cursor, 0u),
        option("kl.menu.display.show_mouse_cursor.enabled", settings.show_remote_cursor, 1u),
        option("kl.menu.display.show_mouse_cursor.auto", settings.show_remote_cursor, 2u),
        check("kl.menu.display.follow_mouse_cursor", settings.follow_remote_cursor),
        follow_focus,
    };
}

std::vector<menu_item_t> permission_menu(session_t& session) {
    return {permission("kl.menu.input", session, permission_id_t::input),
            permission("kl.menu.block", session, permission_id_t::block_input),
            permission("kl.menu.enable_privacy", session, permission_id_t::privacy_feature),
            permission("kl.menu.lock_account", session, permission_id_t::lock_desk),
            check("kl.menu.suppress_keys", session.settings().suppress_keys)};
}

} // namespace app
