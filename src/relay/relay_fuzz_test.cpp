// Gives arbitrary bytes to the readers of all packets, and to a client as packets of its relay. The test
// tries random ones for a moment; for a real search, see cmake/layers.cmake.

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "base/bytes/allocation_hooks.h"
#include "base/bytes/encodings.h"
#include "relay/test_line.h"

namespace vorlix {
namespace {

using bytes_t = std::span<const uint8_t>;

blob_t written(packet_t& packet) {
    if (auto* const flags = dynamic_cast<connection_flags_packet_t*>(&packet))
        flags->protocol_version = 3;
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    prot_write_typed(packet, writer);
    return blob_t(fifo.unread());
}

ref_ptr<packet_t> read(bytes_t bytes) {
    static const prot_registry_t records = [] {
        prot_registry_t all;
        vorlix_channel_register_packets(all);
        return all;
    }();
    byte_reader_be_t reader(bytes);
    return records.read(reader);
}

const char* try_packet(bytes_t input) {
    largest_allocation = 0;
    const auto packet = read(input);
    if (largest_allocation > 65536 + 64 * input.size())
        return "a packet takes more memory than it is worth";
    if (!packet)
        return nullptr;
    // Each time that it is read again, a text loses a NUL at its end.
    blob_t bytes = written(*packet);
    for (size_t times = 0; times < input.size() + 2; ++times) {
        const auto again = read(bytes);
        if (!again)
            return "a packet that was read can't be written and read again";
        const blob_t next = written(*again);
        if (next == bytes)
            return nullptr;
        bytes = next;
    }
    return "a packet changes on its way";
}

// The input is cut into frames by their first byte. The client answers an echo afterwards, or has ended the
// connection, and its caller gets a result.
const char* try_client(bytes_t input) { // in a fiber
    receivers_t receivers;
    const receivers_t::entry_t own(receivers);
    const auto client = make_ref<test_client_t>(receivers);
    client->post_request(make_ref<alias_request_t>());
    test_line_t line(*client);
    while (!input.empty()) {
        const size_t size = std::min<size_t>(input[0], input.size() - 1);
        if (!line.channel->packet_stream()->send(input.subspan(1, size)).is_success())
            break; // it has ended
        input = input.subspan(1 + size);
    }
    echo_packet_t echo;
    echo.value = 0x12345678;
    echo.flags = echo.is_question;
    (void)line.channel->send(0, echo);
    for (result_t result = result_success; result.is_success();) {
        ref_ptr<packet_t> packet;
        result = line.channel->receive_record(packet, enough_time);
        if (result == result_timeout)
            return "the client is stuck";
        if (packet && packet->value == echo.value)
            break;
    }
    line.channel = nullptr;
    const auto got =
        fiber::fiber_wait_for<packet_client_t::request_success_msg_t, packet_client_t::request_error_msg_t>(
            *client, enough_time);
    return got.message ? nullptr : "a request has no end";
}

void prepare() {
    watch_allocations();
    log_set_threshold(3); // every wrong packet is a record
}

TEST(relay_fuzz, may_hold_arbitrary_bytes) {
    prepare();
    std::mt19937 random(1);
    const auto some_bytes = [&](size_t count) {
        std::vector<uint8_t> bytes(count);
        for (uint8_t& byte : bytes)
            byte = static_cast<uint8_t>(random() % 8 ? random() % 3 : random());
        return bytes;
    };
    for (int round = 0; round < 20000; ++round) {
        std::vector<uint8_t> input = some_bytes(2 + random() % 60);
        input[0] = static_cast<uint8_t>(random() % 66);
        ASSERT_STREQ(try_packet(input), nullptr)
            << "round " << round << ": " << blob_to_hex(blob_t(input)).c_str();
    }
    fiber::run_in_fiber([&] {
        for (int round = 0; round < 100; ++round) {
            std::vector<uint8_t> input;
            for (int frame = 0; frame < 20; ++frame) {
                std::vector<uint8_t> bytes = some_bytes(5 + random() % 40);
                bytes[0] = static_cast<uint8_t>(bytes.size() - 1);
                bytes[1] = 0;
                bytes[2] = random() % 8 ? 0 : 10;
                bytes[3] = static_cast<uint8_t>(random() % 66);
                input.insert(input.end(), bytes.begin(), bytes.end());
            }
            ASSERT_STREQ(try_client(input), nullptr) << "round " << round;
        }
    });
}

} // namespace

extern "C" __attribute__((weak)) int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    prepare();
    if (try_packet({data, size}))
        std::abort();
    static int round = 0;
    if (++round % 64 == 0) // it is much slower
        fiber::run_in_fiber([&] {
            if (try_client({data, size}))
                std::abort();
        });
    return 0;
}

} // namespace vorlix
