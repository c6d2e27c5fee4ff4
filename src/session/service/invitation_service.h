#pragma once

#include <optional>
#include <set>

#include "actor/timer.h"
#include "feature/service_subject.h"
#include "session/connection_trace.h"
#include "session/service/kept_invitations.h"

namespace app {

// Carries invitations from one computer to another, through the relay, and back what has become of them.
//
//   who invites                      the relay                     who is invited
//   window ── send ──> service ═══ notification ═══> service ──> his window, when there is one
//
// Whoever is off hears of it later. host_login_t lets in who has one.
class invitation_service_t final : public service_subject_t {
public:
    invitation_service_t(service_process_t& process, ipc_record_table_t& table);
    ~invitation_service_t() override {
        login_observer_.reset();
        fiber_->quit();
    }

    // Anybody can send some, and each is stored and shown. One that is taken back keeps its place for a
    // while, or a sender could go on without end.
    static constexpr uint32_t most_received = 100, most_of_one = 10, longest_name = 64;
    static constexpr uint32_t place_ms = 600000;
    static constexpr uint32_t most_created = 100;

private:
    FIBER_MSG(changed_msg_t);

    void on_request(ipc_port_t& window, const ipc::invitation_request_t& request);
    bool send(uint32_t user_id, const ipc::invitation_request_t& request);
    bool cancel(uint32_t user_id, const invitation_t& invitation);
    bool answer(uint32_t user_id, invitation_event_t event, const invitation_t& invitation);

    void run();
    void send_all();
    bool deliver(kept_invitations_t::unsent_t& news);
    void on_notification(uint32_t sender, const blob_t& data);
    bool receive(uint32_t sender, const invitation_packet_t& packet);
    bool has_place_for(uint32_t sender);
    bool drop_expired();

    bool give_out();
    void on_changed(); // is stored, and then told
    void tell(ipc_port_t& window) const;
    void trace(const invitation_t& invitation, connection_trace_kind kind, bool is_incoming) const;

    const log_source_t log_{"invitations"};
    service_process_t& process_;
    const ref_ptr<vorlix::vorlix_client> relay_;
    kept_invitations_t kept_;
    struct place_t {
        uint32_t sender;
        fiber::deadline_t end = place_ms;
    };
    std::vector<place_t> places_;   // of those that have come a short while ago
    std::set<ipc_port_t*> windows_; // that have asked
    uint32_t retries_ = 0;          // since there was a reason to try at once
    fiber::timer_t retry_{false}, expiry_{false};
    const ref_ptr<fiber::fiber_t> fiber_;
    std::optional<login_session_observer_t> login_observer_;
};

} // namespace app
