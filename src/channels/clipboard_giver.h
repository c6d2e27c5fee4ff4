#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

#include "base/threads/disk_thread.h"
#include "channels/copied_files.h"
#include "channels/files/file_line.h"
#include "channels/files/file_walk.h"
#include "channels/files/leaving_file.h"

namespace app {

// Lets the other computer have files that were copied here: what is on the list that it gets first, one file
// after the other. Any thread may call it, and it returns at once.
class clipboard_giver_t : public std::enable_shared_from_this<clipboard_giver_t> {
public:
    clipboard_giver_t(file_line_ptr_t line, uint64_t number, std::vector<std::string> paths);

    uint64_t number() const { return number_; } // of the offer
    bool is_idle() const { return !is_listing_ && !is_busy_; }
    void list(bool in_parts);
    void take(const peer::copied_file_request_t& request);
    void take(const peer::copied_file_t& answer); // how much is written there, or that it isn't wanted
    void go_on();                                 // the line has room again

private:
    struct top_t { // one of the things that were copied
        std::string path;
        std::string name; // as the other computer gets it
        bool is_folder = false;
    };
    struct wanted_t {
        uint32_t key;
        std::string path; // as the list has it
        uint64_t size;
        leaving_file_t file = {};
        uint64_t position = 0;
        uint32_t sent = 0, written = 0; // blocks
    };

    template <class Call>
    bool post(Call call);

    // On the thread that waits for disks
    void walk(bool in_parts);
    bool add(peer::copied_files_t& list, const std::string& path, const peer::file_info_t& info);
    bool add_content(peer::copied_files_t& list, const top_t& top);
    io_result_t open(wanted_t& wanted) const;
    io_result_t read(wanted_t& wanted, blob_t& bytes) const;
    void send_blocks();

    const log_source_t log_{"clipboard giver"};
    const file_line_ptr_t line_;
    const uint64_t number_;
    const std::vector<std::string> copied_;
    std::atomic<bool> is_listing_ = false;
    std::atomic<bool> is_busy_ = false; // with files
    std::atomic<uint32_t> waiting_ = 0; // calls

    std::vector<top_t> tops_;
    std::unique_ptr<path_tree_t> paths_; // of the list
    std::vector<uint64_t> sizes_;
    size_t list_size_ = 0; // on the wire, about
    bool is_in_parts_ = false;
    std::deque<wanted_t> wanted_;
    disk_thread_t disk_{disk_thread_t::rest_t::ends_thread};
};

} // namespace app
