#include "ui/settings/pages.h"

#include <algorithm>

#include "ui/settings/about_page.h"
#include "ui/settings/audio_page.h"
#include "ui/settings/capture_page.h"
#include "ui/settings/display_page.h"
#include "ui/settings/file_transfer_page.h"
#include "ui/settings/interface_page.h"
#include "ui/settings/network_page.h"
#include "ui/settings/privacy_page.h"
#include "ui/settings/recording_page.h"
#include "ui/settings/security_page.h"
#include "ui/settings/vpn_page.h"
#include "ui/settings/wol_page.h"

namespace app {

namespace {

template <class Page>
std::unique_ptr<settings_page_t> make(const settings_place_t& place) {
    return std::make_unique<Page>(place);
}

using enum settings_row_t::windows_t;
using namespace settings_number;

constexpr char enabled[] = "kl.ui.cfg_enabled";

const settings_row_t rows[] = {
    {interface,
     "kl.cfg.ui.title",
     "interface",
     {enabled, "kl.ui.cfg_enable_interface"},
     user,
     make<interface_page_t>},
    {security,
     "kl.cfg.sec.title",
     "shield",
     {enabled, "kl.ui.cfg_enable_security"},
     both,
     make<security_page_t>,
     "kl.cfg.sec.unlock"},
    {privacy,
     "kl.cfg.priv.title",
     "privacy",
     {enabled, "kl.ui.cfg_enable_privacy"},
     user,
     make<privacy_page_t>},
    {display,
     "kl.cfg.video.title",
     "monitor",
     {enabled, "kl.ui.cfg_enable_video"},
     user,
     make<display_page_t>},
    {audio,
     "kl.cfg.audio.title",
     "loudspeaker",
     {enabled, "kl.ui.cfg_enable_audio"},
     user,
     make<audio_page_t>},
    {vpn,
     "kl.cfg.vpn.title",
     "vpn",
     {enabled, "kl.ui.cfg_enable_vpn", "kl.features.vpn"},
     user,
     make<vpn_page_t>},
    {connection,
     "kl.cfg.connection.title",
     "network",
     {enabled, "kl.ui.cfg_enable_connection"},
     both,
     make<network_page_t>,
     "kl.cfg.connection.unlock"},
    {file_transfer,
     "kl.cfg.ft.title",
     "folder",
     {enabled, "kl.ui.cfg_enable_filetransfer", "kl.features.connect"},
     user,
     make<file_transfer_page_t>},
    {capture, "kl.cfg.capture.title", "capture", {"kl.ui.cfg_enable_capture"}, user, make<capture_page_t>},
    {recording,
     "kl.cfg.recording.title",
     "recordings",
     {enabled, "kl.ui.cfg_enable_recording", "kl.features.sess_record"},
     each,
     make<recording_page_t>,
     "kl.cfg.recording.unlock"},
    {wake_on_lan,
     "kl.cfg.wol.title",
     "wake",
     {enabled, "kl.ui.cfg_enable_wol", "kl.features.wol", "kl.features.accept"},
     both,
     make<wol_page_t>,
     "kl.cfg.wol.unlock"},
    {about, "kl.about.title", "information", {}, user, make<about_page_t>, nullptr, true},
};

} // namespace

std::span<const settings_row_t> settings_rows() {
    return rows;
}

bool offers_settings(const config_store_t& settings, uint32_t number) {
    const auto row = std::ranges::find(rows, number, &settings_row_t::number);
    return row != std::end(rows) &&
           std::ranges::all_of(row->switches, [&](const char* key) { return settings.is_on(key); });
}

bool offers_password(const config_store_t& settings) {
    return settings.is_on("kl.features.accept") && settings.is_on("kl.features.unattended") &&
           offers_settings(settings, security);
}

} // namespace app
