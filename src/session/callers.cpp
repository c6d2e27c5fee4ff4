#include "session/callers.h"

#include <algorithm>

#include "base/system/clocks.h"

namespace app {

callers_t::key_t::key_t(const vorlix::remote_t& remote)
    : has_id(remote.id != 0), number(has_id ? remote.id : remote.address.ipv4().value()) {}

bool callers_t::use_code(const string_t& code) {
    constexpr uint64_t lifetime_ms = 120000; // a code is right for 90 seconds
    const uint64_t now = monotonic_ms();
    std::erase_if(used_codes_, [&](const used_code_t& used) { return now - used.time_ms > lifetime_ms; });
    if (std::ranges::find(used_codes_, code, &used_code_t::code) != used_codes_.end())
        return false;
    used_codes_.push_back({code, now});
    return true;
}

result_t callers_t::begin_question(key_t caller) {
    if (dismissals_.of(caller).blocked(number(caller)))
        return tramix_retry_limit_reached;
    if (questions_.size() >= most_questions || !questions_.insert(caller).second)
        return tramix_user_busy;
    return result_success;
}

std::vector<callers_t::place_t>::iterator callers_t::find_place_for(key_t caller) {
    const auto count = [this](const key_t& who) {
        return std::ranges::count(places_, who, &place_t::caller);
    };
    const ptrdiff_t own = count(caller);
    if (own < most_places_of_caller) {
        const auto lost = std::ranges::max_element(places_, {}, [&](const place_t& place) {
            return count(place.caller); // of equal ones it finds the first
        });
        if (own == 0 || own + 1 < count(lost->caller)) // or they would push each other out with each call
            return lost;
    }
    return std::ranges::find_if(
        places_, [&](const place_t& place) { return place.is_waiting && place.caller == caller; });
}

bool callers_t::take_place(key_t caller, ref_ptr<fiber::fiber_t> session) {
    const bool has_many = std::ranges::count(places_, caller, &place_t::caller) >= most_places_of_caller;
    if (has_many || places_.size() >= most_places) {
        const auto lost = find_place_for(caller);
        if (lost == places_.end())
            return false;
        lost->session->post(make_ref<place_lost_msg_t>());
        places_.erase(lost);
    }
    places_.push_back({caller, std::move(session)});
    return true;
}

void callers_t::wait_for_answer(const fiber::fiber_t& session) {
    for (place_t& place : places_)
        place.is_waiting |= place.session == &session;
}

} // namespace app
