#pragma once

#include "feature/service_process.h"
#include "ipc/record_table.h"

namespace app {

// What the service does for one subject beside all sessions, as the address book or updates. Its constructor
// adds its rows to the table of records. It belongs to the scheduler's thread, and lives as long as the
// service.
class service_subject_t {
public:
    virtual ~service_subject_t() = default;
};

using service_subject_maker_t = std::unique_ptr<service_subject_t> (*)(service_process_t& process,
                                                                       ipc_record_table_t& table);

} // namespace app
