#include "net/packet_channel.h"

#include <utility>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"

namespace vorlix {

namespace {

constexpr uint8_t attachment_type = 255;
constexpr uint64_t has_block = 1;

struct frame_t {
    uint16_t tag = 0;
    blob_t payload; // none where the packet is too short
};

frame_t read_frame(const blob_t& packet) {
    frame_t frame;
    byte_reader_be_t reader(packet);
    reader.read_u16(frame.tag);
    if (!reader.failed())
        frame.payload = packet.slice_from(reader.position());
    return frame;
}

} // namespace

packet_channel_t::packet_channel_t(ref_ptr<packet_stream_t> stream, bool start_now)
    : packets_(std::move(stream)) {
    if (start_now)
        start();
}

result_t packet_channel_t::send(uint16_t tag, const packet_t& record, const blob_t& attached) {
    return packets_->send(make_frame(tag, record, attached).unread());
}

byte_fifo_t packet_channel_t::make_frame(uint16_t tag, const packet_t& record, const blob_t& attached) {
    byte_fifo_t frame;
    byte_writer_be_t writer(frame);
    writer.write_u16(tag);
    if (!attached.is_empty()) {
        writer.write_u8(attachment_type);
        writer.write_u8(record.type());
        writer.write_u64(has_block);
        writer.write_blob(attached);
        writer.write_u16(tag);
    }
    prot_write_typed(record, writer);
    return frame;
}

result_t packet_channel_t::send_raw(uint16_t tag, std::span<const uint8_t> bytes) {
    byte_fifo_t frame(static_cast<uint32_t>(sizeof(tag) + bytes.size()));
    byte_writer_be_t writer(frame);
    writer.write_u16(tag);
    writer.write_bytes(bytes);
    return packets_->send(frame.unread());
}

result_t packet_channel_t::receive_record(ref_ptr<packet_t>& record, deadline_t deadline) {
    blob_t packet;
    if (const result_t result = packets_->receive(packet, deadline); !result.is_success())
        return result;
    const frame_t frame = read_frame(packet);
    record = frame.tag == 0 ? read_record(frame.payload) : nullptr;
    return record ? result_success : result_protocol_error;
}

ref_ptr<fiber::msg_t> packet_channel_t::handle(ref_ptr<fiber::msg_t> message) {
    frame_t frame;
    const auto* const received = msg_cast<packet_msg_t>(*message, *packets_);
    if (received && received->is_continuous)
        frame = read_frame(received->bytes);
    if (!frame.payload.is_set())
        return message;
    if (frame.tag != 0)
        return make_ref<blob_msg_t>(this, frame.payload, frame.tag, uint16_t{0});
    if (auto record = read_record(frame.payload))
        return make_ref<record_msg_t>(this, std::move(record), frame.tag, uint16_t{0});
    return message;
}

} // namespace vorlix
