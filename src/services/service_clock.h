#pragma once

#include "feature/service_subject.h"

// The time by which the service judges codes of the second factor, for the window in which one is tried.

namespace ipc {

using namespace base;

struct time_request_t : packet_class_t<time_request_t, 87, 0> {
    uint32_t number = 0; // which the answer repeats

    void fields(record_io_t& io) override { io.u32(number); }
};
struct service_time_t : packet_class_t<service_time_t, 88, 0> {
    uint32_t number = 0;
    uint64_t ms = 0; // since 1970

    void fields(record_io_t& io) override { io.u32(number).u64(ms); }
};

} // namespace ipc

namespace app {

class service_clock_t final : public service_subject_t {
public:
    service_clock_t(service_process_t& process, ipc_record_table_t& table) {
        table.serve<ipc::time_request_t>(ipc_sender_t::anybody,
                                         [&process](ipc_port_t& from, const ipc::time_request_t& request) {
                                             ipc::service_time_t answer;
                                             answer.number = request.number;
                                             answer.ms = process.node().client()->time_us() / 1000;
                                             from.send(answer);
                                         });
    }
};

} // namespace app
