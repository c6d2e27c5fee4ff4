#include "relay/packets/services.h"

namespace vorlix {

void network_request_t::content(record_io_t& io) {
    io.u8(step);
    switch (step) {
    case file_step_t::info:
    case file_step_t::open:
        io.u32(file).string(name);
        return;
    case file_step_t::block:
        io.u32(file, block);
        return;
    case file_step_t::close:
        io.u32(file);
        return;
    }
}

void network_response_t::content(record_io_t& io) {
    io.u8(step);
    if (step == file_step_t::info)
        io.u32(size, blocks, block_size).blob(sha256);
    else if (step == file_step_t::open)
        io.u32(file, second);
    else if (step == file_step_t::block)
        io.blob(data);
}

void peer_query_request_t::content(record_io_t& io) {
    io.u8(kind);
    if (kind == 1)
        io.u32(platform).u8(second).string(channel);
}

void peer_query_response_t::content(record_io_t& io) {
    io.u8(kind);
    if (kind == 1)
        io.u32(platform).record(version).u64(build).string(file);
}

void tagged_value_request_t::content(record_io_t& io) {
    io.u8(kind);
    if (kind == 1 || kind == 2)
        io.u32(first).u64(second);
    if (kind == 2)
        io.string(text);
}

void tagged_value_response_t::content(record_io_t& io) {
    io.u8(kind);
    if (kind == 1 || kind == 2)
        io.u32(number);
    if (kind == 1)
        io.string(text);
}

void setting_request_t::content(record_io_t& io) {
    io.u32(key).u8(tag);
    if (tag == tag_t::name)
        io.string(name);
    else if (tag == tag_t::number)
        io.u32(number);
}

void setting_response_t::content(record_io_t& io) {
    io.u32(key).u8(tag);
    switch (tag) {
    case tag_t::text:
        io.string(text);
        return;
    case tag_t::i32: {
        auto value32 = static_cast<int32_t>(number);
        io.u32(value32);
        number = static_cast<uint64_t>(int64_t{value32});
        return;
    }
    case tag_t::u32:
        io.u32(number);
        return;
    case tag_t::i64:
    case tag_t::u64:
        io.u64(number);
        return;
    }
}

} // namespace vorlix
