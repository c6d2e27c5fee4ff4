#include "ui/settings/recording_page.h"

#include "base/files/directories.h"
#include "base/system/platform.h"
#include "desktop/open.h"
#include "ui/toolkit/texts.h"

namespace app {

recording_page_t::recording_page_t(const settings_place_t& place) : settings_page_t(place) {
    const auto check = [&place](const char* key, const string_t& text) {
        return std::make_unique<setting_check_t>(place, key, setting_text_t{.text = text, .is_number = true});
    };
    const auto is_on = [&place](const char* key) { return place.settings.read_bool(key).value_or(true); };
    const bool is_for_all = !place.main_window;

    auto beginning = column({.spacing = 10});
    if (is_on("kl.features.accept"))
        beginning->add(
            is_for_all
                ? check("kl.recording.auto_start.incoming.admin",
                        string_format(runtime_format(tr("kl.cfg.recording.incoming.admin")), own_os_name()))
                : check("kl.recording.auto_start.incoming", tr("kl.cfg.recording.incoming")));
    if (!is_for_all && is_on("kl.features.connect"))
        beginning->add(check("kl.recording.auto_start.outgoing", tr("kl.cfg.recording.outgoing")));
    add(section(tr("kl.cfg.recording.title"), std::move(beginning)));

    if (is_for_all) {
        const string_t folder = recordings_dir();
        add(section(tr("kl.cfg.recording.path"),
                    aligned(0, 0, link(folder, [folder] { open_path(folder); }))));
        return;
    }
    const folder_setting_t::style_t folder{.choice_key = "kl.recording.path_cfg",
                                           .folder_key = "kl.recording.path",
                                           .usual_folder = product_folder_path(),
                                           .usual = tr("kl.cfg.recording.path.auto"),
                                           .custom = tr("kl.cfg.recording.path.user"),
                                           .choose = "kl.cfg.recording.path.button"};
    add(section(tr("kl.cfg.recording.path"), std::make_unique<folder_setting_t>(place, folder)));
}

} // namespace app
