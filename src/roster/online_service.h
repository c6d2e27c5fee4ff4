#pragma once

#include <unordered_map>
#include <vector>

#include "actor/timer.h"
#include "config/setting.h"
#include "feature/service_subject.h"
#include "roster/records.h"

namespace app {

// Asks the relay who is online, for all windows at once, and for as long as any of them wants to know.
class online_service_t final : public service_subject_t {
public:
    online_service_t(service_process_t& process, ipc_record_table_t& table);
    ~online_service_t() override;

    static constexpr uint32_t pause_ms = 14000; // so that 15 seconds later, everybody knows
    static constexpr uint32_t max_watches = 64; // of a window
    static constexpr uint32_t max_ids = 10000;  // in each, and in a question, which is one frame

private:
    FIBER_MSG(changed_msg_t); // the watches, or the setting

    struct watch_t {
        ipc_port_t* window;
        uint32_t number;
        array_t<uint32_t> ids;
        bool is_told = false; // of them all
    };
    struct question_t {
        uint32_t id;
        array_t<uint32_t> ids;
    };

    void on_watch(ipc_port_t& window, const ipc::watch_states_t& wanted);
    void run();
    void ask();
    void finish(uint32_t id, const ref_ptr<vorlix::online_status_response_t>& answer); // null: there is none
    void tell(watch_t& watch) const;                                                   // if all is known
    void tell_new();

    const log_source_t log_{"online states"};
    const ref_ptr<vorlix::vorlix_client> relay_;
    std::vector<watch_t> watches_;
    std::vector<question_t> questions_; // without an answer yet
    std::unordered_map<uint32_t, vorlix::online_state_t>
        known_; // by these, and by those before in this pause
    fiber::timer_t pause_{false};
    ref_ptr<fiber::fiber_t> fiber_;
    setting_t<bool> is_wanted_;
};

} // namespace app
