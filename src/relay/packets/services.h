#pragma once

#include "relay/packets/greeting.h"

namespace vorlix {

// What the relay network holds ready: files, the version on offer, texts, the time.

// Downloads: ask about a file, open it, fetch its blocks, close it.
enum class file_step_t : uint8_t { info = 1, open, block, close };

struct network_request_t : request_class_t<network_request_t, 31> {
    file_step_t step = file_step_t::info;
    uint32_t file = 0; // the number that the answer to `open` has given
    string_t name;
    uint32_t block = 0;

    void content(record_io_t& io) override;
};
struct network_response_t : response_class_t<network_response_t, 32> {
    file_step_t step = file_step_t::info;
    uint32_t size = 0;
    uint32_t blocks = 0;
    uint32_t block_size = 0;
    blob_t sha256;
    uint32_t file = 0;
    uint32_t second = 0;
    blob_t data;

    void content(record_io_t& io) override;
};

// The newest version of this program.
struct peer_query_request_t : request_class_t<peer_query_request_t, 33> {
    uint8_t kind = 1;
    uint32_t platform = 0;
    uint8_t second = 0;
    string_t channel;

    void content(record_io_t& io) override;
};
struct peer_query_response_t : response_class_t<peer_query_response_t, 34> {
    uint8_t kind = 1;
    uint32_t platform = 0;
    program_version_t version;
    uint64_t build = 0;
    string_t file; // its name, for a download

    void content(record_io_t& io) override;
};

struct tagged_value_request_t : request_class_t<tagged_value_request_t, 35> {
    enum : uint8_t { set_comment = 2 }; // of a session, whose number is the second one

    uint8_t kind = 1;
    uint32_t first = 0;
    uint64_t second = 0;
    string_t text; // with kind 2

    void content(record_io_t& io) override;
};
struct tagged_value_response_t : response_class_t<tagged_value_response_t, 36> {
    uint8_t kind = 1;
    uint32_t number = 0;
    string_t text; // with kind 1

    void content(record_io_t& io) override;
};

struct record_list_request_t : request_class_t<record_list_request_t, 37> {
    uint8_t selector = 0;

    void content(record_io_t& io) override { io.u8(selector); }
};
struct record_list_response_t : response_class_t<record_list_response_t, 38> {
    struct entry_t {
        uint64_t id = 0;
        uint32_t first = 0;
        string_t name;
        uint32_t second = 0;
        string_t text;
        uint64_t third = 0, fourth = 0;

        void fields(record_io_t& io) {
            io.u64(id).u32(first).string(name).u32(second).string(text).u64(third, fourth);
        }
    };

    array_t<entry_t> records;

    void content(record_io_t& io) override { io.list_sized(records, 16); }
};

struct u64_request_t : request_class_t<u64_request_t, 39> {
    uint64_t number = 0;

    void content(record_io_t& io) override { io.u64(number); }
};
using u64_response_t = status_response_t<40>;

// A name gives a text, and the number 1 the time.
struct setting_request_t : request_class_t<setting_request_t, 44, 1> {
    enum class tag_t : uint8_t { name, number };
    enum : uint32_t { time = 1 };

    uint32_t key = 0;
    tag_t tag = tag_t::name;
    string_t name;
    uint32_t number = 0;

    void content(record_io_t& io) override;
};
struct setting_response_t : response_class_t<setting_response_t, 45, 1> {
    enum class tag_t : uint8_t { text, i32, u32, i64, u64 };

    uint32_t key = 0;
    tag_t tag = tag_t::text;
    string_t text;
    uint64_t number = 0; // of each other form; the time is a u64, in milliseconds since 1970

    void content(record_io_t& io) override;
};

} // namespace vorlix
