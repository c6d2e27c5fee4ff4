/*
 * Describes how file records travel, with one fields() for both directions: the same calls write
 * where `io` has a writer and read where it has a reader. Their order is therefore the format
 * itself, and changing it breaks the exchange with other programs. An operation's code comes
 * before its fields and decides which of them follow. Counts that come from the other side are
 * checked before memory is reserved for them.
 */
#include "channels/files/records.h"

#include <algorithm>

#include "base/text/utf8.h"

namespace peer {

namespace {

// In one record. Hostile lists would cost ten times the memory of their bytes.
constexpr uint32_t most_infos = 3 << 19; // no more real ones fit into 64 MB
constexpr uint32_t most_names = 1 << 20; // as many as a window lists

constexpr uint32_t mode_bits = 12;
constexpr uint32_t highest_mode_bit = 22; // bit 0 of the mode lies there, the others below it

// Other systems separate folders by backslashes.
void path_field(record_io_t& io, string_t& path) {
    // When writing, a path with backslashes is changed in a copy, so the sender's own record stays
    // as it was.
    if (!io.writer() || path.find("\\") == string_t::not_found) {
        io.string(path);
        if (io.reader())
            path.replace_char('\\', '/');
        return;
    }
    string_t sent = path;
    sent.replace_char('\\', '/');
    io.string(sent);
}

void infos_field(record_io_t& io, file_infos_t& infos) {
    auto count = static_cast<uint32_t>(infos.size());
    io.varint(count);
    if (io.writer()) {
        for (file_info_t& info : infos)
            info.fields(io);
        return;
    }
    // Two numbers and the length of an empty path, of 4 bytes each. A count that the remaining
    // bytes can't hold is refused before reserve() would believe it.
    constexpr uint32_t smallest = 12;
    if (count > most_infos || !io.reader()->can_hold(count, smallest))
        return io.reader()->fail();
    infos.clear();
    infos.reserve(count);
    for (; count > 0 && !io.reader()->failed(); --count)
        infos.emplace_back().fields(io);
}

void names_field(record_io_t& io, array_t<string_t>& names) {
    io.list(names, [&](string_t& name) {
        path_field(io, name);
        // The limit holds for reading only.
        if (io.reader() && names.count() > most_names)
            io.reader()->fail();
    });
}

} // namespace

// --- One file

char_view_t file_info_t::name() const {
    const char_view_t all = path;
    const size_t slash = all.rfind('/');
    // "a/b" gives "b", but "a/" gives "a/", so a slash at the end doesn't lead to an empty name.
    return slash == all.npos || slash + 1 == all.size() ? all : all.substr(slash + 1);
}

std::optional<uint32_t> file_info_t::mode() const {
    if (!(kind & has_mode))
        return {};
    uint32_t mode = 0;
    // Stops one bit early, at bit 10, which leaves out set-user-ID (04000) even if it was sent.
    for (uint32_t bit = 0; bit + 1 < mode_bits; ++bit)
        mode |= (kind >> (highest_mode_bit - bit) & 1) << bit;
    return mode;
}

// The mode lies in reverse in bits 22 to 11 of `kind`, above the highest kind, `socket`. Of 0644,
// the bits 8, 7, 5 and 2 go to 14, 15, 17 and 20. Bits are only added, so those of the mode must
// still be zero.
void file_info_t::set_mode(uint32_t mode) {
    kind |= has_mode;
    for (uint32_t bit = 0; bit < mode_bits; ++bit)
        kind |= (mode >> bit & 1) << (highest_mode_bit - bit);
}

void file_info_t::set_id(uint32_t its_id) {
    id = its_id;
    // Without this bit, fields() would leave the number out.
    present |= has_id;
}

void file_info_t::fields(record_io_t& io) {
    constexpr uint8_t unknown_spare_d = 9;
    // Set before reading, so it stays 9 unless the sender gives another value.
    if (io.reader())
        spare_d = unknown_spare_d;
    io.u32(present, kind);
    path_field(io, path);
    // Only fields whose bit is in `present` travel, in the order of the calls below, which isn't
    // that of the bits. Those of one byte go as they are, longer ones as varints.
    const auto field = [&](present_t bit, auto& value) {
        if (!(present & bit))
            return;
        if constexpr (sizeof(value) == 1)
            io.u8(value);
        else
            io.varint(value);
    };
    field(has_size, size);
    field(has_spare_a, spare_a);
    field(has_ctime, ctime);
    field(has_atime, atime);
    field(has_mtime, mtime);
    field(has_id, id);
    field(has_spare_d, spare_d);
    field(has_spare_c, spare_c);
    field(has_spare_b, spare_b);
}

// --- Transfers

void transfer_t::cut_paths() {
    constexpr size_t longest = 4096;
    for (std::optional<file_info_t>* const info : {&question, &target, &first, &last}) {
        if (*info)
            (*info)->path = utf8_cut((*info)->path, longest);
    }
}

double transfer_t::progress() const {
    // With nothing to do, it is complete and not 0/0. Done may exceed the total when files grow,
    // so it is capped at 1.
    const auto part = [](double done, double all) { return all > 0 ? std::min(done / all, 1.0) : 1.0; };
    switch (kind) {
    case kind_t::receive:
    case kind_t::send:
    case kind_t::clipboard:
        return part(static_cast<double>(done_bytes), static_cast<double>(total_bytes));
    case kind_t::remove:
        return part(done_items, static_cast<double>(files) + folders);
    default:
        return 0;
    }
}

double transfer_t::bytes_per_second() const {
    // As a double, the product can't overflow: 3,000,000 bytes in 1,500 ms are 2,000,000 a second.
    return elapsed_ms ? static_cast<double>(done_bytes) * 1000 / elapsed_ms : 0;
}

void transfer_t::fields(record_io_t& io) {
    std::optional<file_info_t>* const infos[] = {&question, &target, &first, &last};
    constexpr uint32_t bits[] = {0x2, 0x4, 0x10, 0x20};
    uint32_t mask = 0;
    // When reading, this mask is replaced by the received one, which then tells which of the four
    // to create.
    for (size_t i = 0; i < std::size(bits); ++i)
        mask |= *infos[i] ? bits[i] : 0;
    io.u32(mask, id).u64(total_bytes, done_bytes);
    io.u32(files, folders, done_items, failed_items, elapsed_ms, error).u8(state);
    for (size_t i = 0; i < std::size(bits); ++i) {
        if (!(mask & bits[i]))
            continue;
        if (io.reader())
            infos[i]->emplace();
        (*infos[i])->fields(io);
    }
    uint32_t its_kind = static_cast<uint32_t>(kind);
    io.u32(its_kind);
    if (io.reader()) { // what that computer receives, this one sends
        // The index is the sender's kind: his 1, receive, becomes send here, and his 2 the
        // reverse. A clipboard transfer, 4, and unknown numbers become none.
        constexpr kind_t here[] = {kind_t::none, kind_t::send, kind_t::receive, kind_t::remove};
        kind = its_kind < std::size(here) ? here[its_kind] : kind_t::none;
    }
}

// --- Records

void file_request_t::fields(record_io_t& io) {
    io.u8(sequence, op);
    switch (op) {
    case op_t::list:
    case op_t::where:
    case op_t::cancel:
        io.varint(request);
        break;
    case op_t::listed:
    case op_t::walked:
        io.varint(request, result);
        infos_field(io, infos);
        break;
    case op_t::open:
    case op_t::make_folder:
        io.varint(request);
        path_field(io, path);
        break;
    case op_t::opened:
    case op_t::is_at:
        // In each answer, the result comes right behind the number of the request.
        io.varint(request, result);
        path_field(io, path);
        break;
    case op_t::walk:
        io.varint(request);
        names_field(io, names);
        break;
    case op_t::read:
        io.varint(request, file, length).u8(flags);
        break;
    case op_t::block:
        io.varint(request, result, file, offset).blob(data).u8(flags);
        break;
    case op_t::copy:
    case op_t::remove:
        io.varint(request);
        path_field(io, path);
        names_field(io, names);
        break;
    case op_t::folder_made:
    case op_t::renamed:
        io.varint(request, result);
        break;
    case op_t::rename:
        io.varint(request);
        path_field(io, path);
        io.string(new_name);
        break;
    case op_t::open_place:
        io.varint(request, place);
        break;
    default: // others have nothing more that is known here
        break;
    }
}

void file_notice_t::fields(record_io_t& io) {
    // Unlike requests, notices have numbers of fixed width, so an id takes 4 bytes even if it is
    // small.
    io.u8(sequence, op);
    switch (op) {
    case op_t::transfer:
        io.u8(event).record(transfer);
        break;
    case op_t::answer:
        io.u32(id, item, choice).boolean(for_all);
        break;
    case op_t::changed:
        infos_field(io, added);
        infos_field(io, removed);
        infos_field(io, changed);
        break;
    case op_t::cancel:
        io.u32(id);
        break;
    case op_t::decide:
        io.u32(id, choice).boolean(for_all);
        break;
    // To watch, to unwatch and to tell of parts takes no more than the operation itself.
    default:
        break;
    }
}

} // namespace peer
