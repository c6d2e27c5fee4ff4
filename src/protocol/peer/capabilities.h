#pragma once

#include <cstdint>

#include "base/bytes/record_io.h"
#include "config/store.h"

namespace peer {

using namespace base;

// What a computer can do in a session, a bit each. The numbers travel between computers.
enum class capability_t : uint8_t {
    sound_src,
    sound_sink,
    keyboard_sink,
    keyboard2,
    switch_sides,
    request_elevation,
    request_elevation_pw,
    clip_paste_files,
    clip_src_files,
    send_sas,
    block_input,
    request_vp_dimensions,
    keyboard_unicode,
    sysinfo,
    remote_restart,
    volatile_token,
    keyb_hint_sink,
    keyb_hint_src,
    filetransfer_server,
    filetransfer_client,
    android_keys = 21,
    remote_printing,
    whiteboard,
    tcp_tunnel,
    privacy_feature,
    vpn,
    motion_input,
    encoder_reset,
    two_factor_auth,
    reverse_remote_printing,
    force_remote_restart,
    lossless_codec = 33,
    report_kbd_focus,
    reset_vp_resolution,
    string_input,
    quality_adaptive,
    clipboard_split,
    portable,
    block_session_record,
};

class capability_flags_t {
public:
    constexpr capability_flags_t() = default;
    constexpr explicit capability_flags_t(uint64_t word) : word_(word) {}
    template <class... T>
    static constexpr capability_flags_t of(T... capabilities) {
        return capability_flags_t((bit(capabilities) | ... | 0));
    }

    constexpr uint64_t word() const { return word_; }
    constexpr bool has(capability_t capability) const { return word_ & bit(capability); }
    constexpr void set(capability_t capability, bool on) {
        word_ = on ? word_ | bit(capability) : word_ & ~bit(capability);
    }
    constexpr capability_flags_t without(capability_flags_t others) const {
        return capability_flags_t(word_ & ~others.word_);
    }

    void fields(record_io_t& io) { io.u64(word_); }
    friend constexpr bool operator==(capability_flags_t, capability_flags_t) = default;

private:
    static constexpr uint64_t bit(capability_t capability) {
        return uint64_t{1} << static_cast<uint8_t>(capability);
    }

    uint64_t word_ = 0;
};

string_t capabilities_to_string(capability_flags_t flags); // "sound_src, keyboard2"

// The systems that programs run on, as far as that matters to others.
enum platform_t : uint16_t { platform_linux = 2, platform_android = 6 };

// What a program can do, and which one it is.
struct version_record_t {
    capability_flags_t capabilities;
    uint16_t platform = 0; // platform_t
    uint16_t major = 0;
    uint16_t minor = 0;
    uint16_t patch = 0;

    void fields(record_io_t& io) { io.record(capabilities).u16(platform, major, minor, patch); }
    friend bool operator==(const version_record_t&, const version_record_t&) = default;
};

version_record_t own_version_record();   // all that the program can do
version_record_t basic_version_record(); // what a peer can do that doesn't say

// What this computer announces: all that the program can do, but for what the settings forbid and what can't
// be done at this moment, as the caller knows.
version_record_t announced_version_record(const config_store_t& store, capability_flags_t missing = {});

} // namespace peer
