#include "protocol/record_dispatch_queue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "base/threads/test_support.h"

namespace base {
namespace {

template <uint8_t type>
struct numbered_t : packet_class_t<numbered_t<type>, type> {
    explicit numbered_t(uint32_t number = 0) {
        this->value = number;
        ++alive;
    }
    ~numbered_t() override { --alive; }
    void fields(record_io_t& io) override { io.u32(this->value); }

    static inline std::atomic<int> alive = 0;
};
using order_t = numbered_t<1>;
using note_t = numbered_t<2>;

class record_dispatch_queue : public testing::Test {
protected:
    record_dispatch_queue() {
        log_set_file_path("/dev/null");
        pool_.start();
    }
    ~record_dispatch_queue() override {
        stop();
        queue_.reset();
        EXPECT_EQ(order_t::alive + note_t::alive, 0);
    }
    void start() {
        pool_.call_wait([this] { queue_->start(); });
    }
    void stop() {
        pool_.call_wait([this] { queue_->stop(); });
    }

    worker_pool_t pool_{4};
    std::optional<record_dispatch_queue_t> queue_{pool_};
};

TEST_F(record_dispatch_queue, has_records_handled_one_at_a_time_and_in_order) {
    std::vector<uint32_t> handled; // not atomic: the sanitizer sees two handlers that run at once
    semaphore_t done;
    queue_->add_handler(record_handler<order_t>([&](const ref_ptr<order_t>& order) {
        handled.push_back(order->value);
        if (order->value == 999)
            queue_->post(make_ref<note_t>(1000));
        throw invalid_state_exception_t(); // which doesn't stop the others
    }));
    queue_->add_handler(record_handler<note_t>([&](const ref_ptr<note_t>& note) {
        handled.push_back(note->value);
        done.post();
    }));
    for (uint32_t i = 0; i < 1000; ++i) {
        if (i == 500)
            start();
        queue_->post(make_ref<order_t>(i));
        queue_->post(make_ref<numbered_t<3>>()); // has no handler
    }
    ASSERT_TRUE(done.timed_wait(30000));
    std::vector<uint32_t> all(1001);
    std::iota(all.begin(), all.end(), 0);
    EXPECT_EQ(handled, all);
}

TEST_F(record_dispatch_queue, keeps_what_is_left_when_it_stops) {
    semaphore_t inside, go_on;
    std::atomic<int> handled = 0;
    queue_->add_handler(record_handler<order_t>([&](const ref_ptr<order_t>&) {
        if (handled++ == 0) {
            inside.post();
            go_on.wait();
        }
    }));
    start();
    for (int i = 0; i < 3; ++i)
        queue_->post(make_ref<order_t>());
    inside.wait();
    std::thread stopper([this] { stop(); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20)); // most often it waits for the handler by then
    go_on.post();
    stopper.join();
    const int before = handled;
    queue_->post(make_ref<order_t>());
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(handled, before);

    start();
    EXPECT_TRUE(eventually([&] { return handled == 4; }));
    stop();
    queue_->post(make_ref<order_t>()); // goes with the queue
}

// Sessions come and go while their link is open.
TEST_F(record_dispatch_queue, never_calls_a_handler_that_was_removed) {
    start();
    for (int round = 0; round < 200; ++round) {
        auto count = std::make_unique<int>(0);
        queue_->add_handler(record_handler<order_t>([&](const ref_ptr<order_t>&) { ++*count; }));
        for (int i = 0; i < 5; ++i)
            queue_->post(make_ref<order_t>());
        queue_->remove_handler(1);
        count.reset();
    }
    semaphore_t removed;
    queue_->add_handler(record_handler<note_t>([&](const ref_ptr<note_t>&) {
        queue_->remove_handler(2); // itself
        removed.post();
    }));
    queue_->post(make_ref<note_t>());
    EXPECT_TRUE(removed.timed_wait(30000));
}

TEST(record_handler, lets_a_link_read_its_class_and_takes_no_other) {
    struct receiver_t {
        void on_order(const ref_ptr<order_t>& order) { last = order->value; }
        uint32_t last = 0;
    } receiver;
    const record_handler_t handler = record_handler<order_t>(&receiver, &receiver_t::on_order);
    prot_registry_t registry;
    handler.add_reader(registry);
    EXPECT_TRUE(registry.has(1));

    struct other_t : packet_class_t<other_t, 1> {};
    EXPECT_FALSE(handler.call(make_ref<other_t>()));
    EXPECT_TRUE(handler.call(make_ref<order_t>(5)));
    EXPECT_EQ(receiver.last, 5u);
}

} // namespace
} // namespace base
