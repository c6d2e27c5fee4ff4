#pragma once

#include <map>
#include <set>

#include "actor/timer.h"
#include "feature/service_subject.h"
#include "relay/packets/accounts.h"
#include "services/account_records.h"

namespace app {

// Speaks with the relay about its users' accounts. Each user of this computer has one, whatever the number of
// his windows, and is signed in for as long as its token is renewed in time:
//
//   a window   ── the account in user.conf ──>   service   ── refresh_token ──>   relay
//   all of his windows   <── the same with another token ──
//
// They store it, all the same. So whoever is killed, and whenever, user.conf has a token that still counts.
class account_service_t final : public service_subject_t {
public:
    account_service_t(service_process_t& process, ipc_record_table_t& table);
    ~account_service_t() override { fiber_->quit(); }

    static constexpr uint32_t answer_ms = 5000;
    static constexpr uint32_t slow_answer_ms = 57500; // where the relay sends a mail first
    static constexpr uint32_t confirmation_ms = 120000;
    static constexpr uint32_t longest_pause_ms = 625000; // between two tokens
    static constexpr uint32_t retry_ms = 10000;          // while the relay is away

private:
    using request_t = ipc::account_request_t;
    using answer_t = ipc::account_answer_t;
    using reply_t = vorlix::account_reply_packet_t;

    using question_t = ref_ptr<vorlix::account_request_packet_t>;

    FIBER_MSG(changed_msg_t); // the logins
    FIBER_MSG(confirm_msg_t, (question_t, login));

    struct login_t {
        account_info_t account;
        fiber::deadline_t renewal = 1;
        // Who waits on this line for his registration to be confirmed, as the relay calls him: user.conf
        // holds what its user likes.
        string_t registered_name = {};
    };
    // A login that the user has to confirm elsewhere. The relay doesn't say whose was confirmed, so there is
    // only one of them on a line. He may still confirm it when nobody waits any more.
    struct confirmation_t {
        uint32_t user_id;
        ipc_port_t* window; // null: nobody waits
        uint32_t number;
        fiber::deadline_t end = confirmation_ms;

        void forget_window() {
            window = nullptr;
            end = {};
        }
    };

    void on_request(ipc_port_t& window, const request_t& request);
    void check(uint32_t user_id, const request_t& request, answer_t& answer);
    void log_in(ipc_port_t& window, const request_t& request, answer_t& answer);
    void sign_up(uint32_t user_id, const request_t& request, answer_t& answer);
    void abort(uint32_t user_id, answer_t& answer);

    result_t ask(const question_t& question, const blob_t& token, ref_ptr<reply_t>& reply,
                 uint32_t patience_ms = answer_ms) const;
    blob_t make_key(const string_t& password, const reply_t::key_t& key) const;

    void run();
    void on_line_lost();
    void look_after_logins();
    void wait_for_confirmation(uint32_t user_id);
    result_t renew(uint32_t user_id);
    void on_push(const reply_t& push);
    void end_confirmation(result_t result, const reply_t* reply = nullptr);

    void set_account(uint32_t user_id, const account_info_t& account, answer_t& news);
    void send(uint32_t user_id, const answer_t& answer, ipc_port_t* asker = nullptr) const;

    const log_source_t log_{"accounts"};
    service_process_t& process_;
    const ref_ptr<vorlix::vorlix_client> relay_;
    std::set<ipc_port_t*> windows_;      // that have asked
    std::map<uint32_t, login_t> logins_; // by the user
    std::optional<confirmation_t> confirmation_;
    fiber::timer_t timer_{false};
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
