#include "net/layered_stream.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>

#include "base/errors/exception.h"
#include "net/test_sockets.h"

namespace vorlix {
namespace {

using fiber::fiber_spawn;

// A tunnel that stands when the other end has answered its greeting.
class greeting_stream_t final : public layered_stream_t {
public:
    explicit greeting_stream_t(ref_ptr<stream_t> lower) { set_base(std::move(lower)); }

    result_t connect(deadline_t deadline) {
        return negotiate([&] { return greet(deadline); });
    }

private:
    result_t greet(deadline_t deadline) {
        uint8_t answer[2];
        result_t result = stream_write_all(lower(), bytes_of("hello"), deadline);
        if (result.is_success())
            result = stream_read_exact(lower(), answer, deadline);
        if (text_of(answer) == "??")
            throw invalid_state_exception_t();
        if (result.is_success() && text_of(answer) == "no") { // and it closes
            result = lower().reconnect(deadline);
            return result.is_success() ? greet(deadline) : result;
        }
        return result.is_success() && text_of(answer) != "ok" ? result_protocol_error : result;
    }
};

std::string read_text(stream_t& stream, size_t length) {
    std::string text(length, ' ');
    EXPECT_EQ(stream_read_exact(stream, {reinterpret_cast<uint8_t*>(text.data()), length}, enough_time),
              result_success);
    return text;
}

void answer(const ref_ptr<tcp_socket_t>& socket, char_view_t text) {
    EXPECT_EQ(read_text(*socket, 5), "hello");
    EXPECT_EQ(stream_write_all(*socket, bytes_of(text)), result_success);
}

TEST(layered_stream, passes_everything_through_once_it_stands) {
    run_in_fiber([] {
        const test_listener_t listener;
        const auto base = make_ref<tcp_socket_t>();
        ASSERT_EQ(base->connect(listener.address, listener.port, enough_time), result_success);
        const auto stream = make_ref<greeting_stream_t>(base);
        ref_ptr<tcp_socket_t> peer;
        listener.socket->unbind_loop();
        const auto server = fiber_spawn([&] {
            listener.socket->bind_current_loop();
            answer(listener.accept(), "no");
            peer = listener.accept();
            answer(peer, "ok");
            peer->unbind_loop();
        });
        ASSERT_EQ(stream->connect(enough_time), result_success);
        EXPECT_EQ(&stream->base(), base.get());
        EXPECT_EQ(stream->reconnect(enough_time), result_not_implemented);

        // The stream goes to another fiber, and outlives the one that made it.
        stream->unbind_loop();
        const auto user = fiber_spawn([&] {
            stream->bind_current_loop();
            EXPECT_EQ(stream_write_all(*stream, mixed_bytes(1'000'000), enough_time), result_success);
            EXPECT_EQ(read_text(*stream, 3), "bye");
            uint8_t more = 0;
            EXPECT_EQ(stream_read_exact(*stream, {&more, 1}, enough_time), result_closed);
        });
        user->watch();
        fiber::fiber_sleep(20);
        peer->bind_current_loop();
        EXPECT_TRUE(read_text(*peer, 1'000'000) == text_of(mixed_bytes(1'000'000)));
        EXPECT_EQ(stream_write_all(*peer, bytes_of("bye")), result_success);
        peer->close();
        EXPECT_TRUE(fiber::fiber_wait_for<fiber::quit_info_msg_t>(enough_time).message);
    });
}

TEST(layered_stream, tells_why_it_does_not_stand) {
    const struct {
        const char* answer;
        bool closes;
        uint32_t time;
        result_t result;
    } cases[] = {
        {"xx", false, enough_time, result_protocol_error},
        {"o", true, enough_time, result_closed},
        {"o", false, 50, result_timeout},
        {"??", false, enough_time, result_aborted},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.answer);
        run_in_fiber([&] {
            socket_pair_t pair;
            EXPECT_EQ(stream_write_all(*pair.far, bytes_of(c.answer)), result_success);
            if (c.closes)
                pair.far->close();
            EXPECT_EQ(make_ref<greeting_stream_t>(pair.near)->connect(c.time), c.result);
        });
    }
}

TEST(layered_stream, gives_up_when_its_user_is_to_end) {
    result_t result;
    run_in_fiber([&] {
        const socket_pair_t pair;
        pair.near->unbind_loop();
        const auto user =
            fiber_spawn([&] { result = make_ref<greeting_stream_t>(pair.near)->connect(enough_time); });
        fiber::fiber_sleep(20);
        user->quit();
    });
    EXPECT_EQ(result, result_quit);
}

} // namespace
} // namespace vorlix
