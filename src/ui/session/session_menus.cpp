#include "ui/session/session_menus.h"

#include "input/key_codes.h"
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
    const auto question = [&](const char* text,
                              const char* drawing,
                              std::unique_ptr<dialog_t> (*make)(session_t&),
                              callable_t<bool()>
                                  can) -> menu_item_t {
        return {.text = tr(text),
                .drawing = {drawing},
                .chosen = [&session, &page, make] { page.show_dialog(make(session)); },
                .is_enabled = [&page, can = std::move(can)] { return can() && !page.has_dialog(); }};
    };
    menu_item_t elevate = question("kl.menu.action.request_elevation",
                                   "elevation",
                                   elevation_dialog,
                                   {&session, &session_t::can_elevate});
    elevate.is_visible = {&session, &session_t::can_elevate};
    return {
        elevate,
        question("kl.menu.action.switch_sides",
                 "swap_sides",
                 switch_sides_dialog,
                 [&] { return session.can_switch_sides() && may_accept.get(); }),
        {.text = tr("kl.menu.action.ctrlaltdel"),
         .drawing = {"keyboard"},
         .chosen = {&session, &session_t::send_ctrl_alt_del},
         .is_enabled = {&session, &session_t::can_ctrl_alt_del},
         .is_visible = {&session, &session_t::has_ctrl_alt_del}},
        {.text = tr("kl.menu.action.screenshot"),
         .drawing = {"camera"},
         .chosen = page.take_screenshot,
         .is_enabled = page.has_picture},
        question(
            "kl.menu.action.remote_restart", "restart", restart_dialog, {&session, &session_t::can_restart})};
}

std::vector<menu_item_t> keyboard_menu(session_t& session) {
    auto& mode = session.settings().keyboard_mode;
    const callable_t<bool()> has_android_keys{&session, &session_t::has_android_keys};
    const auto android = [&](const char* text, const char* drawing, key_code_t key) -> menu_item_t {
        return {.text = tr(text),
                .drawing = {drawing},
                .key = [&session, key](bool is_down) { session.send_special_key(key, is_down); },
                .is_enabled =
                    [&session] {
                        const auto control = session.permission_state(permission_id_t::input);
                        return control.is_allowed() && control.is_enabled();
                    },
                .is_visible = has_android_keys};
    };
    return {option("kl.menu.keyboard.map_11", mode, 1u),
            option("kl.menu.keyboard.translate", mode, 2u),
            option("kl.menu.keyboard.auto", mode, 0u),
            {.is_visible = has_android_keys},
            android("kl.menu.keyboard.back", "arrow_left", KC_ANDROID_BACK),
            android("kl.menu.keyboard.home", "house", KC_ANDROID_HOME),
            android("kl.menu.keyboard.apps", "tiles", KC_ANDROID_APPS),
            android("kl.menu.keyboard.menu", "list", KC_ANDROID_MENU),
            android("kl.menu.keyboard.power", "power", KC_ANDROID_POWER),
            android("kl.menu.keyboard.volume_down", "minus", KC_ANDROID_VOLUME_DOWN),
            android("kl.menu.keyboard.volume_up", "plus", KC_ANDROID_VOLUME_UP),
            android("kl.menu.keyboard.dpad_center", "check", KC_ANDROID_OK)};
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
