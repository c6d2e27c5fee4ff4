#pragma once

#include "channels/chat.h"
#include "tunnels/vpn_records.h"

namespace app {

// The chat of a session, at both ends, which also tells when its VPN begins and when it ends.
class session_chat_t final : public chat_t {
public:
    using chat_t::chat_t;

private:
    void on_stage(stage_t stage, result_t reason) override;
    std::vector<record_handler_t> service_handlers() override {
        return {record_handler<local::vpn_news_t>(this, &session_chat_t::on_vpn)};
    }
    void on_vpn(const ref_ptr<local::vpn_news_t>& news);

    ipv4_t here_, there_;
    bool has_vpn_ = false;
};

} // namespace app
