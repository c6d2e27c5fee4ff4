#include "net/fragments.h"

#include <algorithm>

#include "actor/fiber.h"
#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/bytes/xxh32.h"

namespace vorlix {

namespace {

constexpr uint8_t marker = 'B';
constexpr uint32_t fragment_overhead = 128; // what keeping one takes besides its bytes

uint64_t message_id(std::span<const uint8_t> message) {
    return uint64_t{xxh32(message, 47)} << 32 | xxh32(message, 19);
}

} // namespace

std::vector<blob_t> fragment_assembler_t::split(std::span<const uint8_t> message) const {
    const size_t count = (message.size() + max_fragment_ - 1) / max_fragment_;
    if (count > UINT16_MAX) {
        log_write_l4(log_, "a message of %u bytes is too long", message.size());
        return {};
    }
    const uint64_t id = message_id(message);
    std::vector<blob_t> datagrams;
    for (size_t index = 0; index < count; ++index) {
        byte_fifo_t fifo;
        byte_writer_be_t writer(fifo);
        writer.write_u8(marker);
        writer.write_u64(id);
        writer.write_u16(static_cast<uint16_t>(index));
        writer.write_u16(static_cast<uint16_t>(count));
        const auto rest = message.subspan(index * max_fragment_);
        writer.write_blob(rest.first(std::min<size_t>(rest.size(), max_fragment_)));
        datagrams.emplace_back(fifo.unread());
    }
    return datagrams;
}

bool fragment_assembler_t::receive(std::span<const uint8_t> datagram, const endpoint_t& sender) {
    while (!pending_.empty() && clock_t::now() - pending_.front().begin >= time_to_complete_)
        drop_oldest();

    uint8_t first = 0;
    uint64_t id = 0;
    uint16_t index = 0, count = 0;
    byte_reader_be_t reader(datagram);
    reader.read_u8(first);
    if (first != marker)
        return false;
    reader.read_u64(id);
    reader.read_u16(index);
    reader.read_u16(count);
    const auto data = reader.read_counted();

    auto message = std::ranges::find_if(
        pending_, [&](const message_t& known) { return known.id == id && known.sender == sender; });
    const bool is_known = message != pending_.end();
    if (reader.failed() || index >= count || data.size() > max_fragment_ ||
        (is_known && count != message->count)) {
        log_write_l4(log_, "%S has sent a wrong fragment", sender.to_string());
        return false;
    }
    if (!is_known)
        message = pending_.insert(pending_.end(), {id, count, sender, clock_t::now()});
    if (!message->fragments.try_emplace(index, data).second)
        return true; // it came twice

    const auto size = static_cast<uint32_t>(data.size()) + fragment_overhead;
    message->size += size;
    pending_bytes_ += size;
    if (message->fragments.size() == count) {
        std::vector<blob_t> parts;
        for (const auto& [number, part] : message->fragments)
            parts.push_back(part);
        fiber::calling_fiber().post(make_ref<fragment_data_t>(blob_concat(parts), sender));
        remove(message);
    }
    while (pending_.size() > max_pending_messages || pending_bytes_ > max_pending_bytes)
        drop_oldest();
    return true;
}

void fragment_assembler_t::drop_oldest() {
    const message_t& oldest = pending_.front();
    log_write_l5(log_,
                 "a message of %S is dropped: %u of %u fragments came",
                 oldest.sender.to_string(),
                 oldest.fragments.size(),
                 oldest.count);
    remove(pending_.begin());
}

void fragment_assembler_t::remove(std::list<message_t>::iterator message) {
    pending_bytes_ -= message->size;
    pending_.erase(message);
}

} // namespace vorlix
