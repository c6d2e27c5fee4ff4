#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "actor/fiber.h"
#include "base/errors/result.h"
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

    // Wrong passwords and codes. A success forgives what has failed before its connection began.
    bool is_locked_out(key_t caller) const { return logins_.of(caller).blocked(number(caller)); }
    void failed(key_t caller) { logins_.of(caller).failed(number(caller)); }
    void succeeded(key_t caller, retry_tracker_t::time_point_t begin) {
        logins_.of(caller).succeeded(number(caller), begin);
    }
    bool use_code(const string_t& code); // of the second factor: each is good once

    // The user at the screen is asked about one connection of each caller, and about ten in all: a stranger
    // could fill the screen with questions. When he has dismissed one, he has his peace for a while. Whoever
    // knows a password needs no question, and isn't kept out by those of others.
    static constexpr uint32_t most_questions = 10;
    result_t begin_question(key_t caller); // or why there is none
    void end_question(key_t caller) { questions_.erase(caller); }
    void dismissed(key_t caller) { dismissals_.of(caller).failed(number(caller)); }

    // Who isn't in yet has a place: twenty of them at most, and there are a hundred. When all are taken, a
    // newcomer gets the oldest one of the caller who has the most, and so does who has fewer than he; else
    // the oldest of those at his own address that wait for an answer, as another computer behind the same
    // router. That session receives a place_lost_msg_t.
    FIBER_MSG(place_lost_msg_t);
    static constexpr size_t most_places = 100;
    static constexpr ptrdiff_t most_places_of_caller = 20;
    bool take_place(key_t caller, ref_ptr<fiber::fiber_t> session);
    void wait_for_answer(const fiber::fiber_t& session); // of a user, here or there
    void leave_place(const fiber::fiber_t& session) {
        std::erase_if(places_, [&](const place_t& place) { return place.session == &session; });
    }

    uint32_t hosted = 0; // sessions in which others see this computer
    uint32_t viewed = 0; // and those in which its users see others

private:
    struct place_t {
        key_t caller;
        ref_ptr<fiber::fiber_t> session;
        bool is_waiting = false;
    };
    struct trackers_t {
        retry_tracker_t ids, addresses;

        retry_tracker_t& of(key_t caller) { return caller.has_id ? ids : addresses; }
        const retry_tracker_t& of(key_t caller) const { return caller.has_id ? ids : addresses; }
    };
    struct used_code_t {
        string_t code;
        uint64_t time_ms;
    };

    static int32_t number(key_t caller) { return static_cast<int32_t>(caller.number); }
    std::vector<place_t>::iterator find_place_for(key_t caller);

    trackers_t logins_, dismissals_;
    std::vector<used_code_t> used_codes_;
    std::set<key_t> questions_;
    std::vector<place_t> places_; // the oldest first
};

} // namespace app
