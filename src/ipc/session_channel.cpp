#include "ipc/session_channel.h"

#include "protocol/registry.h"

namespace app {

namespace {

// On the wire a local::session_forward_t, whose record is written in its place rather than copied there.
struct outgoing_forward_t
    : packet_class_t<outgoing_forward_t, local::session_forward_t::packet_info.type, 0> {
    outgoing_forward_t(const packet_t& sent, uint8_t on_channel, uint8_t with_key)
        : record(sent), channel(on_channel), key(with_key) {}

    void fields(record_io_t& io) override {
        io.u8(channel, key);
        byte_writer_t& writer = *io.writer();
        const uint32_t start = writer.size();
        writer.write_u32(0);
        const uint32_t size = prot_write_typed(record, writer);
        const uint32_t end = writer.set_size(start);
        writer.write_u32(size);
        writer.set_size(end);
    }

    const packet_t& record;
    uint8_t channel;
    uint8_t key;
};

} // namespace

session_channel_t::session_channel_t(packet_sender_t& link) : link_(link) {
    link_.add_handler(record_handler<local::session_forward_t>(this, &session_channel_t::on_forward));
}

session_channel_t::~session_channel_t() {
    link_.remove_handler(local::session_forward_t::packet_info.type);
}

void session_channel_t::send(const packet_t& record, uint8_t channel, uint8_t key) {
    link_.send(outgoing_forward_t(record, channel, key));
}

void session_channel_t::on_forward(const ref_ptr<local::session_forward_t>& forward) {
    receiver_.deliver([&](const prot_registry_t& records) {
        byte_reader_be_t reader(forward->record);
        reader.share(forward->record);
        return records.read(reader);
    });
}

} // namespace app
