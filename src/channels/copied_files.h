#pragma once

#include "protocol/peer/records.h"

// What two computers say to each other about files that somebody has copied:
//
//   offer  >  < ask  list  >  < one, one ...  data, data ...  >  < written
namespace peer {

// Each offer has a number of its own, which nobody can guess.
struct copied_files_t : record_class_t<copied_files_t, 23, 7> {
    enum op_t : uint8_t { offer = 1, ask = 2, list = 3 };

    // All that was copied, and all that is in it: a folder before its content.
    struct item_t {
        enum flags_t : uint32_t { folder = 1 << 1, read_only = 1 << 3, hidden = 1 << 4, executable = 1 << 5 };

        string_t path; // begins with the name of what was copied
        uint64_t size = 0;
        uint32_t flags = 0;
        uint64_t ctime = 0, atime = 0, mtime = 0; // microseconds since 1970; 0 where they aren't known

        bool is_folder() const { return flags & folder; }
        void fields(record_io_t& io) { io.string(path).u64(size).u32(flags); }
    };

    op_t op = offer;
    uint64_t number = 0;
    array_t<item_t> items;
    // Asked: a list may come in several records. Then in each but the last: more follows.
    bool in_parts = false;

    copied_files_t() = default;
    copied_files_t(op_t its_op, uint64_t its_number) : op(its_op), number(its_number) {}

    // An offer has its place among the texts that are copied before and after it. A list holds up none.
    uint8_t channel() const override { return op == offer ? 7 : 5; }
    void fields(record_io_t& io) override;
};

// Asks for one file of a list.
struct copied_file_request_t : record_class_t<copied_file_request_t, 25, 5> {
    uint64_t number = 0; // of the offer
    uint32_t index = 0;  // in its list
    uint32_t key = 0;    // by which both speak of it from then on

    void fields(record_io_t& io) override { io.u64(number).u32(index, key); }
};

struct copied_file_t : record_class_t<copied_file_t, 22, 8> {
    enum op_t : uint8_t {
        data,    // the next block. An empty file has one, too
        error,   // no more of it comes
        written, // so many blocks are
        cancel,
    };

    op_t op = data;
    uint64_t number = 0; // of the offer
    uint32_t key = 0;
    uint32_t block = 0; // its number, or how many are written
    blob_t bytes;

    copied_file_t() = default;
    copied_file_t(op_t its_op, uint64_t its_number, uint32_t its_key, uint32_t its_block = 0)
        : op(its_op), number(its_number), key(its_key), block(its_block) {}

    uint8_t channel() const override { return op == data || op == error ? 8 : 5; }
    void fields(record_io_t& io) override;
};

} // namespace peer
