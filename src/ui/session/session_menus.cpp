#include "ui/session/session_menus.h"

#include "channels/sound_receiver.h"
#include "input/key_codes.h"
#include "services/telemetry_events.h"
#include "session/viewer/viewer_features.h"
#include "ui/session/menu_button.h"
#include "ui/session/parts.h"
#include "ui/session/session_dialogs.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

using items_t = std::vector<menu_item_t>;

enum class shows_t : uint8_t { always, with_screen };

std::unique_ptr<session_piece_t> menu(session_view_t& view, const char* drawing, const char* tooltip,
                                      std::span<const session_parts_t::items_t> parts, shows_t shows) {
    struct menu_piece_t final : session_piece_t {
        menu_piece_t(session_view_t& its_view, shows_t its_shows, std::unique_ptr<menu_button_t> button)
            : session_piece_t(layout_t{}, std::move(button)), view(its_view), shows(its_shows) {}
        void refresh() override { // a session for files alone has no use for them
            if (shows == shows_t::with_screen && !view.session().is_for(peer::session_channel_bit_t::tramix))
                set_visible(false);
        }
        session_view_t& view;
        const shows_t shows;
    };
    items_t items;
    for (const session_parts_t::items_t part : parts) {
        const items_t more = part(view);
        items.insert(items.end(), more.begin(), more.end());
    }
    return std::make_unique<menu_piece_t>(
        view,
        shows,
        std::make_unique<menu_button_t>(
            drawing, tr(tooltip), std::move(items), callable_t<void(bool)>(&view, &session_view_t::on_menu)));
}

// One of several values of a setting, and one that is on or off.
template <class T>
menu_item_t option(const char* text, peer_setting_t<T>& setting, T value) {
    return {.text = tr(text),
            .chosen = [&setting, value] { setting.set(value); },
            .is_on = [&setting, value] { return setting.get() == value; },
            .is_enabled = [&setting] { return !setting.is_fixed(); }};
}
template <class T>
menu_item_t check(const char* text, peer_setting_t<T>& setting, callable_t<bool()> can = {}) {
    return {
        .text = tr(text),
        .is_on = [&setting] { return setting.get() == T{1}; },
        .turn = [&setting](bool on) { setting.set(on); },
        .is_enabled = [&setting, can = std::move(can)] { return !setting.is_fixed() && (!can || can()); }};
}

menu_item_t view_mode(const char* text, peer_setting_t<uint32_t>& setting, view_mode_t mode) {
    return {.text = tr(text),
            .chosen = [&setting, mode] { setting.set(static_cast<uint32_t>(mode)); },
            .is_on = [&setting, mode] { return view_mode_from_setting(setting.get()) == mode; },
            .is_enabled = [&setting] { return !setting.is_fixed(); }};
}

} // namespace

std::unique_ptr<session_piece_t> actions_button(session_view_t& view) {
    return menu(view, "list", "kl.menu.action.tooltip", parts_of(view).actions, shows_t::always);
}
std::unique_ptr<session_piece_t> keyboard_button(session_view_t& view) {
    return menu(view, "keyboard", "kl.menu.keyboard.tooltip", parts_of(view).keyboard, shows_t::with_screen);
}
std::unique_ptr<session_piece_t> display_button(session_view_t& view) {
    return menu(view, "monitor", "kl.menu.display.tooltip", parts_of(view).display, shows_t::with_screen);
}
std::unique_ptr<session_piece_t> permissions_button(session_view_t& view) {
    return menu(
        view, "padlock_open", "kl.menu.permission.tooltip", parts_of(view).permissions, shows_t::with_screen);
}

menu_item_t question_item(session_view_t& view, const char* text, const char* drawing,
                          callable_t<std::unique_ptr<dialog_t>()> make, callable_t<bool()> can) {
    // The menu may have been open for long: what it offered then is asked once more.
    const callable_t<bool()> is_possible = [&view, can = std::move(can)] {
        return view.session().is_live() && can() && !view.has_dialog();
    };
    return {.text = tr(text),
            .drawing = {drawing},
            .chosen =
                [&view, is_possible, make = std::move(make)] {
                    if (is_possible())
                        view.show_dialog(make());
                },
            .is_enabled = is_possible};
}

