/*
 * Drives pairs of link ends inside one process, mostly through test_client_t, and checks order,
 * content, limits and the end of a link. Samples carry a number and a size, so that a lost,
 * swapped or damaged one shows. Two tests go around the client and write to the shared memory
 * themselves, as another process could. The ring's size of 1 MiB decides many of the numbers used
 * here.
 */
#include "ipc/link.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <random>
#include <thread>

#include "base/system/memory.h"
#include "ipc/link_memory.h"
#include "ipc/test_client.h"

namespace app {
namespace {

// Small ones, some that fill the buffer or the ring exactly, and some that need the ring several times.
uint32_t some_size(std::minstd_rand& random) {
    constexpr uint32_t edges[] = {0, 1, 16369, 16370, 16371, 65536, (1 << 20) - 13, 1 << 20, 5 << 20};
    // On average 49 of 50 sizes are below 2000, so 2000 records bring about 40 of the edges.
    return random() % 50 ? static_cast<uint32_t>(random() % 2000) : edges[random() % std::size(edges)];
}

TEST(link, carries_records_of_any_size_both_ways_at_once) {
    constexpr uint32_t count = 2000;
    auto [first, second] = make_link();
    test_client_t ends[] = {test_client_t(std::move(first)), test_client_t(std::move(second))};
    const auto run = [&](test_client_t& end) {
        // Both ends start from the same seed, so each sends the same row of sizes as the other.
        std::minstd_rand random(7);
        uint32_t received = 0;
        // Having sent and received all isn't enough: an end that left with output pending would
        // keep the other waiting for the rest.
        for (uint32_t sent = 0; sent < count || received < count || end.link().pending_output() > 0;) {
            // Pauses at 8 MiB, well below the limit at which a link ends.
            if (sent < count && end.link().pending_output() < 8 << 20)
                end.send(sample_t(sent++, some_size(random)));
            // The flag is true only when this end has sent everything and still expects records.
            // Before that it has to come back and send more.
            while (const auto sample =
                       packet_cast<sample_t>(end.receive(sent == count && received < count))) {
                ASSERT_EQ(sample->number, received++);
                ASSERT_TRUE(sample->is_right());
                if (received == count)
                    break;
            }
            if (received == count && sent == count)
                end.send_all();
        }
    };
    std::thread other([&] { run(ends[0]); });
    run(ends[1]);
    other.join();
}

TEST(link, brings_what_was_sent_before_its_end_but_no_half_record) {
    auto [first, second] = make_link();
    test_client_t receiver(std::move(second));
    {
        test_client_t sender(std::move(first));
        sender.send(sample_t(0, 100));
        sender.send(sample_t(1, 100000));
        sender.send(sample_t(2, 2 << 20));
        // The ring takes 1 MiB at most. Of 2 MiB + 100100 bytes, more than 1 MiB must therefore
        // still wait here, and it is lost with the sender.
        EXPECT_GT(sender.link().pending_output(), 1u << 20);
    }
    // The first two lie whole in the ring and outlive their sender. The third lacks its tail, so
    // the next receive() brings nothing.
    for (uint32_t number = 0; number < 2; ++number) {
        const auto sample = packet_cast<sample_t>(receiver.receive());
        ASSERT_TRUE(sample);
        EXPECT_EQ(sample->number, number);
    }
    EXPECT_FALSE(receiver.receive());
    EXPECT_FALSE(receiver.is_connected());
    receiver.send(sample_t()); // goes nowhere
}

TEST(link, gives_others_their_turn_while_one_always_has_more) {
    auto [first, second] = make_link();
    link_t service(std::move(first));
    link_ring_t& ring = static_cast<link_memory_t*>(second.memory.data())->to_service;
    ring.bytes[0] = 4; // the first byte of 64 MiB
    ring.written = link_ring_t::size;
    std::atomic<bool> is_done = false;
    std::thread writer([&] {
        // Follows the reader's position, so that the ring looks full again however much has been
        // read.
        while (!is_done)
            ring.written = ring.read + link_ring_t::size;
    });
    // The record is never complete, so nothing comes out. What counts is that receive() returns at
    // all, with no more than one ring's worth taken, and that the link then refuses to sleep
    // because more is there.
    EXPECT_TRUE(service.receive().empty());
    EXPECT_LE(service.pending_input(), link_ring_t::size);
    EXPECT_FALSE(service.prepare_sleep());
    is_done = true;
    writer.join();
}

TEST(link, ends_when_64_mib_wait) {
    auto [first, second] = make_link();
    test_client_t sender(std::move(first)), sleeper(std::move(second));
    const sample_t sample(0, 1 << 20);
    // The sleeper reads nothing. Of 65 MiB the ring takes at most 1, which leaves at least 64
    // waiting. That reaches the limit, but only the next send() finds it reached and ends the
    // link.
    for (int i = 0; i < 65; ++i)
        sender.send(sample);
    EXPECT_GE(sender.link().pending_output(), link_t::max_output);
    EXPECT_FALSE(sender.link().is_other_gone());
    sender.send(sample);
    EXPECT_TRUE(sender.wait());
    EXPECT_FALSE(sender.is_connected());
    EXPECT_EQ(sender.link().pending_output(), 0u);

    // One that is larger than the limit was never sent, and harms nothing.
    auto [third, fourth] = make_link();
    test_client_t large(std::move(third)), reader(std::move(fourth));
    large.send(sample_t(0, link_t::max_record));
    large.send(sample_t(1, 1));
    const auto small = packet_cast<sample_t>(reader.receive());
    ASSERT_TRUE(small);
    EXPECT_EQ(small->number, 1u);
}

TEST(link, brings_new_links_in_their_order) {
    auto [first, second] = make_link();
    test_client_t service(std::move(first)), process(std::move(second));
    std::vector<std::unique_ptr<test_client_t>> links;
    for (int i = 0; i < 32; ++i) {
        link_end_t end = service.link().open_link();
        ASSERT_TRUE(end.is_valid());
        links.push_back(std::make_unique<test_client_t>(std::move(end)));
        // Sent before the other process has accepted the link: the record waits in the shared
        // memory, and its number tells later which link this was.
        links.back()->send(sample_t(i, 1));
    }
    // With 32 links not yet accepted, another one is refused.
    EXPECT_FALSE(service.link().open_link().is_valid());
    for (uint32_t i = 0; i < 32; ++i) {
        link_end_t end = process.link().accept_link();
        while (!end.is_valid()) {
            ASSERT_TRUE(process.wait());
            end = process.link().accept_link();
        }
        // The client is a temporary, so each link closes again once its one record has been read.
        const auto sample = packet_cast<sample_t>(test_client_t(std::move(end)).receive());
        ASSERT_TRUE(sample);
        EXPECT_EQ(sample->number, i);
    }
    ASSERT_TRUE(service.wait()); // and hears that there is room again
    EXPECT_TRUE(service.link().open_link().is_valid());
}

// The other process does as it likes with the memory, and with the socket.
TEST(link, survives_a_hostile_end) {
    log_set_threshold(3);
    keep_freed_memory();
    std::minstd_rand random(3);
    for (int round = 0; round < 300; ++round) {
        auto [first, second] = make_link();
        auto* const memory = static_cast<link_memory_t*>(second.memory.data());
        test_client_t victim(std::move(first));
        std::atomic<bool> is_over = false;
        // The seed is drawn on the test's own thread, before the new one starts, so the two never
        // share a generator.
        std::thread hostile([&, seed = random()] {
            std::minstd_rand own(seed);
            auto* const words = reinterpret_cast<std::atomic<uint32_t>*>(memory);
            while (!is_over) {
                // Half of the strokes move the written position on without writing anything. The
                // others overwrite a random word of either ring, claim that both sides sleep, put
                // bytes into the socket that are no link_byte_t, or change a single byte of a
                // record.
                const uint32_t kind = own() % 8;
                if (kind < 4)
                    memory->to_service.written += own() % 3000;
                else if (kind == 4)
                    words[own() % (sizeof(link_ring_t) / sizeof(uint32_t) * 2)] =
                        own() % 2 ? own() : own() % 5000;
                else if (kind == 5)
                    memory->to_service.writer_sleeps = memory->from_service.reader_sleeps = 1;
                else if (kind == 6)
                    send(second.socket.fd(), &kind, 1 + own() % 4, MSG_DONTWAIT | MSG_NOSIGNAL);
                else
                    memory->to_service.bytes[own() % link_ring_t::size] = own() % 2 ? 0 : 200;
            }
        });
        // The link may end at any moment, and that is fine. The test passes if the victim neither
        // crashes nor hangs. At most 20 records are taken in a turn, so that a flood can't hold up
        // the sending.
        for (int i = 0; i < 200 && victim.is_connected(); ++i) {
            victim.send(sample_t(0, 3000));
            for (int received = 0; received < 20 && victim.receive(false); ++received) {
            }
            victim.wait(false);
        }
        is_over = true;
        // The thread uses the memory and socket of this round, so it must be over before they go.
        hostile.join();
    }
}

} // namespace
} // namespace app
