#pragma once

#include "ui/settings/controls.h"

namespace app {

// The port for others, and the proxy on the way to the relay network. What the user changes holds once he
// applies it.
class network_page_t final : public settings_page_t {
public:
    explicit network_page_t(const settings_place_t& place);
    ~network_page_t() override;
    bool is_changed() const override { return is_changed_; }

private:
    enum mode_t : uint32_t { never, detect, specific };
    mode_t chosen_mode() const;
    void show();
    void show_parts(); // which can be used
    void change();
    void change_login();
    bool is_complete();
    void apply();
    void store_address(); // as far as it is one
    void store_login();

    bool is_changed_ = false; // and not applied yet: it stays, whatever others store
    bool is_login_changed_ = false;
    bool is_showing_ = false;

    watched_setting_t<uint32_t> mode_;
    watched_setting_t<string_t> address_;
    watched_setting_t<uint16_t> port_;
    watched_setting_t<bool> has_login_;
    watched_setting_t<string_t> user_;
    watched_setting_t<uint16_t> listen_port_;

    entry_t listen_entry_;
    radio_group_t modes_;
    radio_option_t never_, detect_, specific_;
    entry_t address_entry_, port_entry_;
    check_box_t login_box_;
    entry_t user_entry_, password_entry_;
    button_t apply_;
    column_t content_;
};

} // namespace app
