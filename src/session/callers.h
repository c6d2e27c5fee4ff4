#pragma once

#include <algorithm>
#include <cstdint>
#include <set>
#include <vector>

#include "actor/fiber.h"
#include "config/retry_tracker.h"
#include "link/connection.h"

namespace app {

// What callers can't escape by calling again, or on many connections at once. All on the scheduler's thread.
class callers_t {
public:
    // A caller, by what he can't choose: the ID that the relay vouches for, else his address.
    struct key_t {
        explicit key_t(const vorlix::remote_t& remote);
        auto operator<=>(const key_t&) const = default;

        bool has_id;
        uint32_t number;
    };

    bool is_locked_out(key_t caller) const { return tracker(caller).blocked(number(caller)); }
    void failed(key_t caller) { tracker(caller).failed(number(caller)); }
    void succeeded(key_t caller) { tracker(caller).succeeded(number(caller)); }

    // The user at the screen is asked about one connection of each caller, and about ten in all: a stranger
    // could fill the screen with questions.
    static constexpr uint32_t most_questions = 10;
    bool begin_question(key_t caller) {
        return questions_.size() < most_questions && questions_.insert(caller).second;
    }
    void end_question(key_t caller) { questions_.erase(caller); }

    // Who isn't in yet has a place: twenty of them at most, and there are a hundred. When all are taken, a
    // newcomer gets the oldest one of the caller who has the most, and so does who has fewer than he.
    // That session receives a place_lost_msg_t.
    FIBER_MSG(place_lost_msg_t);
    static constexpr size_t most_places = 100;
    static constexpr ptrdiff_t most_places_of_caller = 20;
    bool take_place(key_t caller, ref_ptr<fiber::fiber_t> session);
    void leave_place(const fiber::fiber_t& session) {
        std::erase_if(places_, [&](const place_t& place) { return place.session == &session; });
    }

    uint32_t hosted = 0; // sessions in which others see this computer
    uint32_t viewed = 0; // and those in which its users see others

private:
    struct place_t {
        key_t caller;
        ref_ptr<fiber::fiber_t> session;
    };

    static int32_t number(key_t caller) { return static_cast<int32_t>(caller.number); }
    retry_tracker_t& tracker(key_t caller) { return caller.has_id ? ids_ : addresses_; }
    const retry_tracker_t& tracker(key_t caller) const { return caller.has_id ? ids_ : addresses_; }

    retry_tracker_t ids_, addresses_;
    std::set<key_t> questions_;
    std::vector<place_t> places_; // the oldest first
};

inline callers_t::key_t::key_t(const vorlix::remote_t& remote)
    : has_id(remote.id != 0), number(has_id ? remote.id : remote.address.ipv4().value()) {}

inline bool callers_t::take_place(key_t caller, ref_ptr<fiber::fiber_t> session) {
    const auto count = [this](const key_t& who) {
        return std::ranges::count(places_, who, &place_t::caller);
    };
    const ptrdiff_t own = count(caller);
    if (own >= most_places_of_caller)
        return false;
    if (places_.size() >= most_places) {
        const auto lost = std::ranges::max_element(places_, {}, [&](const place_t& place) {
            return count(place.caller); // of equal ones it finds the first
        });
        if (own > 0 && own + 1 >= count(lost->caller))
            return false; // or they would push each other out with each call
        lost->session->post(make_ref<place_lost_msg_t>());
        places_.erase(lost);
    }
    places_.push_back({caller, std::move(session)});
    return true;
}

} // namespace app
