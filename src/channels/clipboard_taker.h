#pragma once

#include <atomic>
#include <deque>
#include <unordered_map>
#include <vector>

#include "channels/copied_files.h"
#include "channels/files/arriving_files.h"
#include "channels/files/file_job.h"

namespace app {

// Fetches what the other computer offers, into a new folder among the user's downloads. What comes whole
// stays there, whatever becomes of the rest.
class clipboard_taker_t final : public file_job_t {
public:
    clipboard_taker_t(uint32_t id, file_line_ptr_t line, uint64_t number, on_change_t on_change);

    uint64_t number() const { return number_; } // of the offer

    // On any thread; each returns at once.
    void take(const ref_ptr<peer::copied_files_t>& list);
    void take(const ref_ptr<peer::copied_file_t>& block);

    // Once it is over: what has come, as desktops copy it.
    const std::string& uris() const { return uris_; }

private:
    struct coming_t {
        coming_t(const arriving_files_t& files, const peer::file_info_t& info)
            : file(files, info), size(info.size) {}

        arriving_file_t file;
        uint64_t size;
        uint32_t blocks = 0;
    };

    void begin() override;
    void go_on(uint32_t /*item*/, file_choice_t /*choice*/, bool /*for_all*/) override {}
    void clean_up(bool is_cancelled) override;

    struct part_t { // of the list
        ref_ptr<peer::copied_files_t> list;
        name_memory_t memory = {};
    };
    void on_list(const std::shared_ptr<const part_t>& part);
    const peer::copied_files_t::item_t* next_item(); // null when there is none yet
    io_result_t make_folder();
    void proceed(); // asks for as much as may be on its way
    io_result_t begin_item(const peer::copied_files_t::item_t& item, uint32_t index);
    void on_block(const peer::copied_file_t& block);
    io_result_t write(coming_t& coming, const peer::copied_file_t& block);
    void end_file(uint32_t key, io_result_t result);

    const file_line_ptr_t line_;
    const uint64_t number_;
    // What the other computer sends unasked takes no memory here.
    std::atomic<bool> is_list_wanted_ = false;
    std::atomic<uint64_t> unwritten_ = 0;

    std::deque<std::shared_ptr<const part_t>> list_;
    uint32_t next_ = 0;       // item of the first part
    uint32_t next_index_ = 0; // and of the whole list
    bool is_listed_ = false;
    std::vector<string_t> tops_; // what was copied itself
    std::optional<arriving_files_t> files_;
    std::unordered_map<uint32_t, coming_t> coming_;
    uint64_t ahead_ = 0; // has been asked for and hasn't come
    io_result_t fatal_ = io_ok;
    std::string uris_;
};

} // namespace app