menu_item_t permission_item(session_view_t& view, const char* text, permission_id_t permission) {
    session_t& session = view.session();
    const auto can = [&session, permission] {
        const peer::feature_state_t state = session.permission_state(permission);
        return session.is_live() && state.is_allowed() && state.is_supported() &&
               session.can_choose(permission);
    };
    return {.text = tr(text),
            .is_on = [&session, permission] { return session.permission_state(permission).is_active(); },
            .turn = [&session, permission](bool on) { session.request_permission(permission, on); },
            .is_enabled = can};
}

// --- Actions

items_t elevation_item(session_view_t& view) {
    elevation_t* const elevation = view.session().find<elevation_t>();
    if (!elevation)
        return {};
    menu_item_t item = question_item(view,
                                     "kl.menu.action.request_elevation",
                                     "elevation",
                                     [elevation] { return elevation_dialog(*elevation); },
                                     {elevation, &elevation_t::can});
    item.is_visible = {elevation, &elevation_t::can};
    return {item};
}

items_t switch_sides_item(session_view_t& view) {
    session_t& session = view.session();
    config_store_t& settings = view.application().surroundings().settings;
    return {question_item(
        view,
        "kl.menu.action.switch_sides",
        "swap_sides",
        [&session] { return switch_sides_dialog(session); },
        [&session, &settings] {
            return session.can_switch_sides() && settings.read_bool("kl.features.accept").value_or(true);
        })};
}

items_t ctrl_alt_del_item(session_view_t& view) {
    viewer_input_t& input = view.session().input();
    return {{.text = tr("kl.menu.action.ctrlaltdel"),
             .drawing = {"keyboard"},
             .chosen = {&input, &viewer_input_t::send_ctrl_alt_del},
             .is_enabled = {&input, &viewer_input_t::can_ctrl_alt_del},
             .is_visible = {&input, &viewer_input_t::has_ctrl_alt_del}}};
}

items_t screenshot_item(session_view_t& view) {
    return {{.text = tr("kl.menu.action.screenshot"),
             .drawing = {"camera"},
             .chosen = {&view, &session_view_t::take_screenshot},
             .is_enabled = {&view, &session_view_t::has_picture}}};
}

items_t restart_item(session_view_t& view) {
    session_t& session = view.session();
    remote_restart_t* const restart = session.find<remote_restart_t>();
    if (!restart)
        return {};
    return {question_item(view,
                          "kl.menu.action.remote_restart",
                          "restart",
                          [&session] { return restart_dialog(session); },
                          {restart, &remote_restart_t::can})};
}

// --- The keyboard

items_t keyboard_modes(session_view_t& view) {
    auto& mode = view.session().settings().keyboard_mode;
    return {option("kl.menu.keyboard.map_11", mode, 1u),
            option("kl.menu.keyboard.translate", mode, 2u),
            option("kl.menu.keyboard.auto", mode, 0u)};
}

items_t android_keys(session_view_t& view) {
    session_t& session = view.session();
    viewer_input_t& input = session.input();
    const callable_t<bool()> has_keys{&input, &viewer_input_t::has_android_keys};
    const auto key = [&](const char* text, const char* drawing, key_code_t code) -> menu_item_t {
        return {.text = tr(text),
                .drawing = {drawing},
                .key = [&input, code](bool is_down) { input.send_special_key(code, is_down); },
                .is_enabled =
                    [&session] {
                        const auto control = session.permission_state(permission_id_t::input);
                        return control.is_allowed() && control.is_enabled();
                    },
                .is_visible = has_keys};
    };
    return {{.is_visible = has_keys},
            key("kl.menu.keyboard.back", "arrow_left", KC_ANDROID_BACK),
            key("kl.menu.keyboard.home", "house", KC_ANDROID_HOME),
            key("kl.menu.keyboard.apps", "tiles", KC_ANDROID_APPS),
            key("kl.menu.keyboard.menu", "list", KC_ANDROID_MENU),
            key("kl.menu.keyboard.power", "power", KC_ANDROID_POWER),
            key("kl.menu.keyboard.volume_down", "minus", KC_ANDROID_VOLUME_DOWN),
            key("kl.menu.keyboard.volume_up", "plus", KC_ANDROID_VOLUME_UP),
            key("kl.menu.keyboard.dpad_center", "check", KC_ANDROID_OK)};
}

