#include "channels/copied_files.h"

namespace peer {

void copied_files_t::fields(record_io_t& io) {
    io.u8(op).u64(number);
    if (op == ask && io.more())
        io.boolean(in_parts);
    if (op != list)
        return;
    io.list(items);
    if (!io.more())
        return;
    for (item_t& item : items) {
        if (io.reader() && io.reader()->failed())
            return;
        io.u64(item.ctime, item.atime, item.mtime);
    }
    if (io.more())
        io.boolean(in_parts);
}

void copied_file_t::fields(record_io_t& io) {
    io.u8(op).u64(number).u32(key);
    if (op == data || op == written)
        io.u32(block);
    if (op == data)
        io.blob(bytes);
}

} // namespace peer
