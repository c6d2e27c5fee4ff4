#pragma once

#include <map>
#include <memory>

#include "ipc/service_port.h"
#include "roster/nearby_records.h"

namespace app {

// What the relay network knows of an ID or an alias, and how a computer is switched on that isn't there. For
// windows, on their thread:
//
//   question_ = addresses.look_up("alice@office", [this](result_t result, const auto& who) { ... });
//   waking_ = addresses.wake("123456789", [this](result_t result, const auto& who) { ... });
//
// The call comes later, and once: unless its object goes before that, and with it the waking.
class addresses_t {
public:
    // Whose address it is, and whether he is there: see who.flags. Without success he has no ID.
    using call_t = callable_t<void(result_t result, const vorlix::connect_target_t& who)>;

    // A process has one, which outlives all questions.
    addresses_t(lasting_sender_t& service, dispatcher_t& ui);

    class question_t {
    public:
        ~question_t() { addresses_.forget(number_); }
        question_t(const question_t&) = delete;
        question_t& operator=(const question_t&) = delete;

    private:
        friend class addresses_t;
        question_t(addresses_t& addresses, uint32_t number) : addresses_(addresses), number_(number) {}
        addresses_t& addresses_;
        const uint32_t number_;
    };
    [[nodiscard]] std::unique_ptr<question_t> look_up(const string_t& address, call_t call) {
        return ask(wish_t::look_up, address, std::move(call));
    }
    // Success comes when the computer is there. That may take minutes, or never happen. Failures are
    //   result_wol_no_device        nobody is there who could switch it on
    //   result_wol_not_supported    it doesn't let itself be switched on, or not by this computer
    // and those of look_up().
    [[nodiscard]] std::unique_ptr<question_t> wake(const string_t& address, call_t call) {
        return ask(wish_t::wake, address, std::move(call));
    }

private:
    using wish_t = ipc::address_question_t::wish_t;

    struct open_t {
        ipc::address_question_t record;
        call_t call;
    };
    std::unique_ptr<question_t> ask(wish_t wish, const string_t& address, call_t call);
    void forget(uint32_t number);

    std::map<uint32_t, open_t> open_;
    uint32_t last_number_ = 0;
    service_port_t service_;
};
using waking_t = addresses_t::question_t;

} // namespace app
