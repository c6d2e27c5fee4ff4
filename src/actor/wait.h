#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <vector>

#include "actor/fiber.h"
#include "actor/message.h"

namespace fiber {

// A moment by which a whole piece of work must be done, however many waits it takes.
class deadline_t {
public:
    deadline_t(uint32_t ms = 0) // from now; 0 is never
        : moment_(ms ? clock_t::now() + std::chrono::milliseconds(ms) : clock_t::time_point::max()) {}

    bool is_never() const { return moment_ == clock_t::time_point::max(); }
    uint32_t left() const; // milliseconds, none of them cut off; 0 when it has passed
    auto operator<=>(const deadline_t&) const = default; // the sooner is the lesser, as for std::min()

private:
    using clock_t = std::chrono::steady_clock;
    clock_t::time_point moment_;
};

// How a wait ended: with a message, at its deadline or, with neither of them, because the fiber is to end.
struct received_t {
    ref_ptr<msg_t> message;
    bool timed_out = false;

    template <class Message>
    const Message* as() const& { // null when it is no such message, or none at all
        return message ? msg_cast<Message>(*message) : nullptr;
    }
    template <class Message>
    void as() && = delete; // the message would be gone at once
};

// The one way in which a fiber waits for something in particular. All other messages stay in its queue, in
// their order, for whoever wants them later.
//
//   const auto got = fiber_wait_for<connect_msg_t, error_msg_t>(*socket, deadline);
//   if (!got.message)
//       return got.timed_out ? result_timeout : result_quit;
//   if (const auto* error = got.as<error_msg_t>())
//       return error->result;
//   use(*socket);
received_t fiber_wait_if(const callable_t<bool(const msg_t&)>& is_wanted, deadline_t deadline = {});

template <class... Wanted>
received_t fiber_wait_for(deadline_t deadline = {}) {
    return fiber_wait_if([](const msg_t& message) { return (msg_cast<Wanted>(message) || ...); }, deadline);
}
template <class... Wanted>
received_t fiber_wait_for(const sender_t& sender, deadline_t deadline = {}) {
    return fiber_wait_if([&](const msg_t& message) { return (msg_cast<Wanted>(message, sender) || ...); },
                         deadline);
}

bool fiber_sleep(uint32_t ms); // false when the fiber is to end

// Keeps messages aside for the calling fiber. When the mailbox ends they are back in the queue, in their
// order and in front of those that have come since.
class mailbox_t {
public:
    mailbox_t();
    ~mailbox_t();
    mailbox_t(const mailbox_t&) = delete;
    mailbox_t& operator=(const mailbox_t&) = delete;

    void post(ref_ptr<msg_t> message) { messages_.push_back(std::move(message)); }

private:
    friend class fiber_t;
    fiber_t& fiber_;
    mailbox_t* const outer_;
    std::vector<ref_ptr<msg_t>> messages_;
};

} // namespace fiber
