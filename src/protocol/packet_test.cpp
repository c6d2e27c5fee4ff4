#include "protocol/packet.h"

#include <gtest/gtest.h>

#include "base/bytes/encodings.h"
#include "base/containers/array.h"
#include "base/errors/exception.h"
#include "protocol/registry.h"

namespace base {
namespace {

// Records of the shapes that links carry. Each is written as its link would have it and read back.

struct command_t : packet_class_t<command_t, 7> {
    uint8_t code = 0;
    int32_t argument = 0;

    void fields(record_io_t& io) override { io.u8(code).u32(argument); }
};

struct keep_alive_t : packet_class_t<keep_alive_t, 5> {
    void fields(record_io_t& /*io*/) override {}
};

// A request and its response, which has no more to say unless it went well.
struct online_request_t : packet_class_t<online_request_t, 29, 0> {
    uint32_t network = 0;
    array_t<uint32_t> ids;

    void fields(record_io_t& io) override { io.u32(value, network).list(ids); }
};

struct online_response_t : packet_class_t<online_response_t, 30, 0, response_packet_t> {
    uint32_t network = 0;
    array_t<uint8_t> states;

    void fields(record_io_t& io) override {
        io.u32(value).vorlix_status(result);
        if (result.is_success())
            io.u32(network).list(states);
    }
};

// One class for several types of the same shape.
template <uint8_t type>
struct status_response_t : packet_class_t<status_response_t<type>, type, 0, response_packet_t> {
    void fields(record_io_t& io) override { io.u32(this->value).vorlix_status(this->result); }
};

// What follows depends on the kind, and older senders end early.
struct tunnel_t : packet_class_t<tunnel_t, 67> {
    enum class kind_t : uint8_t { listen, connect, close };
    kind_t kind = kind_t::close;
    uint32_t port = 0;
    string_t host;
    uint32_t window = 61;

    void fields(record_io_t& io) override {
        io.u8(kind);
        if (kind == kind_t::connect)
            io.string(host);
        if (kind != kind_t::close)
            io.u32(port);
        if (io.more())
            io.u32(window);
    }
};

// Records in records, lists behind counts of every size, and raw identifiers.
struct monitor_t {
    bool is_primary = false;
    uint16_t width = 0, height = 0;

    void fields(record_io_t& io) { io.boolean(is_primary).u16(width, height); }
    friend bool operator==(const monitor_t&, const monitor_t&) = default;
};
struct machine_t : packet_class_t<machine_t, 16, 4> {
    string_t host;
    array_t<monitor_t> monitors;
    array_t<std::array<uint8_t, 6>> devices;
    text_record_t note;
    array_t<address_entry_t> addresses;
    blob_t picture;

    void fields(record_io_t& io) override {
        io.string(host)
            .list_sized(monitors, 8)
            .list(devices)
            .record(note)
            .list(addresses)
            .optional_blob(picture);
    }
};

// A number in its stream, and a text that travels in another form than it is held in.
struct file_operation_t : packet_class_t<file_operation_t, 40> {
    uint8_t number = 0;
    uint32_t request = 0;
    string_t path;

    void fields(record_io_t& io) override {
        string_t sent = path;
        sent.replace_char('\\', '/');
        io.u8(number).varint(request).string(sent);
        if (io.reader()) {
            sent.replace_char('\\', '/');
            path = sent;
        }
    }
    uint8_t* sub_id_field() override { return &number; }
};

// Entries that newer senders make longer: done by hand where reading and writing differ.
struct contact_t {
    uint32_t id = 0, pressure = 0;
};
struct contacts_t : packet_class_t<contacts_t, 68> {
    array_t<contact_t> contacts;

