/*
 * Tests a channel on a worker pool against a service that runs as a fiber in its own thread, over
 * a real pair of link ends. Each test sets its handlers first, then hands start() the service's
 * code, and uses semaphores to wait across the threads. The fixture takes both sides down:
 * stopping the channel ends the link, which lets the service's fiber finish.
 */
#include "ipc/ipc_channel.h"

#include <gtest/gtest.h>

#include <thread>

#include "actor/test_run.h"
#include "base/threads/test_support.h"
#include "base/threads/worker_pool.h"
#include "ipc/ipc_port.h"
#include "ipc/session_channel.h"
#include "ipc/test_client.h"

namespace app {
namespace {

// A process with a pool, whose service is a fiber in a thread of its own.
class ipc_channel : public testing::Test {
protected:
    // quiet_ is declared before pool_, so logging is already turned off when the workers start.
    ipc_channel() {
        auto [service, process] = make_link();
        service_end_ = std::move(service);
        channel_.emplace(pool_, std::move(process));
        pool_.start();
    }
    // The channel stops before the join, since a fiber that still waits for messages leaves only
    // when its link ends. The pool stops last because call_wait() needs it.
    ~ipc_channel() override {
        pool_.call_wait([&] { channel_->stop(); });
        if (service_.joinable())
            service_.join();
        pool_.stop();
    }
    void start(const callable_t<void(const ref_ptr<ipc_port_t>&)>& serve) {
        service_ = std::thread([this, serve] {
            fiber::run_in_fiber([&] { serve(make_ref<ipc_port_t>(std::move(service_end_))); });
        });
        pool_.call_wait([&] { channel_->start(); });
    }

    struct quiet_t {
        quiet_t() { log_nowhere(); }
    } quiet_;
    worker_pool_t pool_{3};
    link_end_t service_end_;
    std::optional<ipc_channel_t> channel_;
    std::thread service_;
};

// The service echoes each forwarded record unchanged, so the samples must come back through the
// same session with channel 3 and key 7, in order and whole.
TEST_F(ipc_channel, carries_what_two_computers_say) {
    constexpr uint32_t count = 500;
    session_channel_t peer(*channel_);
    semaphore_t done;
    uint32_t received = 0;
    peer.add_handler(record_handler<sample_t>([&](const ref_ptr<sample_t>& sample) {
        EXPECT_EQ(sample->number, received++);
        EXPECT_TRUE(sample->is_right());
        if (received == count)
            done.post();
    }));
    start([](const ref_ptr<ipc_port_t>& link) {
        // A type that isn't registered would arrive as a blob message, and the cast below would
        // end the loop at the first record.
        link->records().add<local::session_forward_t>();
        link->start();
        while (const auto message = fiber::fiber_receive()) {
            const auto forward = vorlix::record_cast<local::session_forward_t>(*message, *link);
            if (!forward)
                break;
            EXPECT_EQ(forward->channel, 3);
            EXPECT_EQ(forward->key, 7);
            link->send(*forward);
        }
    });
    // Every 50th sample is large, such as 250000 for number 50 and 2250000 for number 450, while
    // number 49 stays at 49. Small and large records thus alternate on one link.
    for (uint32_t number = 0; number < count; ++number)
        peer.send(sample_t(number, number % 50 ? number : number * 5000), 3, 7);
    done.wait();
}

TEST_F(ipc_channel, lets_the_sender_notice_a_slow_handler) {
    constexpr uint32_t count = 100, size = 100000;
    semaphore_t may_go_on, is_full;
    std::atomic<uint32_t> received = 0;
    std::atomic<bool> has_ended = false;
    // Holding the first sample back blocks all later ones, as handlers run one at a time, so
    // received stays 0 until the test has seen the sender run full.
    channel_->add_handler(record_handler<sample_t>([&](const ref_ptr<sample_t>& sample) {
        if (sample->number == 0)
            may_go_on.wait();
        EXPECT_EQ(sample->number, received++);
    }));
    channel_->set_handler([&] {
        EXPECT_EQ(received, count);
        has_ended = true;
    });
    start([&](const ref_ptr<ipc_port_t>& link) {
        link->start();
        for (uint32_t number = 0; number < count; ++number) {
            link->send(sample_t(number, size));
            // Nothing pending means the link took the whole record. Otherwise the fiber waits for
            // room before it sends more, and is_full may be posted several times, of which the
            // test needs one.
            if (link->pending_output() == 0)
                continue;
            is_full.post();
            link->request_writable();
            EXPECT_TRUE(fiber::fiber_wait_for<vorlix::writable_msg_t>(*link).message);
        }
    });
    is_full.wait();
    EXPECT_EQ(received, 0u);
    may_go_on.post();
    // The service's function returns after its last sample and drops its port. The channel must
    // still deliver what is left before it reports the end, which the end handler checks by the
    // count.
    EXPECT_TRUE(eventually([&] { return has_ended.load(); }));
    EXPECT_FALSE(channel_->is_connected());
}

TEST_F(ipc_channel, gets_a_link_for_each_session) {
    semaphore_t done;
    std::optional<ipc_channel_t> session;
    channel_->set_connect_handler([&] {
        // The sample may already be waiting in the new link, so its handler is added before the
        // session starts to read.
        session.emplace(pool_, channel_->accept());
        session->add_handler(record_handler<sample_t>([&](const ref_ptr<sample_t>&) { done.post(); }));
        pool_.call([&] { session->start(); });
    });
    start([&](const ref_ptr<ipc_port_t>& link) {
        link->start();
        const auto opened = link->open_link();
        // Sending doesn't need start(), which only begins the reading of what comes in.
        opened->send(sample_t(1, 1));
        opened->start();
        EXPECT_TRUE(fiber::fiber_wait_for<vorlix::close_msg_t>(*opened).message);
    });
    done.wait();
    // Stopping here also ends the service's wait for the close message. The session's destructor
    // then finds it stopped and has nothing to do.
    pool_.call_wait([&] { session->stop(); });
}

// A fiber that is busy gets no more than the link's share of memory, and all of it in the end.
TEST_F(ipc_channel, waits_for_a_fiber_that_is_behind) {
    constexpr uint32_t count = 100, size = 100000;
    semaphore_t is_read;
    start([&](const ref_ptr<ipc_port_t>& link) {
        link->records().add<sample_t>();
        link->start();
        // The sleep lets the port read as far as its limit allows while no message is taken.
        fiber::fiber_sleep(50);
        // At about 100256 counted bytes a sample, ten make 1002560, still below the port's
        // 1048576, and the eleventh goes over it. So 11 samples wait, and 12 leaves room for one
        // other message.
        EXPECT_LE(fiber::calling_fiber().take_notices(*link).size(), 12u);
        uint32_t received = 0;
        // Up to 12 samples may have gone with the messages taken above, so 88 more are enough.
        // Messages of other kinds are skipped without being counted.
        while (!vorlix::record_cast<sample_t>(*fiber::fiber_receive(), *link) || ++received < count - 12) {
        }
        is_read.post();
    });
    for (uint32_t number = 0; number < count; ++number)
        channel_->send(sample_t(number, size));
    is_read.wait();
}

} // namespace
} // namespace app
