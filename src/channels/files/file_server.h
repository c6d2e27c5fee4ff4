#pragma once

#include <deque>
#include <map>

#include "channels/files/file_line.h"
#include "channels/files/file_source.h"
#include "channels/files/local_files.h"

namespace app {

// Does for the viewer what he asks in this computer's folders. It belongs to the session's strand, and waits
// for nothing: while a folder is being opened, what is meant for it waits here.
class file_server_t {
public:
    using request_ptr_t = ref_ptr<peer::file_request_t>;
    using op_t = peer::file_request_t::op_t;
    // What needs a transfer of its own, with the folder that is open.
    using on_transfer_t = callable_t<void(const peer::file_request_t&, const folder_t&)>;

    file_server_t(strand_t& strand, file_line_ptr_t line, file_source_t& source, on_transfer_t on_transfer);
    ~file_server_t();

    void take(const request_ptr_t& request);
    void watch(bool on); // the folder that was listed last

private:
    struct listing_t;

    void serve(const request_ptr_t& request);
    void open(const request_ptr_t& request);
    void list(uint32_t request);
    void answer(op_t op, uint32_t request, io_result_t result, const string_t& path = {});

    const log_source_t log_{"file server"};
    const file_line_ptr_t line_;
    file_source_t& source_;
    const on_transfer_t on_transfer_;
    local_files_t files_;
    std::map<uint32_t, file_call_t> calls_; // by their requests
    struct waiting_t {
        request_ptr_t request;
        name_memory_t memory = {};
    };
    std::deque<waiting_t> waiting_;
    uint32_t opening_ = 0; // the newest request for another folder
    bool is_opening_ = false;
    std::shared_ptr<listing_t> listing_;
};

} // namespace app
