#pragma once

#include "base/bytes/fifo.h"
#include "protocol/registry.h"

namespace base {

// A record as it travels: its type, and its body.
inline blob_t record_bytes(const packet_t& record) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    prot_write_typed(record, writer);
    return blob_t(bytes.unread());
}

} // namespace base
