#include "ui/settings/audio_page.h"

#include <algorithm>

#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

device_choice_t::device_choice_t(const settings_place_t& place, const string_t& key,
                                 callable_t<bool()> counts)
    : counts_(std::move(counts)), setting_(place, key, [this] { show(); }) {
    on_choose([this] {
        if (const auto index = chosen())
            setting_.set(devices_.to_setting(devices_.all[*index].name));
    });
}

void device_choice_t::show(const sound_devices_t::list_t& devices) {
    if (!std::ranges::equal(devices.all, devices_.all, {}, &sound_device_t::name, &sound_device_t::name)) {
        string_array_t texts;
        for (const sound_device_t& device : devices.all)
            texts.push(device.description);
        set_texts(texts);
    }
    devices_ = devices;
    show();
}

// One that is stored, but not there, stays stored.
void device_choice_t::show() {
    const string_t stored = setting_.get();
    const sound_device_t* const found = devices_.find(stored.is_empty() ? devices_.standard : stored);
    choose(found ? std::optional(static_cast<uint32_t>(found - devices_.all.data())) : std::nullopt);
    const string_t why = setting_.why_locked();
    set_enabled(why.is_empty() && !devices_.all.empty() && counts_());
    set_tooltip(why);
}

audio_page_t::audio_page_t(const settings_place_t& place)
    : settings_page_t(place), transmits_(place, "kl.audio.transmit", show_),
      hears_output_(place, "kl.audio.transmit_use_monitor", show_), plays_(place, "kl.audio.playback", show_),
      transmit_box_(
          place, "kl.audio.transmit",
          {.text = tr("kl.cfg.audio.transmission.active"), .tooltip = tr("kl.cfg.audio.tooltip.active")}),
      what_(
          place, "kl.audio.transmit_use_monitor",
          {{true, tr("kl.cfg.audio.transmission.monitor")}, {false, tr("kl.cfg.audio.transmission.select")}}),
      source_(place, "kl.audio.transmit_source", [this] { return transmits_.get() && !hears_output_.get(); }),
      play_box_(place, "kl.audio.playback", {.text = tr("kl.cfg.audio.output.active")}),
      output_(place, "kl.audio.playback_device", [this] { return plays_.get(); }),
      port_(place.application.surroundings().ui) {
    sources_.add(what_);
    if (pulse_.is_installed())
        add(content_);
    else
        add(label(tr("kl.cfg.audio.nolibpulse"), {.font = "DejaVu Sans italic", .wraps = true}), content_);
    content_.add(section(tr("kl.cfg.audio.transmission"), transmit_box_, sources_, indented(source_)),
                 section(tr("kl.cfg.audio.output"),
                         play_box_,
                         label(tr("kl.cfg.audio.output.device")),
                         indented(output_)));
    name_field(source_, tr("kl.cfg.audio.transmission.select"));
    name_field(output_, tr("kl.cfg.audio.output.device"));
    content_.set_enabled(pulse_.is_installed());
    port_.open();
    show();
    pulse_.add(*this);
}

audio_page_t::~audio_page_t() {
    pulse_.remove(*this);
    port_.close();
}

void audio_page_t::on_devices() {
    port_.post([this, devices = pulse_.known()] {
        source_.show(devices.sources);
        output_.show(devices.outputs);
    });
}

void audio_page_t::show() {
    sources_.set_enabled(transmits_.get());
    source_.show();
    output_.show();
}

} // namespace app
