// Calls from one thread to another beside the least that does it, and the way from a call to a worker of a
// pool beside a thread that waits for an eventfd with epoll.

#include <benchmark/benchmark.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "base/threads/worker_pool.h"

namespace {

using namespace base;

constexpr int batch = 1000;

class plain_loop_t {
public:
    void post(std::function<void()> call) {
        {
            const std::lock_guard guard(mutex_);
            queue_.push_back(std::move(call));
        }
        posted_.notify_one();
    }
    ~plain_loop_t() {
        post(nullptr);
        thread_.join();
    }

private:
    void run() {
        for (;;) {
            std::unique_lock lock(mutex_);
            posted_.wait(lock, [this] { return !queue_.empty(); });
            const auto call = std::move(queue_.front());
            queue_.pop_front();
            lock.unlock();
            if (!call)
                return;
            call();
        }
    }

    std::mutex mutex_;
    std::condition_variable posted_;
    std::deque<std::function<void()>> queue_;
    std::thread thread_{[this] { run(); }};
};

template <class Loop>
void post(benchmark::State& state, Loop& loop) {
    int64_t sum = 0;
    semaphore_t done;
    while (state.KeepRunningBatch(batch)) {
        for (int i = 1; i < batch; ++i)
            loop.post([&sum, i] { sum += i; });
        loop.post([&done] { done.post(); });
        done.wait();
    }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(state.iterations());
}

void post_ours(benchmark::State& state) {
    msg_loop_t loop;
    loop.start("bench");
    post(state, loop);
}
BENCHMARK(post_ours)->Name("post/ours")->UseRealTime();

void post_plain(benchmark::State& state) {
    plain_loop_t loop;
    post(state, loop);
}
BENCHMARK(post_plain)->Name("post/plain")->UseRealTime();

// What a handler does: it tells when it was reached. The middle one of many delays counts, because a busy
// machine stretches some of them a hundredfold.
class arrival_t {
public:
    void arrive() { time_ = now(); }

    template <class Signal>
    void measure(benchmark::State& state, Signal signal) {
        std::vector<int64_t> delays(501);
        for (auto _ : state) {
            for (int64_t& delay : delays) {
                std::this_thread::sleep_for(std::chrono::microseconds(50)); // the other thread sleeps again
                time_ = 0;
                const int64_t start = now();
                signal();
                while (time_ == 0)
                    std::this_thread::yield();
                delay = time_ - start;
            }
            std::ranges::nth_element(delays, delays.begin() + 250);
            state.SetIterationTime(static_cast<double>(delays[250]) / 1e9);
        }
    }

private:
    static int64_t now() { return std::chrono::steady_clock::now().time_since_epoch().count(); }

    std::atomic<int64_t> time_ = 0;
};

void signal_ours(benchmark::State& state) {
    arrival_t arrival;
    worker_pool_t pool(4);
    pool.start();
    arrival.measure(state, [&] { pool.workers().post([&] { arrival.arrive(); }); });
}
BENCHMARK(signal_ours)->Name("call to worker/ours")->UseManualTime()->Iterations(5);

void signal_plain(benchmark::State& state) {
    arrival_t arrival;
    const int event = eventfd(0, EFD_CLOEXEC);
    std::atomic<bool> is_over = false;
    std::thread waiter([&] {
        const int poller = epoll_create1(EPOLL_CLOEXEC);
        epoll_event watched{.events = EPOLLIN, .data = {.fd = event}};
        epoll_ctl(poller, EPOLL_CTL_ADD, event, &watched);
        while (!is_over) {
            epoll_wait(poller, &watched, 1, -1);
            eventfd_t signals;
            eventfd_read(event, &signals);
            arrival.arrive();
        }
        close(poller);
    });
    arrival.measure(state, [&] { eventfd_write(event, 1); });
    is_over = true;
    eventfd_write(event, 1);
    waiter.join();
    close(event);
}
BENCHMARK(signal_plain)->Name("call to worker/plain")->UseManualTime()->Iterations(5);

} // namespace
