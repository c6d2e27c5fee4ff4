// Gives arbitrary bytes to everything that reads packets and records from a stream. The test tries random
// ones for a moment; for a real search, see cmake/layers.cmake.

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "actor/test_run.h"
#include "base/bytes/allocation_hooks.h"
#include "net/channel_stream.h"
#include "net/packet_channel.h"
#include "net/test_frames.h"
#include "net/test_stream.h"

namespace vorlix {
namespace {

struct sample_t : packet_class_t<sample_t, 1, 0> {
    string_t text;
    blob_t blob;
    void fields(record_io_t& io) override { io.string(text).blob(blob); }
};

// What is left of the bytes goes through each of the readers, in pieces whose size the first byte tells.
const char* try_input(std::span<const uint8_t> input) { // in a fiber
    if (input.empty())
        return nullptr;
    largest_allocation = 0;
    const ref_ptr<test_stream_t> lowers[] = {make_ref<test_stream_t>(), make_ref<test_stream_t>()};
    const auto packets = make_ref<packet_stream_t>(lowers[0]);
    const auto session = make_ref<stream_frames_t>(lowers[1]);
    packet_channel_t over_packets(packets);
    channel_stream_t channels(session);
    over_packets.records().add<sample_t>();
    channels.records().add<sample_t>();
    packets->set_reading(true);
    session->set_receiving(true);
    for (const auto& lower : lowers) {
        lower->piece = input[0] % 16 + 1;
        lower->incoming.append(input.subspan(1));
        lower->end = result_closed;
        lower->go_on();
    }
    int ends = 0;
    while (ends < 2) {
        const auto message = fiber::fiber_receive();
        ends += msg_cast<close_msg_t>(*message) || msg_cast<error_msg_t>(*message) ||
                msg_cast<framed_stream_t::close_msg_t>(*message);
    }
    if (fiber::calling_fiber().has_messages())
        return "something comes after the end";
    return largest_allocation > 300'000 ? "the bytes are too few for what was allocated" : nullptr;
}

void prepare() {
    watch_allocations();
    log_set_threshold(3); // every wrong record is told
}

TEST(streams, may_carry_arbitrary_bytes) {
    prepare();
    std::mt19937 random(1);
    fiber::run_in_fiber([&] {
        for (int round = 0; round < 5000; ++round) {
            std::vector<uint8_t> input(random() % 64);
            for (uint8_t& byte : input) // mostly small numbers, so that many lengths fit
                byte = static_cast<uint8_t>(random() % 4 ? random() % 8 : random());
            ASSERT_STREQ(try_input(input), nullptr) << "round " << round;
        }
    });
}

} // namespace

// Weak, as the program with all tests has several.
extern "C" __attribute__((weak)) int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    prepare();
    fiber::run_in_fiber([&] {
        if (try_input({data, size}))
            std::abort();
    });
    return 0;
}

} // namespace vorlix
