#pragma once

#include "feature/session_feature.h"

// For tests only.
namespace app {

// A session in which nothing is refused, and nobody listens. Tests override what theirs is about.
class quiet_session_t : public feature_session_t {
public:
    local::person_t peer_identity() const override { return {}; }
    peer::version_record_t peer_program() const override { return {}; }
    ref_ptr<local::route_t> route() const override { return nullptr; }
    void tell_service(const packet_t& /*record*/) override {}
    bool has_room(uint32_t /*channel*/) const override { return true; }
    peer::feature_state_t permission_state(permission_id_t /*permission*/) const override { return {}; }
    bool is_for(peer::session_channel_bit_t /*channel*/) const override { return true; }
    rect_t seen_monitor() const override { return {}; }
    void fail(permission_id_t /*permission*/) override {}
    void note_activity() override {}
    void show_notice(const session_notice_t& /*notice*/) override {}
    void update_windows() override {}
    void check_settings() override {}

protected:
    ~quiet_session_t() = default;
};

} // namespace app
