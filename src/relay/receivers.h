#pragma once

#include <cstdint>
#include <map>

#include "actor/fiber.h"
#include "base/names.h"

namespace vorlix {

// Who gets the data of which session. All connections share this table, since a session may change from one
// to another. A fiber enters itself for as long as it lives there:
//
//   const receivers_t::entry_t own(receivers);
//   call(own.number());
class receivers_t {
public:
    class entry_t {
    public:
        explicit entry_t(receivers_t& table); // for the calling fiber
        ~entry_t() { table_.fibers_.erase(number_); }
        entry_t(const entry_t&) = delete;
        entry_t& operator=(const entry_t&) = delete;

        uint16_t number() const { return number_; }

    private:
        receivers_t& table_;
        const uint16_t number_;
    };

    ref_ptr<fiber::fiber_t> find(uint16_t number) const; // none when nobody has it
    void forget(const fiber::sender_t& connection);      // what it has sent isn't received any more

private:
    uint16_t take_number();

    uint16_t next_ = 0; // an old number isn't given again soon: data for it may be on their way
    std::map<uint16_t, ref_ptr<fiber::fiber_t>> fibers_;
};

} // namespace vorlix
