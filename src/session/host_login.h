#pragma once

#include <cstdint>
#include <optional>

#include "feature/service_process.h"
#include "protocol/auth.h"
#include "protocol/peer/records.h"
#include "session/admission_rules.h"
#include "session/connection_trace.h"
#include "session/profile_choice.h"
#include "session/restart_tokens.h"

namespace app {

// How one viewer proves to this computer who he is. He is asked for the passwords of the moment in which he
// came, and one that has been changed or taken back since then is wrong.
//
//   host_login_t login(process, connection->remote().fingerprint);
//   peer.write_packet(*login.question(flags), 3);
//   const host_login_t::verdict_t verdict = login.judge(*answer);
class host_login_t {
public:
    host_login_t(service_process_t& process, blob_t viewer); // his fingerprint

    bool can_succeed() const { return !salts_.is_empty() || restart_token_; }

    ref_ptr<peer::login_question_t> question(uint32_t flags); // each has random bytes of its own

    struct verdict_t {
        bool is_right = false;
        connection_trace_kind way = connection_trace_kind::rejected;
        profile_choice_t profile = {};
        bool needs_code = false;
        permission_profile_t granted = permission_profile_t(); // by the password
        blob_t salt_and_seed = {};                             // of a remember_login_t, to send once he is in
    };
    // The first answer to the last question; any other is wrong. Only the calling fiber waits.
    verdict_t judge(const peer::login_answer_t& answer);

    bool is_code_right(const string_t& code) const; // only the calling fiber waits

private:
    struct proven_t {
        peer::login_kind_t kind;
        uint32_t secret; // which password it belongs to
    };
    std::optional<proven_t> find_proven(const peer::login_proofs_t& answer, const blob_t& context) const;
    blob_t seed() const; // for the tokens of remembered logins

    service_process_t& process_;
    const blob_t viewer_;
    array_t<blob_t> salts_;
    array_t<blob_t> hashes_;
    const bool may_remember_;
    const std::optional<restart_token_t> restart_token_;
    blob_t random_; // of the open question
};

} // namespace app
