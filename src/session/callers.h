#pragma once

#include <cstdint>
#include <set>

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

    uint32_t hosted = 0; // sessions in which others see this computer
    uint32_t viewed = 0; // and those in which its users see others

private:
    static int32_t number(key_t caller) { return static_cast<int32_t>(caller.number); }
    retry_tracker_t& tracker(key_t caller) { return caller.has_id ? ids_ : addresses_; }
    const retry_tracker_t& tracker(key_t caller) const { return caller.has_id ? ids_ : addresses_; }

    retry_tracker_t ids_, addresses_;
    std::set<key_t> questions_;
};

inline callers_t::key_t::key_t(const vorlix::remote_t& remote)
    : has_id(remote.id != 0), number(has_id ? remote.id : remote.address.ipv4().value()) {}

} // namespace app
