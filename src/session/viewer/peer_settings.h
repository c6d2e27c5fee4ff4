#pragma once

#include <cstdint>

#include "display/view_port.h"
#include "feature/peer_choices.h"

namespace app {

// What a viewer chooses for the screen and the keyboard that he uses. Other features have their own.
struct peer_settings_t {
    explicit peer_settings_t(peer_choices_t& choices) : choices_(choices) {}

private:
    peer_choices_t& choices_;

public:
    peer_setting_t<uint32_t> quality_preset{
        choices_, "kl.session.quality_preset", "kl.image.quality_preset"}; // 0 best, 1 balanced, 2 fastest
    peer_setting_t<bool> quality_adaptive{
        choices_, "kl.session.quality_adaptive", "kl.image.quality_adaptive"};
    peer_setting_t<bool> quality_lossless{
        choices_, "kl.session.quality_lossless", "kl.image.quality_lossless"};

    peer_setting_t<uint32_t> view_mode{choices_, "kl.session.viewmode", "kl.image.viewmode"}; // see below
    peer_setting_t<uint32_t> show_remote_cursor{
        choices_, "kl.session.show_remote_cursor_option", "kl.image.show_remote_cursor_option"};
    peer_setting_t<bool> follow_remote_cursor{
        choices_, "kl.session.follow_remote_cursor", "kl.image.follow_remote_cursor"};
    peer_setting_t<uint32_t> follow_remote_focus{
        choices_, "kl.session.follow_remote_focus", "kl.image.follow_remote_focus"}; // 1: on
    peer_setting_t<bool> move_size_help{choices_, "kl.session.move_size_hlp", "kl.image.move_size_hlp"};

    peer_setting_t<uint32_t> keyboard_mode{
        choices_,
        "kl.session.kbd_mode",
        "kl.input.kbd_mode"}; // characters: 0 when keyboards differ, 1 never, 2
    peer_setting_t<bool> auto_keyboard{choices_, "kl.session.auto_keyboard", "kl.image.auto_keyboard"};
    peer_setting_t<bool> show_keyboard{choices_, "kl.session.show_keyboard", "kl.keyboard.show_keyboard"};
    peer_setting_t<bool> suppress_keys{choices_, "kl.session.suppress_keys", "kl.image.suppress_keys"};
    peer_setting_t<uint32_t> touch_mode{choices_, "kl.session.touch_mode", "kl.input.touch_mode"};
};

view_mode_t view_mode_from_setting(uint32_t number); // one that is unknown is `shrink`, the default

} // namespace app
