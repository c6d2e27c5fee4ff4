/*
 * Keeps count of what callers do across their connections: failed logins, questions to the user at
 * the screen, and places for those who aren't in yet. All of it hangs on key_t, which compares by
 * ID or address and leaves the certificate out, so a new certificate doesn't make a new caller.
 * The certificate only lifts a lockout for somebody known, and picks the one who loses a place.
 * Sessions take a place first and mark it as waiting afterwards; begin_question() and
 * end_question() belong together.
 */
#include "session/service/callers.h"

#include <algorithm>
#include <tuple>

namespace app {

// `has_id` is declared first and so set first; the other two depend on it.
callers_t::key_t::key_t(const vorlix::remote_t& remote)
    : has_id(remote.id != 0), number(has_id ? remote.id : remote.address.ipv4().value()),
      certificate(has_id ? blob_t() : remote.fingerprint) {}

// Callers with an ID have no certificate here and are never known: their lockout is theirs alone.
bool callers_t::is_known(const key_t& caller) const {
    return !caller.certificate.is_empty() && std::ranges::find(known_, caller.certificate) != known_.end();
}

void callers_t::failed(const key_t& caller) {
    logins_.of(caller).failed(number(caller));
    std::erase(known_, caller.certificate);
}

void callers_t::succeeded(const key_t& caller, retry_tracker_t::time_point_t begin,
                          bool is_by_password_at_once) {
    constexpr size_t most_known = 50;
    logins_.of(caller).succeeded(number(caller), begin);
    if (!is_by_password_at_once || caller.certificate.is_empty())
        return;
    // Taken out and put back at the end, so it is there once and counts as the latest. The 51st
    // pushes out the one that has been quiet longest.
    std::erase(known_, caller.certificate);
    known_.push_back(caller.certificate);
    if (known_.size() > most_known)
        known_.pop_front();
}

result_t callers_t::begin_question(const key_t& caller, uint32_t user_id) {
    if (dismissals_[user_id].of(caller).blocked(number(caller)))
        return tramix_retry_limit_reached;
    // The size is checked first, so a full set takes in nothing. A second question of the same
    // caller fails at insert(), and must not lead to end_question(), which would drop the first
    // one.
    if (questions_.size() >= most_questions || !questions_.insert(caller).second)
        return tramix_user_busy;
    return result_success;
}

std::vector<callers_t::place_t>::iterator callers_t::find_place_for(const key_t& caller) {
    const auto count = [this](const key_t& who) {
        return std::ranges::count(places_, who, &place_t::caller);
    };
    const ptrdiff_t own = count(caller);
    // With 18 places against 20, 19 < 20 holds and the other caller loses one. With 19 it doesn't,
    // as both would then only swap roles. A newcomer with none skips the comparison.
    if (own < most_places_of_caller) {
        const auto lost = std::ranges::max_element(places_, {}, [&](const place_t& place) {
            return count(place.caller); // of equal ones it finds the first
        });
        if (own == 0 || own + 1 < count(lost->caller)) // or they would push each other out with each call
            return lost;
    }
    const auto is_candidate = [&](const place_t& place) {
        return place.is_waiting && place.caller == caller;
    };
    // Compared from left to right, where false is less than true: waiting places of this caller
    // first, then unknown certificates, then the certificate with the most places.
    const auto worth = [&](const place_t& place) {
        const ptrdiff_t places = std::ranges::count_if(places_, [&](const place_t& other) {
            return is_candidate(other) && other.caller.certificate == place.caller.certificate;
        });
        return std::tuple(!is_candidate(place), is_known(place.caller), -places);
    };
    const auto lost = std::ranges::min_element(places_, {}, worth); // of equal ones the first
    // There is a least one even if no place fits, so it is checked again.
    return lost != places_.end() && is_candidate(*lost) ? lost : places_.end();
}

bool callers_t::take_place(const key_t& caller, ref_ptr<fiber::fiber_t> session) {
    const bool has_many = std::ranges::count(places_, caller, &place_t::caller) >= most_places_of_caller;
    if (has_many || places_.size() >= most_places) {
        const auto lost = find_place_for(caller);
        if (lost == places_.end())
            return false;
        // Told before the erasure, which drops this reference to the session.
        lost->session->post(make_ref<place_lost_msg_t>());
        places_.erase(lost);
    }
    places_.push_back({caller, std::move(session)});
    return true;
}

void callers_t::wait_for_answer(const fiber::fiber_t& session) {
    // Only marks a place that is there already, and never takes the mark back.
    for (place_t& place : places_)
        place.is_waiting |= place.session == &session;
}

} // namespace app
