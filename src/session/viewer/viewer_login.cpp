#include "session/viewer/viewer_login.h"

#include "base/bytes/encodings.h"
#include "base/system/clocks.h"
#include "services/invitation.h"

namespace app {

using peer::login_kind_t;

viewer_login_t::viewer_login_t(config_store_t& settings, string_t password)
    : settings_(settings), remembered_(settings, layer_id_t::user, "kl.vorlix.auth_tokens"),
      restart_tokens_(settings, layer_id_t::user, "kl.vorlix.connect_volatile_tokens"),
      password_(std::move(password)) {}

void viewer_login_t::begin() {
    tried_.reset();
    has_tried_invitation_ = has_tried_remembered_ = false;
    has_tried_password_ = has_restart_token(); // which also brings back what he was granted
}

viewer_login_t::answer_t viewer_login_t::answer(const ref_ptr<local::login_question_t>& question) {
    refuse(); // or there would be no other question
    question_ = question;
    const string_t host = blob_to_hex(question->host_fingerprint);
    host_ = host + blob_to_hex(question->viewer_fingerprint);
    for (settings_map_t* const tokens : {&remembered_, &restart_tokens_}) {
        if (tokens->contains(host)) // as older versions name them
            tokens->rename(host, host_);
    }
    const bool has_passwords = !question->salts.is_empty();
    if (has_passwords && !password_.is_empty() && !std::exchange(has_tried_password_, true))
        return answer(password_, false);
    if (const auto token = restart_tokens_.get(host_))
        return prove(login_kind_t::restart, blob_from_hex(*token));
    if (const blob_t token = invitation(); !token.is_empty() && !std::exchange(has_tried_invitation_, true))
        return prove(login_kind_t::invitation, token);
    if (const auto token = remembered_.get(host_);
        token && has_passwords && !std::exchange(has_tried_remembered_, true))
        return prove(login_kind_t::remembered, blob_from_hex(*token));
    return {};
}

blob_t viewer_login_t::invitation() const {
    if (!can_be_invited(settings_) || question_->host_id == 0)
        return {};
    for (const invitation_t& invitation : invitation_list_load(settings_, received_invitations)) {
        if (invitation.client_id == question_->host_id && !invitation.is_expired(wall_clock_us()))
            return invitation.token;
    }
    return {};
}

viewer_login_t::answer_t viewer_login_t::prove(login_kind_t kind, const blob_t& token) {
    tried_ = kind;
    auto answer = make_ref<local::login_answer_t>();
    answer->answer = peer::prove_token(kind, token.bytes(), question_->context).to_blob();
    return answer;
}

viewer_login_t::answer_t viewer_login_t::answer(const string_t& password, bool remember) {
    auto answer = make_ref<local::login_answer_t>();
    if (!question_)
        return answer;
    tried_ = login_kind_t::password;
    digests_.emplace(password, question_->salts);
    answer->answer = digests_->prove(question_->context).to_blob();
    answer->remember = remember;
    return answer;
}

void viewer_login_t::refuse() {
    const auto tried = std::exchange(tried_, {});
    if (tried == login_kind_t::password)
        password_ = {};
    else if (tried == login_kind_t::restart)
        restart_tokens_.remove(host_);
    else if (tried == login_kind_t::remembered)
        remembered_.remove(host_);
}

void viewer_login_t::accept() {
    tried_.reset();
    forget_restart_token(); // it has been used, or there is no need of it any more
}

void viewer_login_t::keep(const local::keep_token_t& token) {
    constexpr uint32_t salt_size = 16;
    if (host_.is_empty() || token.token.is_empty())
        return;
    if (token.kind == login_kind_t::restart) {
        restart_tokens_.set(host_, blob_to_hex(token.token));
        has_asked_for_restart_ = true;
    } else if (token.kind == login_kind_t::remembered && digests_ && token.token.size() > salt_size) {
        const auto bytes = token.token.bytes();
        const protected_blob_t digest = digests_->find(bytes.first(salt_size));
        const blob_t secret = peer::remember_token(digest.bytes(), bytes.subspan(salt_size));
        if (!secret.is_empty())
            remembered_.set(host_, blob_to_hex(secret));
        digests_.reset();
    }
}

bool viewer_login_t::has_restart_token() const {
    return has_asked_for_restart_ && restart_tokens_.contains(host_);
}

void viewer_login_t::forget_restart_token() {
    has_asked_for_restart_ = false;
    if (!host_.is_empty())
        restart_tokens_.remove(host_);
}

} // namespace app
