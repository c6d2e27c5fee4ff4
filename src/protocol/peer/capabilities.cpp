#include "protocol/peer/capabilities.h"

#include <array>

#include "base/system/version.h"

namespace peer {
namespace {

// By bit. One without a text has no name.
constexpr std::array names = {
    "sound_src",
    "sound_sink",
    "keyboard_sink",
    "keyboard2",
    "switch_sides",
    "request_elevation",
    "request_elevation_pw",
    "clip_paste_files",
    "clip_src_files",
    "send_sas",
    "block_input",
    "request_vp_dimensions",
    "keyboard_unicode",
    "sysinfo",
    "remote_restart",
    "volatile_token",
    "keyb_hint_sink",
    "keyb_hint_src",
    "filetransfer_server",
    "filetransfer_client",
    "",
    "android_keys",
    "remote_printing",
    "whiteboard",
    "tcp_tunnel",
    "privacy_feature",
    "vpn",
    "motion_input",
    "encoder_reset",
    "two_factor_auth",
    "reverse_remote_printing",
    "force_remote_restart",
    "",
    "lossless_codec",
    "report_kbd_focus",
    "reset_vp_resolution",
    "string_input",
    "quality_adaptive",
    "clipboard_split",
    "portable",
    "block_session_record",
};

constexpr auto own_capabilities = [] {
    using enum capability_t;
    return capability_flags_t::of(sound_src,
                                  sound_sink,
                                  keyboard_sink,
                                  keyboard2,
                                  switch_sides,
                                  clip_paste_files,
                                  clip_src_files,
                                  block_input,
                                  request_vp_dimensions,
                                  keyboard_unicode,
                                  sysinfo,
                                  remote_restart,
                                  volatile_token,
                                  filetransfer_server,
                                  filetransfer_client,
                                  whiteboard,
                                  tcp_tunnel,
                                  privacy_feature,
                                  vpn,
                                  encoder_reset,
                                  two_factor_auth,
                                  force_remote_restart,
                                  lossless_codec,
                                  report_kbd_focus,
                                  string_input,
                                  quality_adaptive);
}();

constexpr auto basic_capabilities = [] {
    using enum capability_t;
    return capability_flags_t::of(sound_src,
                                  sound_sink,
                                  keyboard_sink,
                                  switch_sides,
                                  request_elevation,
                                  clip_paste_files,
                                  clip_src_files,
                                  send_sas,
                                  block_input);
}();

version_record_t this_build(capability_flags_t capabilities, uint16_t platform) {
    return {capabilities, platform, version_major, version_minor, version_patch};
}

} // namespace

string_t capabilities_to_string(capability_flags_t flags) {
    string_t text;
    for (uint32_t bit = 0; bit < 64; ++bit) {
        if (!(flags.word() >> bit & 1))
            continue;
        const char* name = bit < names.size() ? names[bit] : "";
        text.append_separated(*name ? string_t(name) : string_format("%u", bit), ", ");
    }
    return text;
}

version_record_t own_version_record() {
    return this_build(own_capabilities, platform_linux);
}

version_record_t basic_version_record() {
    return this_build(basic_capabilities, 0);
}

version_record_t announced_version_record(const config_store_t& store, capability_flags_t missing) {
    using enum capability_t;
    const auto is_on = [&](char_view_t key) { return store.read_bool(key).value_or(true); };

    auto record = own_version_record();
    auto& flags = record.capabilities;
    flags = flags.without(missing);
    if (!is_on("kl.features.connect") || !is_on("kl.features.accept"))
        flags.set(switch_sides, false);
    if (!is_on("kl.features.two_factor_auth"))
        flags.set(two_factor_auth, false);
    if (!is_on("kl.features.file_manager"))
        flags = flags.without(capability_flags_t::of(filetransfer_server, filetransfer_client));
    if (!is_on("kl.features.sess_record"))
        flags.set(block_session_record, true);
    if (!store.is_on("kl.features.quality_adaptive"))
        flags.set(quality_adaptive, false);
    return record;
}

} // namespace peer
