/*
 * Lays out session records on the wire. The same calls write and read a record, so their order is
 * the format, and a value that decides what follows, such as a kind or a flag, goes ahead of it.
 * Where older programs end sooner, io.more() stops the reading, and the later fields keep what
 * they had: the defaults, in a new record.
 */
#include "protocol/peer/records.h"

#include <array>

namespace peer {
namespace {

// Newer programs may put a second version behind the flags, when its bit is set. It says nothing new.
void optional_version(record_io_t& io, uint32_t bit) {
    // Goes out as 0, so no second version is written; one that is read is dropped.
    uint32_t flags = 0;
    io.u32(flags);
    std::array<uint16_t, 3> version = {};
    if (flags & bit)
        io.u16(version[0], version[1], version[2]);
}

} // namespace

void request_t::fields(record_io_t& io) {
    io.u32(lowest_version, highest_version).string(address, name).optional_blob(picture);
    if (!io.more())
        return;
    io.list(numbers);
    // A request for versions 2 to 2 with 2 in its list goes without the flag byte; one for 1 to 4
    // with an empty list has it.
    const bool leaves_out_flag = lowest_version <= 2 && highest_version > 1 && numbers.contains(2);
    if (!leaves_out_flag)
        io.u8(flag);
    // The ID 7 and the mask 125 travel as 0x000000070000007D. Only a reader has to take them apart
    // again.
    uint64_t id_and_mask = uint64_t{viewer_id} << 32 | channel_mask;
    io.record(program).string(text).u64(id_and_mask);
    if (io.reader()) {
        viewer_id = static_cast<uint32_t>(id_and_mask >> 32);
        channel_mask = static_cast<uint32_t>(id_and_mask);
    }
    optional_version(io, 1);
}

void welcome_t::fields(record_io_t& io) {
    io.u32(version, host_id).string(address, name).optional_blob(picture);
    if (!io.more())
        return;
    io.record(program);
    optional_version(io, 2);
}

void login_question_t::fields(record_io_t& io) {
    io.blob(random, salts);
    if (io.more())
        io.boolean(may_remember);
    if (io.more())
        io.u32(flags);
}

void login_answer_t::fields(record_io_t& io) {
    io.blob(answer);
    if (io.more())
        io.boolean(remember);
}

void notice_t::fields(record_io_t& io) {
    io.u8(kind);
    if (kind == notice_kind_t::elevate_as || kind == notice_kind_t::choose_account)
        io.string(user, password_or_domain);
    io.u32(flags);
    if (kind == notice_kind_t::accounts)
        io.u32(number).list(accounts);
}

void version_t::fields(record_io_t& io) {
    // For a writer, this tells whether a version follows. In a new record being read it is 0,
    // which stands if the bytes end here.
    uint32_t flags = program.major != 0;
    io.record(program.capabilities).u16(program.platform);
    if (io.more())
        io.u32(flags);
    if (flags & 1)
        io.u16(program.major, program.minor, program.patch);
}

void permission_t::fields(record_io_t& io) {
    uint32_t word = state.value();
    io.u32(feature, word);
    if (io.reader())
        state = feature_state_t(word);
}

void monitors_t::fields(record_io_t& io) {
    // Older hosts leave out the scales, which their monitors end with, or the second one.
    constexpr uint32_t bytes_before_scales = 17;
    uint32_t scales = 2;
    io.u8(number);
    // The count is only peeked at, since list_sized reads it again. One monitor leaves 18 bytes
    // without scales, 22 with one and 26 with both.
    if (io.reader() && io.more()) {
        const auto count = static_cast<uint32_t>(io.reader()->peek_u8());
        for (const uint32_t fewer : {1, 0}) {
            if (io.reader()->remaining() == 1 + count * (bytes_before_scales + fewer * 4))
                scales = fewer;
        }
    }
    io.list_sized(monitors, 8, [&](monitor_info_t& monitor) {
        io.boolean(monitor.is_primary).u32(monitor.x, monitor.y, monitor.width, monitor.height);
        if (scales > 0)
            io.u32(monitor.scale_x);
        if (scales > 1)
            io.u32(monitor.scale_y);
    });
}

void keyboard_layout_t::fields(record_io_t& io) {
    io.boolean(is_known);
    if (is_known)
        io.u32(layout);
}

void option_t::fields(record_io_t& io) {
    io.u8(option).boolean(is_on);
    if (option == place_option)
        io.u32(x, y);
}

// Older viewers end after the place, or after it and the number.
void pointer_t::fields(record_io_t& io) {
    io.u16(x, y);
    if (!io.more())
        return;
    // Two bytes or more begin with the wheel and the buttons; a single one is the number.
    if (!io.reader() || io.reader()->remaining() > 1)
        io.u16(wheel).varint(buttons);
    if (io.more())
        io.u8(number);
}

void touch_t::fields(record_io_t& io) {
    io.u8(number);
    // The event has no length before it: a reader takes all that remains, so no field can follow.
    if (io.writer())
        return io.writer()->write_bytes(event);
    event = blob_alloc(io.reader()->remaining());
    io.reader()->read_bytes({event.writable(), event.size()});
}

} // namespace peer
