#pragma once

#include <deque>
#include <unordered_map>

#include "channels/files/arriving_files.h"
#include "channels/files/file_job.h"

namespace app {

// What a walk has found: millions of files, in little memory.
struct found_files_t {
    explicit found_files_t(const peer::file_infos_t& infos);

    blob_t packed;
    name_memory_t memory; // for that
    uint32_t files = 0, folders = 0;
    uint64_t bytes = 0; // in the files
    std::optional<peer::file_info_t> first, last;
};

class info_queue_t { // first in, first out
public:
    using part_t = std::shared_ptr<const found_files_t>;

    void push(part_t part) { parts_.push_back(std::move(part)); }
    const peer::file_info_t* front(); // null when it is empty
    void pop() { front_.reset(); }

private:
    std::deque<part_t> parts_;
    uint32_t position_ = 0; // in the first one
    std::optional<peer::file_info_t> front_;
};

// How much is asked for ahead: as much as has come in the last second. So a long way is always filled, and a
// thin line isn't blocked for long.
class ask_ahead_t {
public:
    void note(uint64_t bytes, uint64_t now_ms);
    uint64_t limit() const;

private:
    uint64_t second_ = 0;
    uint64_t now_ = 0, last_ = 0; // in this second and the last one
};

// Copies what has been chosen in the other computer's folder into one of this.
//
//   walk >  < walked, in parts          each file or folder is made in this order
//   read >  read >  read >  < block     blocks of one file after the other, without waiting for each
//
// What an earlier try has brought is compared by digests, and only what is missing travels.
class fetch_job_t final : public file_job_t {
public:
    struct order_t {
        file_line_ptr_t line;
        uint32_t request = 0; // the number of all that it asks
        folder_t to;
        array_t<string_t> names; // sorted
    };
    fetch_job_t(uint32_t id, order_t order, on_change_t on_change);

    const order_t& order() const { return order_; }
    void take(const ref_ptr<peer::file_request_t>& answer); // on any thread

private:
    // The smaller one fits into 64 KB with its record. Large files cost less work in fewer blocks.
    static constexpr uint32_t small_block = 61439, large_block = 1 << 18;
    static constexpr uint64_t large_file = 16 << 20;
    static uint32_t block_of(const peer::file_info_t& info) {
        return info.size < large_file ? small_block : large_block;
    }

    struct coming_t {
        coming_t(const arriving_files_t& files, const peer::file_info_t& its_info, bool may_replace)
            : info(its_info), block(block_of(its_info)), file(files, its_info), replaces(may_replace) {}

        peer::file_info_t info;
        uint32_t block; // their size
        arriving_file_t file;
        bool replaces;
        bool is_there = false;   // by its size and time; then all of it is compared first
        uint64_t kept = 0;       // so much is compared first
        uint64_t asked = 0;      // up to there
        uint64_t come = 0;       // and so much has come, or was there
        uint64_t position = 0;   // where the other computer reads next, once all has been answered
        uint32_t length = block; // that is asked for each time
        uint32_t unanswered = 0;
        uint32_t tries = 1;
        // Anew: first the other computer has to come back to the file's beginning.
        enum { comes, begins_anew, is_over } state = comes;
    };

    static uint64_t cost_of(const peer::file_info_t& info); // of each of its blocks

    void begin() override;
    void go_on(uint32_t item, file_choice_t choice, bool for_all) override;
    void clean_up(bool is_cancelled) override;

    void on_found(const info_queue_t::part_t& part, io_result_t result);
    void on_block(const peer::file_request_t& answer);

    void proceed();    // asks for what there is room for
    bool begin_next(); // false when there is none, or it waits for an answer
    bool is_chosen(const peer::file_info_t& info) const;
    bool begin_folder(const peer::file_info_t& info);
    bool begin_file(const peer::file_info_t& info);
    void ask_about(const peer::file_info_t& info, peer::file_info_t there);
    bool has_begun(const peer::file_info_t& info, io_result_t result); // or fails
    void skip(const peer::file_info_t& info);
    void ask_for(coming_t& file);
    bool is_asked(const coming_t& file) const;

    io_result_t take_block(coming_t& file, const peer::file_request_t& answer);
    io_result_t open_when_free(arriving_file_t& file);
    void begin_anew(coming_t& file);
    void rewind(coming_t& file);
    void end_file(coming_t& file, io_result_t result);

    const order_t order_;
    std::optional<arriving_files_t> files_;
    // What the other computer sends unasked takes no memory here.
    std::atomic<uint32_t> awaited_ = 0; // blocks

    info_queue_t found_;
    bool is_walked_ = false;
    io_result_t walk_result_ = io_ok;
    io_result_t fatal_ = io_ok; // ends the job
    std::string skipped_;       // the folder whose content isn't wanted, with a "/"
    bool is_skipped_done_ = false;

    std::optional<file_choice_t> answer_;                      // for the first one in the queue
    std::optional<file_choice_t> file_choice_, folder_choice_; // for all

    std::unordered_map<uint32_t, coming_t> coming_;
    std::deque<uint32_t> asking_; // files of which more has to be asked for
    uint64_t ahead_ = 0;          // has been asked for and hasn't come
    ask_ahead_t speed_;
    uint32_t waited_ms_ = 0; // for files that others were writing
};

} // namespace app
