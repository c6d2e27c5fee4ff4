#pragma once

#include <deque>

#include "base/threads/msg_port.h"
#include "channels/files/file_system.h"
#include "channels/files/folders.h"

namespace app {

// This computer's files. It needs no session, and starts in the home folder. What hangs, as a network's disk
// may, holds up only the call that waits for it.
class local_files_t final : public file_system_t {
public:
    explicit local_files_t(dispatcher_t& home); // where it is called, and answers
    ~local_files_t() override;

    file_call_t open(const string_t& path, on_folder_t then) override;
    file_call_t open_place(file_place_t place, on_folder_t then) override;
    file_call_t list(const string_t& pattern, on_news_t tell) override;
    file_call_t make_folder(const string_t& name, on_result_t then) override;
    file_call_t rename(const string_t& old_name, const string_t& new_name, on_result_t then) override;
    file_call_t measure(const array_t<string_t>& names, on_sum_t tell) override;

    const folder_t& folder() const { return folder_; } // the open one

private:
    struct listing_t;

    file_call_t open_found(const callable_t<io_result_t(folder_t&)>& find, on_folder_t then);

    folder_t folder_;
    uint32_t opened_ = 0; // the number of the newest open()
    std::weak_ptr<listing_t> listing_;
    const std::shared_ptr<msg_port_t> port_; // that disk threads answer through
};

} // namespace app
