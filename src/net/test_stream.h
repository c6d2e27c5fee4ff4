#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "actor/test_run.h"
#include "actor/wait.h"
#include "net/stream.h"

// For tests only.
namespace vorlix {

// A stream whose other end is the test: that puts bytes into `incoming`, finds in `written` what the stream
// was given, and calls go_on() when it has changed something.
class test_stream_t final : public stream_t {
public:
    byte_fifo_t incoming;
    result_t end = result_success; // what reading gives when everything has been read
    size_t piece = SIZE_MAX;       // no more is read at a time
    byte_fifo_t written;
    size_t room = SIZE_MAX; // for what is written

    void go_on() {
        if (can_read() && std::exchange(readable_requested_, false))
            port_actor_t::send<readable_msg_t>();
        if (room > 0 && std::exchange(writable_requested_, false))
            port_actor_t::send<writable_msg_t>();
    }

    result_t read(std::span<uint8_t> buffer, uint32_t& count) override {
        count = static_cast<uint32_t>(std::min({buffer.size(), size_t{incoming.size()}, piece}));
        std::copy_n(incoming.unread().begin(), count, buffer.begin());
        incoming.consume(count);
        return count > 0 ? result_success : end;
    }
    result_t write(std::span<const uint8_t> bytes, uint32_t& count) override {
        count = static_cast<uint32_t>(std::min(bytes.size(), room));
        written.append(bytes.first(count));
        room -= count;
        return result_success;
    }
    void request_readable() override {
        readable_requested_ = true;
        go_on();
    }
    void request_writable() override {
        writable_requested_ = true;
        go_on();
    }

private:
    bool can_read() const { return !incoming.is_empty() || !end.is_success(); }

    bool readable_requested_ = false;
    bool writable_requested_ = false;
};

// The messages that the calling fiber receives until nothing has come for a while.
inline std::vector<ref_ptr<fiber::msg_t>> receive_all() {
    std::vector<ref_ptr<fiber::msg_t>> messages;
    while (auto got = fiber::fiber_wait_if([](const fiber::msg_t&) { return true; }, 20).message)
        messages.push_back(std::move(got));
    return messages;
}

} // namespace vorlix
