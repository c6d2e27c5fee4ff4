#pragma once

#include <deque>
#include <set>

#include "actor/timer.h"
#include "base/processes/login_session.h"
#include "feature/service_subject.h"
#include "roster/records.h"

namespace app {

// Carries what windows ask about address books to the relay, and its answers back. No request waits for
// another's answer. It also tells windows what others have changed.
//
// The relay keeps books for an account, or for the computer, whose users share them. But while somebody sits
// at its screen they are his alone.
class book_service_t final : public service_subject_t {
public:
    book_service_t(service_process_t& process, ipc_record_table_t& table);
    ~book_service_t() override;

    static constexpr uint32_t patience_ms = 20000;  // with a relay that doesn't answer
    static constexpr uint32_t max_questions = 1000; // of a window, without an answer yet

    // Whether the computer's own books, and all that its users share at the relay, are this window's user's.
    static bool may_use_own_books(const ipc_service_t& processes, const ipc_port_t& window);

private:
    FIBER_MSG(asked_msg_t);
    FIBER_MSG(login_msg_t); // another user sits at the screen

    struct question_t {
        ipc_port_t* window; // null when it has gone
        uint32_t number;
        bool is_allowed;
        blob_t token;
        ref_ptr<vorlix::roster_request_t> request;
        uint32_t id = 0; // of the request at the relay
        fiber::deadline_t end = patience_ms;
    };

    void run();
    void send_new();
    void answer(const question_t& question, result_t result, ref_ptr<packet_t> response = {});
    void finish(uint32_t id, result_t result, const ref_ptr<packet_t>& response = {});
    void tell(const array_t<uint64_t>& books, const ipc_port_t* changed_by = nullptr) const;

    service_process_t& process_;
    const ref_ptr<vorlix::vorlix_client> relay_;
    std::set<ipc_port_t*> windows_; // that have asked
    std::deque<question_t> new_, sent_;
    fiber::timer_t patience_{false};
    ref_ptr<fiber::fiber_t> fiber_;
    std::optional<login_session_observer_t> login_observer_;
};

} // namespace app
