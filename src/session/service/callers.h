#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "actor/fiber.h"
#include "base/errors/result.h"
#include "config/retry_tracker.h"
#include "link/connection.h"

namespace app {

// What callers can't escape by calling again, or on many connections at once. All on the scheduler's thread.
class callers_t {
public:
    // A caller, by what he can't choose: the ID that the relay vouches for, else his address. There, his
    // certificate tells him from others behind the same router, but anybody can have many.
    struct key_t {
        explicit key_t(const vorlix::remote_t& remote);
        auto operator<=>(const key_t& other) const {
            return std::pair(has_id, number) <=> std::pair(other.has_id, other.number);
        }
        bool operator==(const key_t& other) const { return *this <=> other == 0; }

        bool has_id;
        uint32_t number;
        blob_t certificate; // none with an ID
    };

    // Wrong passwords and codes. A success forgives what has failed before its connection began. Whoever has
    // proven a password at once isn't locked out by others at his address, until he fails himself.
    bool is_locked_out(const key_t& caller) const {
        return logins_.of(caller).blocked(number(caller)) && !is_known(caller);
    }
    void failed(const key_t& caller);
    void succeeded(const key_t& caller, retry_tracker_t::time_point_t begin, bool is_by_password_at_once);

    // The user at the screen is asked about one connection of each caller, and about ten in all: a stranger
    // could fill the screen with questions. When he has dismissed one, he has his peace for a while: the
    // longer, the more often he has done so since he last let that caller in. That is his word alone: the
    // next user is asked. Whoever knows a password needs no question, and isn't kept out by those of others.
    static constexpr uint32_t most_questions = 10;
    result_t begin_question(const key_t& caller, uint32_t user_id); // or why there is none
    void end_question(const key_t& caller) { questions_.erase(caller); }
    void dismissed(const key_t& caller, uint32_t user_id) {
        dismissals_[user_id].of(caller).failed(number(caller));
    }
    void accepted(const key_t& caller, uint32_t user_id) { // by that user
        dismissals_[user_id].of(caller).succeeded(number(caller));
    }

    // Who isn't in yet has a place: twenty of them at most, and there are a hundred. When all are taken, a
    // newcomer gets the oldest one of the caller who has the most, and so does who has fewer than he; else
    // one of those at his own address that wait for an answer, as another computer behind the same router:
    // the oldest of the certificate that has the most, and of one that has been in before only if there is no
    // other. That session receives a place_lost_msg_t.
    FIBER_MSG(place_lost_msg_t);
    static constexpr size_t most_places = 100;
    static constexpr ptrdiff_t most_places_of_caller = 20;
    bool take_place(const key_t& caller, ref_ptr<fiber::fiber_t> session);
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

        retry_tracker_t& of(const key_t& caller) { return caller.has_id ? ids : addresses; }
        const retry_tracker_t& of(const key_t& caller) const { return caller.has_id ? ids : addresses; }
    };

    static int32_t number(const key_t& caller) { return static_cast<int32_t>(caller.number); }
    bool is_known(const key_t& caller) const;
    std::vector<place_t>::iterator find_place_for(const key_t& caller);

    trackers_t logins_;
    std::map<uint32_t, trackers_t> dismissals_; // by the users who were asked
    std::deque<blob_t> known_;                  // certificates. Each is one more guess for who has it
    std::set<key_t> questions_;
    std::vector<place_t> places_; // the oldest first
};

} // namespace app
