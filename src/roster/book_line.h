#pragma once

#include <map>
#include <vector>

#include "ipc/service_port.h"
#include "roster/records.h"

namespace app {

// How windows ask the relay about address books, through a service that may be killed meanwhile. It belongs
// to their thread, and a process has one.
class book_line_t {
public:
    using request_t = ref_ptr<vorlix::roster_request_t>;
    using answer_t = callable_t<void(result_t, const vorlix::roster_response_t&)>;

    // Somebody has changed these books; none: anything may have changed.
    book_line_t(lasting_sender_t& service, dispatcher_t& ui,
                callable_t<void(const array_t<uint64_t>& books)> changed);

    void set_account(const blob_t& token) { token_ = token; } // for all that is asked from now on

    // The answer comes later, and only once, with a result as ipc::book_answer_t has it. Unless it is dropped
    // before that, by the number that this returns, or the line goes.
    uint32_t ask(const request_t& request, answer_t answer);
    void drop(uint32_t number) { open_.erase(number); }
    static bool is_lost(result_t result) { return result == result_closed || result == result_timeout; }

    void when_there(callable_t<void()> call); // once: the relay can be asked again
    void post(callable_t<void()> call) { service_.post(std::move(call)); }

private:
    void on_answer(const ref_ptr<ipc::book_answer_t>& answer);
    void on_changed(const array_t<uint64_t>& books);

    const callable_t<void(const array_t<uint64_t>&)> changed_;
    blob_t token_;
    uint32_t last_number_ = 0;
    std::map<uint32_t, answer_t> open_;
    std::vector<callable_t<void()>> waiting_;
    service_port_t service_;
};

} // namespace app
