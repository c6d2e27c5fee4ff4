#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/errors/io_result.h"
#include "protocol/peer/records.h"

// What two computers say to each other about files. Each may ask the other one, but a viewer answers only
// what belongs to his own uploads.
namespace peer {

// One file or folder, as the other computer or this one describes it.
struct file_info_t {
    enum kind_t : uint32_t { // none of those from `folder` to `socket`: a file
        folder = 0x2,
        unreadable = 0x8, // by its mode, for the user there
        hidden = 0x10,
        link = 0x40, // one that leads nowhere, or around in a circle. Others are what they lead to
        block_device = 0x80,
        character_device = 0x100,
        fifo = 0x200,
        socket = 0x400,
        has_mode = 0x800000,
    };
    enum present_t : uint32_t {
        basic = 0x7,
        has_spare_a = 0x8,
        has_ctime = 0x10,
        has_atime = 0x20,
        has_mtime = 0x40,
        has_size = 0x80,
        has_id = 0x100,
        has_spare_d = 0x200,
        has_spare_c = 0x400,
        has_spare_b = 0x800,
    };
    static constexpr uint32_t no_id = UINT32_MAX;

    string_t path; // in a listing, its name; else from the folder in which it was chosen
    uint32_t present = 0;
    uint32_t kind = 0;
    uint64_t size = 0;
    uint64_t ctime = 0, atime = 0, mtime = 0; // microseconds since 1970
    uint32_t id = no_id;                      // by which the other computer knows it
    uint64_t spare_b = 0;                     // nothing uses these
    uint8_t spare_a = 0, spare_c = 0, spare_d = 0;

    char_view_t name() const;
    bool is_folder() const { return kind & folder; }
    bool is_file() const {
        return !(kind & (folder | link | block_device | character_device | fifo | socket));
    }
    bool is_hidden() const { return kind & hidden; }
    std::optional<uint32_t> mode() const; // as of chmod(), without set-user-ID
    void set_mode(uint32_t mode);
    void set_id(uint32_t its_id);

    void fields(record_io_t& io);
};
using file_infos_t = std::vector<file_info_t>;

// A copy or a deletion, and how far it is. It says what happens to the computer that shows it: what is
// received here is listed as sent there.
struct transfer_t {
    enum class kind_t : uint32_t {
        none,
        receive,
        send,
        remove,
        clipboard
    }; // the last: what was copied there
    enum class state_t : uint8_t {
        none,
        walking, // what has been chosen, to find all that is in it
        running,
        asking, // about `question`, whether to replace `target`, merge with it, or delete it
        done,
        failed, // or some of it has
        cancelled,
    };

    uint32_t id = 0;
    kind_t kind = kind_t::none;
    state_t state = state_t::none;
    uint64_t total_bytes = 0, done_bytes = 0;
    uint32_t files = 0, folders = 0; // they grow while it is walked
    uint32_t done_items = 0, failed_items = 0;
    uint32_t elapsed_ms = 0; // without the time of questions
    uint32_t error = io_ok;  // io_result_t, for which it has ended
    std::optional<file_info_t> question, target;
    std::optional<file_info_t> first, last; // of all items; no last one where there is only one
    string_t destination;                   // it doesn't travel

    void cut_paths(); // they are only shown
    bool is_over() const { return state >= state_t::done; }
    double progress() const; // from 0 to 1
    double bytes_per_second() const;

    void fields(record_io_t& io);
};

// Questions about files, and their answers. How a copy goes by them, fetch_job_t shows.
struct file_request_t : record_class_t<file_request_t, 40, 5> {
    enum class op_t : uint8_t {
        list = 2, // the open folder
        listed,
        open,
        opened,
        where,
        is_at,
        walk, // what has these names in the open folder, and all that is in it
        walked,
        read, // the next block of a file that was found so
        block,
        cancel, // a request, or what belongs to a walk
        copy,   // from the asking computer's folder into the open one
        remove,
        make_folder,
        folder_made,
        rename,
        renamed,
        open_place,
    };
    enum flags_t : uint8_t { digest = 2 }; // instead of the bytes, their MD5

    static constexpr uint8_t data_channel = 8;

    uint8_t sequence = 0;
    op_t op{};
    uint32_t request = 0; // an answer has the number of its request
    uint32_t result = io_ok;
    string_t path, new_name;
    array_t<string_t> names;
    file_infos_t infos;
    uint32_t file = 0;
    uint32_t length = 0; // at most
    uint64_t offset = 0; // behind the block
    uint8_t flags = 0;
    blob_t data;
    uint32_t place = 0;

    file_request_t() = default;
    explicit file_request_t(op_t its_op, uint32_t its_request = 0, uint32_t its_result = io_ok)
        : op(its_op), request(its_request), result(its_result) {}

    // So nothing else about files waits behind their content.
    uint8_t channel() const override { return op == op_t::block ? data_channel : 5; }
    void fields(record_io_t& io) override;

private:
    uint8_t* sub_id_field() override { return &sequence; }
};

// What is told without being asked, and what is said to running transfers.
struct file_notice_t : record_class_t<file_notice_t, 41, 5> {
    enum class op_t : uint8_t {
        transfer,
        answer, // to what a copy asks
        watch,  // the open folder
        unwatch,
        changed,
        cancel,
        decide,      // what a deletion asks
        takes_parts, // the sender understands long lists that come in several answers
    };

    uint8_t sequence = 0;
    op_t op{};
    uint8_t event = 0;
    transfer_t transfer;
    uint32_t id = 0; // of the transfer, as its own computer counts
    uint32_t item = 0;
    uint32_t choice = 0;
    bool for_all = false;
    file_infos_t added, removed, changed;

    file_notice_t() = default;
    explicit file_notice_t(op_t its_op, uint32_t its_id = 0) : op(its_op), id(its_id) {}
    void fields(record_io_t& io) override;

private:
    uint8_t* sub_id_field() override { return &sequence; }
};

} // namespace peer
