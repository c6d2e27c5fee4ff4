#pragma once

#include <cstdint>
#include <optional>

#include "base/names.h"
#include "config/settings_map.h"
#include "protocol/auth.h"
#include "session/records.h"

namespace app {

// Answers the host's login questions for the user as long as there is something to try, once in each
// connection:
//
//   the call's password  >  a restart's token  >  an invitation  >  the remembered login  >  his dialog
//
// Tokens lie in the user's settings under the host's fingerprint, and are shown to no other computer. This
// one's follows there: with a home on the network, a user has the same settings at several computers, and a
// token from each. What is refused is forgotten. A password never leaves this process: only proofs do, each
// for one question.
//
// It belongs to one thread; a proof may take it some 100 ms.
class viewer_login_t {
public:
    viewer_login_t(config_store_t& settings, string_t password);

    void begin(); // with each connection

    using answer_t = ref_ptr<local::login_answer_t>;
    // Null: only the user can answer.
    answer_t answer(const ref_ptr<local::login_question_t>& question);
    // With the password that he has typed, to the last question.
    answer_t answer(const string_t& password, bool remember);
    void refuse(); // the session has ended because of the last answer
    void accept(); // he is in

    void keep(const local::keep_token_t& token); // for the next time
    // With which this session comes back to the computer that asked last. Another one, in a window beside it,
    // leaves it that.
    bool has_restart_token() const;
    void forget_restart_token();

private:
    answer_t prove(peer::login_kind_t kind, const blob_t& token);
    blob_t invitation() const; // by the computer that asks

    const config_store_t& settings_;
    settings_map_t remembered_;
    settings_map_t restart_tokens_;
    string_t password_; // of the call
    ref_ptr<local::login_question_t> question_;
    string_t host_;                           // its fingerprint, and this computer's
    std::optional<peer::login_kind_t> tried_; // with the last answer
    bool has_tried_password_ = false;         // that of the call
    bool has_tried_invitation_ = false;
    bool has_tried_remembered_ = false;
    bool has_asked_for_restart_ = false;              // this session, and has got a token
    std::optional<peer::password_digests_t> digests_; // of the password that was tried last
};

} // namespace app
