#include "session/feature_set.h"

#include <algorithm>

#include "base/errors/call_logged.h"

namespace app {

feature_set_t::feature_set_t(feature_session_t& session, const feature_list_t& makers) {
    for (const feature_maker_t& make : makers) {
        auto made = make(session);
        if (made && (!session.is_recording() || made->is_for_recordings()))
            entries_.push_back(std::make_unique<entry_t>(entry_t{std::move(made)}));
    }
}

feature_set_t::~feature_set_t() = default;

bool feature_set_t::supports(permission_id_t permission) const {
    return std::ranges::any_of(entries_, [&](const auto& entry) {
        const auto& rights = entry->feature->rights();
        return std::ranges::find(rights, permission) != rights.end() && entry->feature->offers(permission);
    });
}

std::optional<bool> feature_set_t::choice(permission_id_t permission) const {
    for (const auto& entry : entries_) {
        if (const auto chosen = entry->feature->choice(permission))
            return chosen;
    }
    return {};
}

bool feature_set_t::can_choose(permission_id_t permission) const {
    return std::ranges::all_of(entries_,
                               [&](const auto& entry) { return entry->feature->can_choose(permission); });
}

void feature_set_t::add_handlers(session_channel_t& peer, packet_sender_t& service) {
    for (const auto& entry : entries_) {
        for (record_handler_t& handler : entry->feature->peer_handlers()) {
            // What comes too late, as after a right was taken back, is dropped.
            handler.call = [entry = entry.get(), call = handler.call](const ref_ptr<packet_t>& record) {
                return !entry->is_active || call(record);
            };
            peer.add_handler(std::move(handler));
        }
        for (record_handler_t& handler : entry->feature->service_handlers())
            service.add_handler(std::move(handler));
    }
}

void feature_set_t::set_stage(stage_t stage, result_t reason) {
    for (const auto& entry : entries_)
        call_logged(log_, [&] { entry->feature->on_stage(stage, reason); });
}

void feature_set_t::stop() {
    for (const auto& entry : entries_) {
        if (std::exchange(entry->is_active, false))
            call_logged(log_, [&] { entry->feature->set_active(false); });
    }
}

void feature_set_t::update(const states_t& states) {
    const states_t before = std::exchange(states_, states);
    for (const auto& entry : entries_) {
        session_feature_t& feature = *entry->feature;
        const auto& rights = feature.rights();
        const auto is_right_active = [&](permission_id_t right) { return states[right].is_active(); };
        const auto has_changed = [&](permission_id_t right) { return before[right] != states[right]; };
        const bool is_active = rights.empty() || std::ranges::any_of(rights, is_right_active);
        if (std::exchange(entry->is_active, is_active) != is_active)
            call_logged(log_, [&] { feature.set_active(is_active); });
        else if (is_active && (rights.empty() ? before != states : std::ranges::any_of(rights, has_changed)))
            call_logged(log_, [&] { feature.on_rights_changed(); });
    }
}

void feature_set_t::choose(permission_id_t permission, bool on) {
    for (const auto& entry : entries_)
        entry->feature->choose(permission, on);
}

std::optional<session_feature_t::answer_t> feature_set_t::on_command(const peer::command_t& command) {
    std::optional<session_feature_t::answer_t> answer;
    for (const auto& entry : entries_) {
        if (const auto given =
                entry->feature->on_command(session_command_t{command.command}, command.argument))
            answer = std::max(answer.value_or(peer::command_result_t::done), *given);
    }
    return answer;
}

void feature_set_t::on_command_result(const peer::command_result_t& result) {
    for (const auto& entry : entries_)
        entry->feature->on_command_result(result);
}

void feature_set_t::tell_active(void (session_feature_t::*call)()) {
    for (const auto& entry : entries_) {
        if (entry->is_active)
            call_logged(log_, [&] { ((*entry->feature).*call)(); });
    }
}

} // namespace app
