#pragma once

#include <set>
#include <vector>

#include "actor/wait.h"
#include "config/setting.h"
#include "feature/service_subject.h"
#include "roster/nearby_records.h"

namespace app {

// Asks the relay whom an address names, and has computers switched on that aren't there.
//
// The relay finds somebody near a computer who can wake it, by wake-on-LAN or as a device of the account. It
// doesn't tell what has become of that: so it is asked again and again, once for all windows that wait for
// the same computer.
class address_service_t final : public service_subject_t {
public:
    address_service_t(service_process_t& process, ipc_record_table_t& table);
    ~address_service_t() override { fiber_->quit(); }

    static constexpr uint32_t pause_ms = 5000;
    static constexpr uint32_t max_questions = 250; // of a window, of each kind: a page of an address book

private:
    FIBER_MSG(asked_msg_t);

    struct asker_t {
        ipc_port_t* window;
        uint32_t number;
        friend bool operator==(const asker_t&, const asker_t&) = default;
    };
    struct sleeper_t {
        vorlix::endpoint_t address;
        fiber::deadline_t next; // attempt to wake it
        fiber::deadline_t end;  // then it won't wake up any more
        std::vector<asker_t> askers;
    };

    void on_question(ipc_port_t& window, const ipc::address_question_t& question);
    void look_up(ipc_port_t& window, uint32_t number, const vorlix::endpoint_t& address);

    void add(const asker_t& asker, const vorlix::endpoint_t& address);
    template <class Condition>
    void remove_if(Condition&& condition);
    std::vector<sleeper_t>::iterator find(const vorlix::endpoint_t& address);
    void wake_all();
    std::optional<result_t> wake(const vorlix::endpoint_t& address, vorlix::connect_target_t& who);
    std::optional<result_t> send_wake_request(uint32_t id);

    const ref_ptr<vorlix::vorlix_client> relay_;
    const setting_t<bool> has_wake_on_lan_, has_wake_devices_;
    std::multiset<const ipc_port_t*> looking_up_; // windows, for each question
    std::vector<sleeper_t> sleepers_;
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
