#pragma once

#include <cstdint>
#include <optional>

#include "feature/service_process.h"
#include "protocol/auth.h"
#include "protocol/peer/records.h"
#include "session/connection_trace.h"
#include "session/profile_choice.h"
#include "session/service/admission_rules.h"
#include "session/service/kept_invitations.h"
#include "session/service/restart_tokens.h"

namespace app {

// How one viewer proves to this computer who he is. He is asked for the passwords of the moment in which he
// came, and one that has been changed or taken back since then is wrong.
//
//   host_login_t login(process, connection->remote());
//   peer.write_packet(*login.question(flags), 3);
//   const host_login_t::verdict_t verdict = login.judge(*answer);
class host_login_t {
public:
    host_login_t(service_process_t& process, const vorlix::remote_t& viewer);

    bool can_succeed() const { return !salts_.is_empty() || restart_token_ || !invitations().empty(); }

    ref_ptr<peer::login_question_t> question(uint32_t flags); // each has random bytes of its own

    struct verdict_t {
        bool is_right = false;
        connection_trace_kind way = connection_trace_kind::rejected;
        profile_choice_t profile = {};
        bool needs_code = false;
        permission_profile_t granted = permission_profile_t(); // by the password
        blob_t salt_and_seed = {};                             // of a remember_login_t, to send once he is in
        std::optional<uint32_t> invited_by = {};               // this user: nobody else has agreed
    };
    // The first answer to the last question; any other is wrong. Only the calling fiber waits.
    verdict_t judge(const peer::login_answer_t& answer);

private:
    struct proven_t {
        peer::login_kind_t kind;
        uint32_t secret; // which password it belongs to
    };
    std::optional<proven_t> find_proven(const peer::login_proofs_t& answer, const blob_t& context,
                                        const std::vector<kept_invitations_t::created_t>& invited) const;
    blob_t seed() const; // for the tokens of remembered logins
    std::vector<kept_invitations_t::created_t> invitations() const;

    service_process_t& process_;
    const blob_t viewer_; // his fingerprint
    const uint32_t viewer_id_;
    array_t<blob_t> salts_;
    array_t<blob_t> hashes_;
    const bool may_remember_;
    const std::optional<restart_token_t> restart_token_;
    blob_t random_; // of the open question
};

} // namespace app
