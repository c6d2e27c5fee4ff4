#pragma once

#include <vector>

#include "actor/fiber.h"
#include "actor/wait.h"
#include "feature/service_subject.h"
#include "services/client_events.h"
#include "services/message_records.h"

namespace app {

// Carries windows' questions about messages to the relay, and its answers back; tells one window of each user
// of news; and opens the window of messages at the screen when there is some for it.
class message_service_t final : public service_subject_t {
public:
    message_service_t(service_process_t& process, ipc_record_table_t& table);
    ~message_service_t() override { fiber_->quit(); }

    static constexpr uint32_t max_questions = 64; // of a window, without an answer yet
    static constexpr uint32_t max_picture = 4 << 20;

private:
    FIBER_MSG(asked_msg_t, (ref_ptr<ipc_port_t>, window), (ref_ptr<vorlix::account_request_t>, request));

    struct question_t {
        uint32_t id; // of the request at the relay
        ref_ptr<ipc_port_t> window;
        uint32_t channel;
    };

    void run();
    void finish(uint32_t id, result_t result, const ref_ptr<vorlix::account_response_t>& response);
    void tell(uint32_t channel);
    void open_window() const;

    const log_source_t log_{"message service"};
    service_process_t& process_;
    const ref_ptr<vorlix::vorlix_client> relay_;
    std::vector<question_t> questions_;
    static constexpr uint32_t window_pause_ms = 10000;
    fiber::deadline_t next_window_ = 1;
    client_event_reporter_t events_;
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
