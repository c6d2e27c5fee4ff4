#include "session/service/host_login.h"

#include "actor/run_on.h"
#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "base/system/clocks.h"
#include "config/access_password.h"
#include "security/permission_profiles.h"
#include "security/two_factor.h"

namespace app {

using peer::login_kind_t;

host_login_t::host_login_t(service_process_t& process, const vorlix::remote_t& viewer)
    : process_(process), viewer_(viewer.fingerprint), viewer_id_(viewer.id),
      may_remember_(process.settings().is_on("kl.security.allow_logon_token")),
      restart_token_(restart_token_find(process.settings(), viewer_, wall_clock_us())) {
    const permission_profiles_t profiles(process.settings());
    salts_ = profiles.password_salts();
    hashes_ = profiles.password_hashes();
    if (salts_.count() > peer::most_login_salts) {
        salts_.resize(peer::most_login_salts);
        hashes_.resize(peer::most_login_salts);
    }
}

ref_ptr<peer::login_question_t> host_login_t::question(uint32_t flags) {
    random_ = random_blob(32);
    auto question = make_ref<peer::login_question_t>();
    question->random = random_;
    question->salts = peer::join_salts(salts_);
    question->may_remember = may_remember_ && !salts_.is_empty();
    question->flags = flags;
    return question;
}

host_login_t::verdict_t host_login_t::judge(const peer::login_answer_t& answer) {
    config_store_t& settings = process_.settings();
    const blob_t own = process_.node().client()->identity().fingerprint();
    const blob_t context = peer::login_context(std::exchange(random_, {}), own, viewer_);
    const auto invited = invitations();
    std::optional<proven_t> proven;
    blob_t salt_and_seed;
    if (!fiber::fiber_run_on(process_.workers(), [&] {
            proven = find_proven(peer::login_proofs_t::from_blob(answer.answer), context, invited);
            if (proven && proven->kind == login_kind_t::password && answer.remember && may_remember_)
                salt_and_seed = blob_concat({salts_.at(proven->secret), seed()});
        }))
        return {};
    if (!proven)
        return {};

    const auto named = [&](connection_trace_kind way, two_factor_way_t factor) -> verdict_t {
        const auto profile =
            permission_profiles_t(settings).find_by_password_hash(blob_to_hex(hashes_.at(proven->secret)));
        if (!profile)
            return {};
        return {.is_right = true,
                .way = way,
                .profile = {.kind = profile_choice_t::kind_t::named, .name = profile->name},
                .needs_code = two_factor_required(settings, factor),
                .granted = *profile,
                .salt_and_seed = salt_and_seed};
    };
    switch (proven->kind) {
    case login_kind_t::password:
        return named(connection_trace_kind::password, password_way);
    case login_kind_t::remembered:
        return named(connection_trace_kind::token, remembered_way);
    case login_kind_t::restart:
        if (!restart_token_remove(settings, viewer_)) // another connection was first
            return {};
        return {.is_right = true,
                .way = connection_trace_kind::restored,
                .profile = restart_token_->profile,
                .needs_code = two_factor_required(settings, restart_way),
                .granted = restart_token_->profile.profile};
    case login_kind_t::invitation: {
        const kept_invitations_t::created_t& invitation = invited.at(proven->secret);
        const auto profile = profile_from_text(text_of(invitation.profile));
        if (!profile)
            return {};
        return {.is_right = true,
                .way = connection_trace_kind::token,
                .profile = {.kind = profile_choice_t::kind_t::whole, .profile = *profile},
                .invited_by = invitation.user_id};
    }
    }
    return {};
}

// On a worker.
std::optional<host_login_t::proven_t>
host_login_t::find_proven(const peer::login_proofs_t& answer, const blob_t& context,
                          const std::vector<kept_invitations_t::created_t>& invited) const {
    std::vector<blob_t> secrets;
    switch (answer.kind) {
    case login_kind_t::password:
        secrets.assign(hashes_.begin(), hashes_.end());
        break;
    case login_kind_t::remembered:
        for (uint32_t i = 0; may_remember_ && i < hashes_.count(); ++i)
            secrets.push_back(peer::remember_token(hashes_.at(i), seed()));
        break;
    case login_kind_t::restart:
        if (restart_token_)
            secrets.push_back(restart_token_->token);
        break;
    case login_kind_t::invitation:
        for (const kept_invitations_t::created_t& invitation : invited)
            secrets.push_back(invitation.invitation.token);
        break;
    }
    const int32_t index = peer::find_proven(answer, answer.kind, secrets, context);
    if (index < 0)
        return {};
    return proven_t{answer.kind, static_cast<uint32_t>(index)};
}

// Of this moment: one that has been taken back is wrong.
std::vector<kept_invitations_t::created_t> host_login_t::invitations() const {
    const auto screen = screen_here(process_);
    if (!screen || !can_invite(process_.settings()))
        return {};
    return kept_invitations_t::load(process_.settings()).for_viewer(viewer_id_, *screen, wall_clock_us());
}

blob_t host_login_t::seed() const {
    constexpr char key[] = "kl.vorlix.token_salt";
    config_store_t& settings = process_.settings();
    if (settings.read_text(key).is_empty())
        token_salt_renew(settings);
    return peer::remember_seed(blob_from_hex(settings.read_text(key)), viewer_);
}

} // namespace app
