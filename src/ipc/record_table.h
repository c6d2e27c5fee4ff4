#pragma once

#include <array>
#include <vector>

#include "ipc/ipc_service.h"

namespace app {

// What processes can ask of the service: a row for each record, with who may send it and what follows.
//
//   table.serve<ipc::book_request_t>(ipc_sender_t::anybody, {this, &books_t::on_request});
//   table.on_gone([this](const ipc_port_t& process) { forget(process); });
//
// All of it belongs to the scheduler's thread. Each call runs on the fiber of the process that asks, and may
// wait: only the next records of the same process wait with it. The table outlives no row's owner.
class ipc_record_table_t {
public:
    template <class Record>
    void serve(ipc_sender_t who, callable_t<void(ipc_port_t& from, const Record& record)> call) {
        row_t& row = rows_[Record::packet_info.type];
        if (row.call)
            return refuse(Record::packet_info.type);
        row = {who,
               [](prot_registry_t& records) { records.add<Record>(); },
               [call = std::move(call)](ipc_port_t& from, const packet_t& record) {
                   if (record.is<Record>())
                       call(from, static_cast<const Record&>(record));
               }};
    }
    void on_come(callable_t<void(const ipc_port_t& process)> call) { on_come_.push_back(std::move(call)); }
    void on_gone(callable_t<void(const ipc_port_t& process)> call) { on_gone_.push_back(std::move(call)); }

    // For the service.
    void add_classes(prot_registry_t& records) const;
    void handle(const ipc_service_t& processes, ipc_port_t& from, const packet_t& record) const;
    void tell_come(const ipc_port_t& process) const;
    void tell_gone(const ipc_port_t& process) const;

private:
    struct row_t {
        ipc_sender_t who = ipc_sender_t::root;
        void (*add_class)(prot_registry_t&) = nullptr;
        callable_t<void(ipc_port_t& from, const packet_t& record)> call = {};
    };
    void refuse(uint8_t type) const;

    const log_source_t log_{"ipc table"};
    std::array<row_t, 256> rows_;
    std::vector<callable_t<void(const ipc_port_t&)>> on_come_, on_gone_;
};

} // namespace app
