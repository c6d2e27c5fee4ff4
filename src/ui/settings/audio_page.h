#pragma once

#include "channels/pulse.h"
#include "ui/settings/controls.h"
#include "ui/toolkit/choice_box.h"

namespace app {

// One of the devices that are plugged in now. That the server chooses is stored as "", and stays its choice.
class device_choice_t final : public choice_box_t {
public:
    device_choice_t(const settings_place_t& place, const string_t& key, callable_t<bool()> counts);

    void show(const sound_devices_t::list_t& devices);
    void show();

private:
    const callable_t<bool()> counts_;
    sound_devices_t::list_t devices_;
    watched_setting_t<string_t> setting_;
};

// What others hear of this computer, and where it plays what it hears of them.
class audio_page_t final : public settings_page_t, private pulse_t::user_t {
public:
    explicit audio_page_t(const settings_place_t& place);
    ~audio_page_t() override;

private:
    void on_devices() override;
    void show();

    const callable_t<void()> show_{this, &audio_page_t::show};
    watched_setting_t<bool> transmits_, hears_output_, plays_;
    setting_check_t transmit_box_;
    setting_options_t<bool> what_;
    column_t sources_; // with that, which knows itself whether it is locked
    device_choice_t source_;
    setting_check_t play_box_;
    device_choice_t output_;
    column_t content_{{.spacing = 10}};
    msg_port_t port_;
    pulse_t pulse_;
};

} // namespace app
