#pragma once

#include <cstdint>
#include <functional>
#include <map>

#include "base/threads/waitable.h"

namespace relay_server {

// The server's one thread: it waits for all descriptors at once, and for the time.
class loop_t {
public:
    class source_t {
    public:
        virtual void on_events(uint32_t events) = 0; // those of epoll

    protected:
        ~source_t() = default;
    };

    // Until the descriptor is closed. False where it can't be waited for, as a file.
    bool watch(int fd, uint32_t events, source_t& source);

    // Calls of the same time run in their order, those of 0 ms after all events that are there now.
    void after(uint32_t ms, std::function<void()> call);

    void run();
    void stop() { is_running_ = false; }

private:
    const base::fd_handle_t epoll_ = make_epoll();
    std::multimap<uint64_t, std::function<void()>> calls_; // by their time
    bool is_running_ = false;

    static base::fd_handle_t make_epoll();
    int wait_ms() const;
    void call_due();
};

} // namespace relay_server
