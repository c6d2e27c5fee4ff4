#pragma once

#include <deque>

#include "feature/service_subject.h"

// What a window asks the service about this computer's own alias.
namespace ipc {

using namespace base;

// For the relay. A computer gets only one.
struct choose_alias_t : packet_class_t<choose_alias_t, 47, 0> {
    string_t alias;

    void fields(record_io_t& io) override { io.string(alias); }
};
struct alias_chosen_t : packet_class_t<alias_chosen_t, 48, 0> {
    // The relay's, or why it hasn't got the request: result_relay_offline, result_disabled for who may not
    // choose, or result_limit_exceeded for who asks too much. With result_timeout and result_closed, nobody
    // knows what it has done.
    result_t result;
    string_t alias; // that this computer has now, whole; "" for none

    void fields(record_io_t& io) override { io.result(result).string(alias); }
};

} // namespace ipc

namespace app {

// Has the relay give this computer the alias that a user chooses.
class alias_service_t final : public service_subject_t {
public:
    alias_service_t(service_process_t& process, ipc_record_table_t& table);
    ~alias_service_t() override { fiber_->quit(); }

private:
    FIBER_MSG(asked_msg_t);

    struct wish_t {
        ipc_port_t* window;
        string_t alias;
    };
    void run(); // one wish at a time, since the first that comes true is the last
    result_t choose(const string_t& alias);

    const ref_ptr<vorlix::vorlix_client> relay_;
    std::deque<wish_t> wishes_; // the first is at the relay
    const ref_ptr<fiber::fiber_t> fiber_;
};

} // namespace app
