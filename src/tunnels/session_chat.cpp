#include "tunnels/session_chat.h"

#include <utility>

namespace app {

// The service says nothing more of a VPN that ends with its session. The same call may come again.
void session_chat_t::on_stage(stage_t stage, result_t reason) {
    if (stage == stage_t::ended && std::exchange(has_vpn_, false))
        add_notice(chat_entry_t::kind_t::vpn_stopped);
    chat_t::on_stage(stage, reason);
}

void session_chat_t::on_vpn(const ref_ptr<local::vpn_news_t>& news) {
    if (news->kind == local::vpn_news_t::addresses) {
        here_ = ipv4_t(news->here);
        there_ = ipv4_t(news->there);
    }
    if (news->kind != local::vpn_news_t::state_changed)
        return;
    const bool has_vpn = news->state == local::vpn_news_t::connected;
    if (std::exchange(has_vpn_, has_vpn) == has_vpn)
        return;
    if (has_vpn)
        add_notice(chat_entry_t::kind_t::vpn_started, here_.to_string(), there_.to_string());
    else
        add_notice(chat_entry_t::kind_t::vpn_stopped);
}

} // namespace app
