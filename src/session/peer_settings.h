#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/errors/log.h"
#include "base/names.h"
#include "config/settings_map.h"
#include "display/view_port.h"

namespace app {

// Whose choices count, and whether they are kept. It belongs to the thread of the windows, as all of this.
struct peer_choice_t {
    config_store_t& store;
    callable_t<void()> on_change; // on any thread, with the store locked: it posts
    uint32_t peer = 0;
    std::vector<const char*> keys = {}; // of all that he can choose
    setting_t<bool> is_remembered{store, layer_id_t::user, "kl.session.remember_settings", on_change};

    string_t name() const { return string_format("%u", peer); }
};

// A choice for one computer. Where there is none, that for all computers counts.
template <class T>
class peer_setting_t {
public:
    // Without a common key, it is off for all others.
    peer_setting_t(peer_choice_t& choice, const char* own_key, const char* common_key = nullptr)
        : choice_(choice), own_key_(own_key),
          own_(choice.store, layer_id_t::user, own_key, choice.on_change) {
        choice.keys.push_back(own_key);
        if (common_key) {
            common_.emplace(choice.store, layer_id_t::user, common_key, choice.on_change);
            last_common_ = common_->get();
        }
    }

    T get() const {
        if (chosen_)
            return *chosen_;
        const auto own = choice_.is_remembered.get() ? own_.get(choice_.name()) : std::nullopt;
        T value{};
        if (own && setting_type_t<T>::parse(*own, value))
            return value;
        if (own)
            log_malformed_setting(own_key_, *own, setting_type_t<T>::name);
        return common_ ? common_->get() : T{};
    }

    // Where choices aren't remembered, it holds for this session.
    void set(T value) {
        if (choice_.is_remembered.get()) {
            chosen_.reset();
            own_.set(choice_.name(), setting_type_t<T>::to_text(value));
        } else {
            chosen_ = value;
            choice_.on_change();
        }
    }
    void set_for_now(T value) { chosen_ = value; } // until the next choice, which may be remembered
    // Who has just chosen something for all computers wants it for this one, too, whatever he chose before.
    void follow_common() {
        const T common = common_->get();
        if (std::exchange(last_common_, common) != common)
            set(common);
    }

private:
    peer_choice_t& choice_;
    const char* const own_key_;
    settings_map_t own_;
    std::optional<setting_t<T>> common_;
    T last_common_{};
    std::optional<T> chosen_;
};

// What a viewer chooses for the computer that he sees.
class peer_settings_t {
    peer_choice_t choice_;

public:
    // The call comes after each change, on any thread, with the store locked.
    peer_settings_t(config_store_t& store, callable_t<void()> on_change)
        : choice_{.store = store, .on_change = std::move(on_change)} {}

    // By his ID, 0 for one without. What was stored of him goes, where choices aren't remembered.
    void set_peer(uint32_t id);

    peer_setting_t<uint32_t> quality_preset{
        choice_, "kl.session.quality_preset", "kl.image.quality_preset"}; // 0 best, 1 balanced, 2 fastest
    peer_setting_t<bool> quality_adaptive{
        choice_, "kl.session.quality_adaptive", "kl.image.quality_adaptive"};
    peer_setting_t<bool> quality_lossless{
        choice_, "kl.session.quality_lossless", "kl.image.quality_lossless"};

    peer_setting_t<uint32_t> view_mode{choice_, "kl.session.viewmode", "kl.image.viewmode"}; // see below
    peer_setting_t<uint32_t> show_remote_cursor{
        choice_, "kl.session.show_remote_cursor_option", "kl.image.show_remote_cursor_option"};
    peer_setting_t<bool> follow_remote_cursor{
        choice_, "kl.session.follow_remote_cursor", "kl.image.follow_remote_cursor"};
    peer_setting_t<uint32_t> follow_remote_focus{
        choice_, "kl.session.follow_remote_focus", "kl.image.follow_remote_focus"}; // 1: on
    peer_setting_t<bool> move_size_help{choice_, "kl.session.move_size_hlp", "kl.image.move_size_hlp"};

    peer_setting_t<uint32_t> keyboard_mode{
        choice_,
        "kl.session.kbd_mode",
        "kl.input.kbd_mode"}; // characters: 0 when keyboards differ, 1 never, 2
    peer_setting_t<bool> auto_keyboard{choice_, "kl.session.auto_keyboard", "kl.image.auto_keyboard"};
    peer_setting_t<bool> show_keyboard{choice_, "kl.session.show_keyboard", "kl.keyboard.show_keyboard"};
    peer_setting_t<bool> suppress_keys{choice_, "kl.session.suppress_keys", "kl.image.suppress_keys"};
    peer_setting_t<uint32_t> touch_mode{choice_, "kl.session.touch_mode", "kl.input.touch_mode"};

    peer_setting_t<bool> lock_desk{
        choice_, "kl.session.lock_remote_account", "kl.security.lock_remote_account"};
    peer_setting_t<bool> privacy{choice_, "kl.session.privacy_feature"};
};

// View modes have one numbering in files, and another one in menus: 0 original, 1 stretch, 2 shrink.
view_mode_t view_mode_from_setting(uint32_t number); // one that is unknown is `shrink`, the default
uint32_t view_mode_to_menu(view_mode_t mode);
view_mode_t view_mode_from_menu(uint32_t number);

} // namespace app
