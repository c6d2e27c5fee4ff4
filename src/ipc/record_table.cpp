/*
 * Carries out what the rows of the table say. The service first has the classes of all served
 * records registered, then passes each record that comes to handle(), which finds the row by the
 * record's type. Those who asked to hear of processes are called in the order in which they
 * registered.
 */
#include "ipc/record_table.h"

#include "base/errors/call_logged.h"

namespace app {

void ipc_record_table_t::refuse(uint8_t type) const {
    log_write_l1(log_, "two subjects serve records of type %u", type);
}

void ipc_record_table_t::add_classes(prot_registry_t& records) const {
    for (const row_t& row : rows_) {
        if (row.add_class)
            row.add_class(records);
    }
}

void ipc_record_table_t::handle(const ipc_service_t& processes, ipc_port_t& from,
                                const packet_t& record) const {
    const row_t& row = rows_[record.type()];
    log_write_l7(log_, "%S sends a record of type %u", from.process().to_string(), record.type());
    // A type that nobody serves has no call and ends up with the forbidden ones: logged, and
    // otherwise ignored.
    if (row.call && processes.may_send(from.process(), row.who))
        call_logged(log_, [&] { row.call(from, record); });
    else
        log_write_l5(log_, "%S may not send a record of type %u", from.process().to_string(), record.type());
}

void ipc_record_table_t::tell_come(const ipc_port_t& process) const {
    for (const auto& call : on_come_)
        call_logged(log_, [&] { call(process); });
}

void ipc_record_table_t::tell_gone(const ipc_port_t& process) const {
    for (const auto& call : on_gone_)
        call_logged(log_, [&] { call(process); });
}

} // namespace app