    void fields(record_io_t& io) override {
        uint16_t entry_size = 8;
        io.u16(entry_size).list_sized(contacts, 8, [&](contact_t& contact) {
            byte_reader_t* const reader = io.reader();
            const uint32_t end = reader ? reader->position() + entry_size : 0;
            io.u32(contact.id, contact.pressure);
            if (reader && (reader->position() > end || !reader->set_position(end)))
                reader->fail();
        });
    }
};

string_t written(const packet_t& packet) {
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    const uint32_t count = prot_write_typed(packet, writer);
    EXPECT_EQ(count, fifo.size());
    return blob_to_hex(blob_t(fifo.unread()));
}

// The packet that a registry makes of these bytes, if it takes all of them.
template <class T>
ref_ptr<T> read(char_view_t hex) {
    prot_registry_t registry;
    registry.set<T>();
    const blob_t bytes = blob_from_hex(hex);
    byte_reader_be_t reader(bytes);
    const ref_ptr<T> packet = packet_cast<T>(registry.read(reader));
    return packet && reader.remaining() == 0 ? packet : nullptr;
}

TEST(packet, has_the_same_body_for_writer_and_reader) {
    command_t command;
    command.code = 3;
    command.argument = -2;
    EXPECT_EQ(written(command), "0703fffffffe");
    EXPECT_EQ(read<command_t>("0703fffffffe")->argument, -2);

    EXPECT_EQ(written(keep_alive_t()), "05");
    EXPECT_TRUE(read<keep_alive_t>("05"));

    online_request_t request;
    request.value = 9;
    request.ids = {7, 8};
    const char* const request_bytes = "1d00"
                                      "00000009"
                                      "00000000"
                                      "000000020000000700000008";
    EXPECT_EQ(written(request), request_bytes);
    EXPECT_EQ(read<online_request_t>(request_bytes)->ids, request.ids);

    machine_t machine;
    machine.host = "pc";
    machine.monitors = {{true, 1920, 1080}};
    machine.devices = {{1, 2, 3, 4, 5, 6}};
    machine.note.text = "x";
    machine.note.words = {1, 2, 3, 4};
    machine.addresses = {{1, 0x0A000001, 80}, {2, 0x0A000002, 443}};
    const char* const machine_bytes = "1004"
                                      "000000027063"
                                      "01"
                                      "0107800438"
                                      "00000001"
                                      "010203040506"
                                      "00"
                                      "0000000178"
                                      "00000001000000020000000300000004"
                                      "00000002"
                                      "010a0000010050"
                                      "020a00000201bb"
                                      "00";
    EXPECT_EQ(written(machine), machine_bytes);
    const auto copy = read<machine_t>(machine_bytes);
    EXPECT_EQ(copy->host, "pc");
    EXPECT_EQ(copy->monitors, machine.monitors);
    EXPECT_EQ(copy->devices, machine.devices);
    EXPECT_EQ(copy->note.words, machine.note.words);
    EXPECT_EQ(copy->addresses, machine.addresses);
    EXPECT_FALSE(copy->picture.is_set());
}

TEST(packet, ends_where_its_fields_say) {
    online_response_t response;
    response.result = vorlix_overload;
    response.states = {1}; // doesn't go with a failure
    EXPECT_EQ(written(response), "1e00000000001b");
    EXPECT_EQ(read<online_response_t>("1e00000000001b")->result, result_t(vorlix_overload));
    response.result = vorlix_success;
    EXPECT_EQ(written(response), "1e000000000001000000000000000101");
    EXPECT_EQ(read<online_response_t>("1e000000000001000000000000000101")->states, response.states);
    EXPECT_TRUE(read<status_response_t<22>>("16000000000501")->result.is_success());

    EXPECT_EQ(read<tunnel_t>("4302")->window, 61u);
    EXPECT_EQ(read<tunnel_t>("430000000050")->port, 80u);
    EXPECT_EQ(read<tunnel_t>("43010000000161000000500000000f")->window, 15u);

    EXPECT_EQ(read<contacts_t>("44000a02"
                               "0000000100000002ffff"
                               "0000000300000004ffff")
                  ->contacts.last()
                  .id,
              3u);
    EXPECT_FALSE(read<contacts_t>("44000401"
                                  "0000000100000002"));
    EXPECT_EQ(written(contacts_t()), "44000800");
}

TEST(packet, keeps_its_own_text_while_it_sends_another) {
    file_operation_t operation;
    operation.path = "a\\b";
    EXPECT_EQ(written(operation), "28000000000003612f62");
    EXPECT_EQ(operation.path, "a\\b");
    EXPECT_EQ(read<file_operation_t>("280000000000035c5c5c")->path, "///");
}

TEST(packet, may_carry_its_number_in_a_stream) {
    file_operation_t operation;
    operation.set_sub_id(200);
    EXPECT_EQ(operation.sub_id(), 200u);
    EXPECT_TRUE(written(operation).starts_with("28c8"));

    command_t command;
    command.set_sub_id(200);
    EXPECT_EQ(command.sub_id(), UINT32_MAX);
}

TEST(packet, is_known_by_its_class_alone) {
    struct other_t : packet_class_t<other_t, 7> {
        void fields(record_io_t&) override {}
    };
    const ref_ptr<packet_t> packet = make_ref<command_t>();
    EXPECT_EQ(packet->type(), other_t::packet_info.type);
    EXPECT_TRUE(packet_cast<command_t>(packet));
    EXPECT_FALSE(packet_cast<other_t>(packet)); // of another link, with the same type code
    EXPECT_FALSE(packet_cast<command_t>(nullptr));
}

TEST(packet, ends_the_process_when_its_class_forgot_the_fields) {
    struct forgetful_t : packet_class_t<forgetful_t, 9> {};
    log_set_switch(false);
    EXPECT_EQ(written(forgetful_t()), "09");
    log_set_switch(true);
    EXPECT_EXIT(
        (log_set_file_path("/dev/null"), written(forgetful_t())), testing::KilledBySignal(SIGABRT), "");
}

} // namespace
} // namespace base
