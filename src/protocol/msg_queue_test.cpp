#include "protocol/msg_queue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <latch>
#include <random>

#include "base/threads/test_support.h"

namespace base {
namespace {

struct part_t : packet_class_t<part_t, 8> {
    explicit part_t(uint32_t number, uint32_t of = 1) : count(of), number_(static_cast<uint8_t>(number)) {}
    uint8_t* sub_id_field() override { return &number_; }
    uint32_t sub_id_count() const override { return count; }

    const uint32_t count;

private:
    uint8_t number_;
};
struct unnumbered_t : packet_class_t<unnumbered_t, 9> {};

// Writes down what it is told: "0 1 1 (1) " for a packet of group 0, and two of group 1, which is done.
class recorder_t : public msg_queue_listener_t {
public:
    void deliver(msg_queue_service_t&, const ref_ptr<packet_t>& packet) override {
        add(string_format("%u ", packet->sub_id()));
        if (on_deliver)
            on_deliver();
        throw invalid_state_exception_t(); // which doesn't stop the others
    }
    void group_done(msg_queue_service_t&, uint8_t group) override { add(string_format("(%u) ", group)); }
    bool may_reset(msg_queue_service_t&) override { return allows_reset; }
    void changed() override { ++changes; }

    string_t take() {
        const std::lock_guard guard(mutex_);
        return std::exchange(text_, {});
    }

    std::function<void()> on_deliver;
    bool allows_reset = true;
    std::atomic<int> changes = 0;

private:
    void add(const string_t& text) {
        const std::lock_guard guard(mutex_);
        text_ += text;
    }

    std::mutex mutex_;
    string_t text_;
};

class msg_queue : public testing::Test {
protected:
    msg_queue() {
        log_set_file_path("/dev/null");
        pool_.start();
        pool_.call_wait([this] { queue_.start(); });
    }
    ~msg_queue() override {
        pool_.call_wait([this] { queue_.stop(); });
    }
    void push(uint32_t number, uint32_t of = 1) { queue_.push(make_ref<part_t>(number, of)); }
    void expect(const string_t& delivered) { // perhaps by a worker that is still at it
        string_t text;
        EXPECT_TRUE(eventually([&] { return (text += recorder_.take()).length() >= delivered.length(); }));
        EXPECT_EQ(text, delivered);
    }

    // The packets are 0 and 1, and then 7 and 8, which count from the reset although it has to wait.
    void reset_during_delivery() {
        recorder_.on_deliver = [this, is_first = true]() mutable {
            if (std::exchange(is_first, false)) {
                inside_.post();
                go_on_.wait();
            }
        };
        std::thread receiver([this] { push(0); });
        inside_.wait();
        push(1);
        queue_.reset(7);
        push(7);
        push(8);
        EXPECT_EQ(recorder_.take(), "0 ");
        EXPECT_EQ(queue_.pending_count(), 3u);
        go_on_.post();
        receiver.join();
    }