// --- The display

items_t view_modes(session_view_t& view) {
    auto& mode = view.session().settings().view_mode;
    return {{.text = tr("kl.menu.display.view.fullscreen"),
             .drawing = {"full_screen"},
             .chosen = {&view, &session_view_t::toggle_full_screen}},
            view_mode("kl.menu.display.view.original", mode, view_mode_t::original),
            view_mode("kl.menu.display.view.stretch", mode, view_mode_t::stretch),
            view_mode("kl.menu.display.view.shrink", mode, view_mode_t::shrink)};
}

items_t resolution_item(session_view_t& view) {
    return {{.text = tr("kl.menu.display.view.adapt"),
             .is_on = {&view, &session_view_t::is_adapted},
             .turn = {&view, &session_view_t::adapt_resolution},
             .is_enabled = {&view.session().screen(), &viewed_screen_t::can_request_dimensions}}};
}

items_t picture_qualities(session_view_t& view) {
    session_t& session = view.session();
    peer_settings_t& settings = session.settings();
    menu_item_t adaptive = check("kl.menu.display.imgqual.adaptive", settings.quality_adaptive);
    adaptive.is_visible = {&session.screen(), &viewed_screen_t::adaptive_available};
    return {{},
            option("kl.menu.display.imgqual.best", settings.quality_preset, 0u),
            option("kl.menu.display.imgqual.fast", settings.quality_preset, 2u),
            option("kl.menu.display.imgqual.balanced", settings.quality_preset, 1u),
            adaptive,
            check("kl.menu.display.imgqual.lossless",
                  settings.quality_lossless,
                  {&session.screen(), &viewed_screen_t::can_lossless})};
}

items_t pointer_modes(session_view_t& view) {
    auto& mode = view.session().settings().show_remote_cursor;
    return {{},
            option("kl.menu.display.show_mouse_cursor.disabled", mode, 0u),
            option("kl.menu.display.show_mouse_cursor.enabled", mode, 1u),
            option("kl.menu.display.show_mouse_cursor.auto", mode, 2u)};
}

items_t pointer_choices(session_view_t& view) {
    session_t& session = view.session();
    peer_settings_t& settings = session.settings();
    menu_item_t follow = check("kl.menu.display.follow_mouse_cursor", settings.follow_remote_cursor);
    follow.turn = [turn = follow.turn](bool on) {
        turn(on);
        runner_telemetry_queue().post(telemetry_feature,
                                      "follow_rem_mouse",
                                      telemetry_payload_t(on ? "state=enabled" : "state=disabled"));
    };
    return {follow, check("kl.menu.display.follow_remote_focus", settings.follow_remote_focus, [&session] {
                return session.peer_program().capabilities.has(peer::capability_t::report_kbd_focus);
            })};
}

// --- Permissions

items_t sound_permission(session_view_t& view) {
    menu_item_t item = permission_item(view, "kl.menu.sound", permission_id_t::audio);
    if (const auto* const sound = view.session().find<sound_receiver_t>()) // it may be off in the settings
        item.is_enabled = [sound, can = item.is_enabled] { return sound->can_play() && can(); };
    return {item};
}

items_t input_permissions(session_view_t& view) {
    return {permission_item(view, "kl.menu.input", permission_id_t::input),
            permission_item(view, "kl.menu.clipboard", permission_id_t::clipboard),
            permission_item(view, "kl.menu.block", permission_id_t::block_input),
            permission_item(view, "kl.menu.enable_privacy", permission_id_t::privacy_feature),
            permission_item(view, "kl.menu.lock_account", permission_id_t::lock_desk)};
}

items_t key_choice(session_view_t& view) {
    return {check("kl.menu.suppress_keys", view.session().settings().suppress_keys)};
}

} // namespace app
