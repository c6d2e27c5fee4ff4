#include "ui/recordings/recordings_page.h"

#include "base/files/directories.h"
#include "base/files/paths.h"
#include "recordings/recording_control.h"
#include "ui/settings/pages.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr file_order_t newest_first = {.column = file_order_t::time};

string_t recordings_folder(const config_store_t& settings) {
    const string_t own = own_recordings_folder(settings);
    return own.is_empty() ? product_folder_path() : own;
}

} // namespace

recordings_page_t::recordings_page_t(page_frame_t& frame)
    : page_t(tr("kl.playback_panel.short_title"), {"recordings"}, {.spacing = 10, .border = 15}),
      frame_(frame), system_(frame.application().surroundings().ui),
      files_(frame.application().surroundings().settings, system_, {.pattern = "*.kelvane"}),
      settings_(tr("kl.playback_panel.settings"),
                [this] { frame_.show_page(main_page_kind_t::settings, settings_number::recording); },
                {.font = "DejaVu Sans Light 10", .color = rgb(0x7d, 0x7d, 0x7d)}),
      close_(
          tr("kl.about.close"), [this] { frame_.close_page(main_page_kind_t::recordings); },
          quiet({120, 35})) {
    config_store_t& settings = frame.application().surroundings().settings;
    settings_.set_visible(offers_settings(settings, settings_number::recording));
    files_.on_open({this, &recordings_page_t::play});
    add(grow(files_), row({}, centered(settings_), filler(), close_));
    chosen_ = recordings_folder(settings);
    files_.show(chosen_, newest_first);
}

// From here one comes to the settings, and may have chosen another folder there.
void recordings_page_t::on_shown() {
    const string_t now = recordings_folder(frame_.application().surroundings().settings);
    if (std::exchange(chosen_, now) != now)
        files_.show(now, newest_first);
    files_.grab_focus();
}

void recordings_page_t::play(const string_t& name) {
    if (name.find(".kelvane") != string_t::not_found)
        frame_.play(path_append(files_.folder(), name));
}

} // namespace app