    semaphore_t inside_, go_on_;
    worker_pool_t pool_{4};
    recorder_t recorder_;
    msg_queue_service_t queue_{pool_, recorder_};
};

TEST_F(msg_queue, delivers_groups_in_their_order) {
    struct {
        const char* how;
        std::vector<std::pair<uint32_t, uint32_t>> come; // number, size of its group
        const char* delivered;
        uint32_t pending;
    } const cases[] = {
        {"in order", {{0, 1}, {1, 2}, {1, 2}, {2, 1}}, "0 (0) 1 1 (1) 2 (2) ", 0},
        {"turned round", {{2, 1}, {1, 2}, {1, 2}, {0, 1}}, "0 (0) 1 1 (1) 2 (2) ", 0},
        {"before one is complete", {{0, 2}, {1, 1}, {2, 1}}, "0 ", 2},
        {"with a group of nothing", {{0, 0}, {1, 0}}, "0 (0) 1 (1) ", 0},
        {"with sizes that differ", {{0, 2}, {0, 9}, {1, 1}}, "0 0 (0) 1 (1) ", 0},
        {"with more than there are", {{0, 1}, {0, 1}, {2, 1}, {2, 1}, {1, 1}}, "0 (0) 1 (1) 2 (2) ", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.how);
        queue_.reset(0);
        for (const auto& [number, of] : c.come)
            push(number, of);
        expect(c.delivered);
        EXPECT_EQ(queue_.pending_count(), c.pending);
    }
    EXPECT_GT(recorder_.changes, 0);
}

// As many do it at the same time as there are packets and workers.
TEST_F(msg_queue, delivers_a_group_on_all_workers) {
    std::latch all(4);
    recorder_.on_deliver = [&] { all.arrive_and_wait(); };
    for (int i = 0; i < 4; ++i)
        queue_.push(make_ref<part_t>(0, 4), false);
    all.wait();
    expect("0 0 0 0 (0) ");
}

TEST_F(msg_queue, restores_the_order_of_what_comes_over_several_threads) {
    struct checker_t : msg_queue_listener_t {
        void deliver(msg_queue_service_t&, const ref_ptr<packet_t>& packet) override {
            EXPECT_EQ(packet->sub_id(), due % 256);
            ++delivered;
        }
        void group_done(msg_queue_service_t&, uint8_t group) override {
            EXPECT_EQ(group, due % 256);
            EXPECT_EQ(delivered.exchange(0), due % 5 + 1);
            ++due;
        }
        std::atomic<uint32_t> due = 0, delivered = 0;
    } checker;
    msg_queue_service_t queue(pool_, checker);
    pool_.call_wait([&] { queue.start(); });
    std::mt19937 random(1);
    for (uint32_t group = 0; group < 2000;) {
        std::vector<ref_ptr<packet_t>> packets;
        for (const uint32_t end = group + 20; group < end; ++group) {
            for (uint32_t i = 0; i < group % 5 + 1; ++i)
                packets.push_back(make_ref<part_t>(group, group % 5 + 1));
        }
        std::ranges::shuffle(packets, random);
        std::latch pushed(static_cast<ptrdiff_t>(packets.size()));
        for (const auto& packet : packets) {
            pool_.workers().post([&, packet, is_inline = random() % 2 == 0] {
                queue.push(packet, is_inline);
                pushed.count_down();
            });
        }
        pushed.wait();
    }
    EXPECT_TRUE(eventually([&] { return checker.due == 2000; }));
    pool_.call_wait([&] { queue.stop(); });
}

// What a peer leaves out, or only promises, mustn't stop all the rest, such as the keys that are typed.
TEST_F(msg_queue, goes_on_without_packets_that_never_come) {
    for (const bool has_begun : {false, true}) {
        queue_.reset(0);
        recorder_.take();
        if (has_begun)
            push(0, 255);
        queue_.push(make_ref<unnumbered_t>());
        string_t delivered = has_begun ? "0 (0) " : "(0) ";
        for (uint32_t number = 1; number < 1000; ++number) {
            push(number);
            delivered += string_format("%u (%u) ", number % 256, number % 256);
        }
        push(900); // too late
        expect(delivered);
        EXPECT_EQ(queue_.pending_count(), 0u);
    }
}

TEST_F(msg_queue, waits_for_the_last_part_of_a_picture_while_the_next_ones_come) {
    string_t delivered;
    for (uint32_t number = 0; number < 4; ++number) {
        for (uint32_t part = number ? 0 : 1; part < 200; ++part)
            push(number, 200);
        for (uint32_t part = 0; part < 200; ++part)
            delivered += string_format("%u ", number);
        delivered += string_format("(%u) ", number);
    }
    push(0, 200);
    expect(delivered);
}

TEST_F(msg_queue, starts_anew_when_nothing_is_being_delivered) {
    reset_during_delivery();
    expect("7 (7) 8 (8) ");
}

TEST_F(msg_queue, goes_on_as_before_when_its_listener_refuses_a_reset) {
    recorder_.allows_reset = false;
    reset_during_delivery();
    expect("(0) 1 (1) ");
    EXPECT_EQ(queue_.pending_count(), 2u);
}

TEST_F(msg_queue, keeps_what_comes_while_it_is_stopped) {
    pool_.call_wait([this] { queue_.stop(); });
    push(0);
    EXPECT_EQ(recorder_.take(), "");
    pool_.call_wait([this] { queue_.start(); });
    expect("0 (0) ");
}

} // namespace
} // namespace base
