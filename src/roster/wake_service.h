#pragma once

#include <deque>

#include "config/setting.h"
#include "feature/service_subject.h"
#include "relay/packets/waking.h"
#include "roster/nearby_records.h"

namespace app {

// This computer's part in wake-on-LAN. The relay network knows how it is woken, and by whom; and it asks
// this computer to wake others near it.
class wake_service_t final : public service_subject_t {
public:
    wake_service_t(service_process_t& process, ipc_record_table_t& table);
    ~wake_service_t() override { fiber_->quit(); }

private:
    FIBER_MSG(changed_msg_t); // a setting
    FIBER_MSG(asked_msg_t);   // by a window

    struct change_t {
        ipc_port_t* window; // null when it has gone
        array_t<uint32_t> removed, added;
    };

    void run();
    void register_all();
    void register_mode();
    void register_group();
    void register_addresses();
    void change_groups();
    result_t change_group(const change_t& change);
    result_t ask(vorlix::device_request_t& request, ref_ptr<vorlix::device_response_t>& answer) const;
    result_t send_group(const array_t<uint32_t>& group) const;

    const log_source_t log_{"wake-on-LAN"};
    const ref_ptr<vorlix::vorlix_client> relay_;
    std::deque<change_t> changes_;
    const ref_ptr<fiber::fiber_t> fiber_;
    const callable_t<void()> on_setting_;
    setting_t<bool> is_on_;
    setting_t<uint32_t> mode_;
    setting_t<string_t> group_;
    setting_t<string_t> known_addresses_; // to the relay, as a digest
};

} // namespace app
