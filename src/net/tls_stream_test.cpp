/*
 * Tests the TLS stream against the openssl command as server and as client, and against itself
 * over a pair of connected sockets. Fibers on one thread play both ends of such a pair, and a
 * stream has to be unbound from one fiber before another binds and uses it. exchange() drives a
 * stream as a real caller would: it writes and reads until either stalls, requests what is lacking
 * and waits for a message. Several tests go around the TLS layer and write to, close or send
 * messages from the sockets below, to bring about ends and failures at a chosen moment.
 */
#include "net/tls_stream.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <random>
#include <string>
#include <vector>

#include "base/files/test_support.h"
#include "base/net/test_server.h"
#include "base/threads/msg_loop.h"
#include "net/packet_stream.h"
#include "net/test_identity.h"
#include "net/test_sockets.h"

namespace vorlix {
namespace {

using fiber::fiber_spawn;

// outcome() passes on the code of SSL_get_error(), where 1 is SSL_ERROR_SSL, a failure in the
// protocol itself.
constexpr result_t tls_failure(result_category_t::tls, 1);

ref_ptr<tls_stream_t> tls_over(ref_ptr<stream_t> lower, const tls_credentials_t& credentials) {
    auto stream = make_ref<tls_stream_t>(credentials);
    stream->set_base(std::move(lower));
    return stream;
}

// `openssl s_server`, which asks for a certificate as we do.
class openssl_server_t {
public:
    openssl_server_t(const test_identity_t& identity, const std::string& options,
                     const std::string& input = "exec ") {
        server_.write_file("identity", identity.pem_text());
        // Without a -key option, openssl takes the private key from the certificate's file too.
        // -Verify insists on a certificate from the client.
        const std::string command = "openssl s_server -accept " + server_.address() + ":" +
                                    std::to_string(server_.port()) + " -cert identity -Verify 1 " + options;
        // The default input "exec " puts openssl in the shell's place. Other callers pass the left
        // side of a pipe, which feeds what the server is to send.
        EXPECT_TRUE(server_.start({"/bin/sh", "-c", input + command}));
    }
    void write_file(const char* name, const char* text) const { server_.write_file(name, text); }

    ref_ptr<tls_stream_t> connect(const tls_credentials_t& credentials) const {
        ipv4_t address;
        EXPECT_TRUE(ipv4_parse(server_.address(), address));
        const auto socket = make_ref<tcp_socket_t>();
        EXPECT_EQ(socket->connect(address, server_.port(), enough_time), result_success);
        return tls_over(socket, credentials);
    }

private:
    test_server_t server_;
};

// `openssl s_client`, which sends one file and writes what it receives to another.
child_process_t openssl_client(const scratch_dir_t& folder, uint16_t port) {
    write_file(folder / "identity", test_identity_t().pem_text());
    return child_process_t([&] {
        // -quiet also keeps s_client from stopping at the end of its input, so it stays until the
        // server closes. Because of exec, the child's process id is that of openssl itself, which
        // a test needs to halt it.
        const std::string command =
            "cd " + std::string(folder.path().view()) +
            " && exec openssl s_client -quiet -cert identity -connect 127.0.0.1:" + std::to_string(port) +
            " < sent > received 2> log";
        return execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
    });
}

// Returns when both have ended.
void run_side_by_side(const callable_t<void()>& one, const callable_t<void()>& other) {
    const auto neighbour = fiber_spawn(one);
    // Set before the other one runs, so that the neighbour's end is noticed even if it comes
    // first.
    neighbour->watch();
    other();
    // The neighbour works with references to the caller's variables, so this must not return
    // before it has ended.
    EXPECT_TRUE(fiber::fiber_wait_for<fiber::quit_info_msg_t>(*neighbour, enough_time).message);
}

// Moves little at a time.
class narrow_stream_t final : public layered_stream_t {
public:
    explicit narrow_stream_t(ref_ptr<stream_t> lower) { set_base(std::move(lower)); }
    result_t read(std::span<uint8_t> buffer, uint32_t& count) override {
        // A short read is a normal answer from a stream, so a record reaches OpenSSL in many
        // parts.
        return layered_stream_t::read(buffer.first(std::min<size_t>(buffer.size(), 999)), count);
    }
    result_t write(std::span<const uint8_t> bytes, uint32_t& count) override {
        // Of a record with 16,384 bytes, more than 16,285 are left over after the first write, so
        // unsent_ is in use nearly all the time.
        return layered_stream_t::write(bytes.first(std::min<size_t>(bytes.size(), 99)), count);
    }
};

// Two ends of a connection, which both belong to the calling fiber.
struct tls_pair_t {
    explicit tls_pair_t(bool is_narrow = false) {
        const test_identity_t identity;
        ref_ptr<stream_t> lower = sockets.near;
        if (is_narrow)
            lower = make_ref<narrow_stream_t>(lower);
        near = tls_over(lower, *identity.credentials());
        // Each start() needs the other end to answer, so they have to run in two fibers. The far
        // end uses a helper and the near one doesn't, which covers both ways through the
        // handshake.
        run_side_by_side(
            [&] {
                far = tls_over(sockets.far, *identity.credentials());
                msg_loop_t helper;
                helper.start("helper");
                EXPECT_EQ(far->start(false, enough_time, &helper), result_success);
                // The stream was bound to the neighbour, which ends here. The calling fiber takes
                // it over below.
                far->unbind_loop();
            },
            [&] { EXPECT_EQ(near->start(true, enough_time), result_success); });
        far->bind_current_loop();
    }

    const socket_pair_t sockets;
    ref_ptr<tls_stream_t> near, far;
};

std::string read_text(stream_t& stream, size_t length) {
    std::string text(length, ' ');
    EXPECT_EQ(stream_read_exact(stream, {reinterpret_cast<uint8_t*>(text.data()), length}, enough_time),
              result_success);
    return text;
}

// Sends and receives at the same time, in pieces of all sizes.
std::string exchange(stream_t& stream, char_view_t sent, size_t expected) {
    // Without a seed the sizes are the same in each run, so a failure can be repeated.
    std::minstd_rand random;
    std::string received;
    while ((!sent.empty() || received.size() < expected) && !testing::Test::HasFailure()) {
        uint32_t count = 0;
        // From 0 to 49,999 bytes. An empty piece is fine: it writes nothing and succeeds.
        const char_view_t piece = sent.substr(0, random() % 50000);
        EXPECT_EQ(stream.write(bytes_of(piece), count), result_success);
        sent.remove_prefix(count);

        uint8_t buffer[50000];
        // Never asks for more than is still expected. Once all has come the size is 0, and the
        // read merely confirms that the stream is still open.
        const size_t size = std::min<size_t>(random() % sizeof(buffer) + 1, expected - received.size());
        EXPECT_EQ(stream.read({buffer, size}, count), result_success);
        received += text_of({buffer, count});
        // Fewer bytes than asked for mean that the stream has run dry. After a full read more may
        // be there already, so the next turn simply reads again.
        if (count < size)
            stream.request_readable();
        if (!sent.empty())
            stream.request_writable();
        // Goes on without waiting only if the read was full and nothing is left to send, since
        // then no request is pending.
        if ((count < size || !sent.empty()) &&
            !fiber::fiber_wait_for<readable_msg_t, writable_msg_t>(stream, enough_time).message)
            break;
    }
    return received;
}

TEST(tls_stream, talks_to_an_openssl_server) {
    const test_identity_t identity;
    const openssl_server_t server(identity, "-rev"); // answers each line with its letters in reverse
    run_in_fiber([&] {
        const auto stream = server.connect(*test_identity_t().credentials());
        uint32_t count = 1;
        // Before the handshake nothing may go out, and the count must be set back from 1 to 0.
        EXPECT_EQ(stream->write(bytes_of("x"), count), result_invalid_state);
        EXPECT_EQ(count, 0u);
        ASSERT_EQ(stream->start(true, enough_time), result_success);
        EXPECT_EQ(stream->peer_certificate(), identity.certificate->fingerprint());
        EXPECT_TRUE(stream->cipher_text().wildcard_match("*TLSv1.2 Kx=* Au=* Enc=* Mac=*"));
        // The description from OpenSSL has padded columns, which cipher_text() narrows to single
        // spaces.
        EXPECT_EQ(stream->cipher_text().find("  "), string_t::not_found);
        EXPECT_EQ(stream->layer(0), stream.get());
        // Asks the socket for its own layer 0, and it has none to show.
        EXPECT_EQ(stream->layer(1), nullptr);

        // The second write follows without a wait for writable. Together they make 23 characters
        // with the line break, as many as the answer.
        for (const char* const text : {"two writes ", "in one turn\n"})
            EXPECT_EQ(stream->write(bytes_of(text), count), result_success);
        EXPECT_EQ(read_text(*stream, 23), "nrut eno ni setirw owt\n");

        std::minstd_rand random;
        std::string lines, answers;
        // Each line has fewer than 10,000 letters. Empty ones may occur and come back empty.
        while (lines.size() < 3'000'000) {
            std::string line(random() % 10000, ' ');
            for (char& c : line)
                c = static_cast<char>('a' + random() % 26);
            lines += line + '\n';
            answers += std::string(line.rbegin(), line.rend()) + '\n';
        }
        // Compared inside EXPECT_TRUE, because EXPECT_EQ would print megabytes of text on a
        // failure.
        EXPECT_TRUE(exchange(*stream, lines, answers.size()) == answers);

        // The server takes this line as a request to end the connection, so the reader must see an
        // orderly end and no failure.
        EXPECT_EQ(stream_write_all(*stream, bytes_of("CLOSE\n")), result_success);
        uint8_t byte = 0;
        EXPECT_EQ(stream_read_exact(*stream, {&byte, 1}, enough_time), result_closed);
    });
}

TEST(tls_stream, receives_what_comes_together_with_the_end_of_the_handshake) {
    // The shell holds the greeting back until the file has something in it. The long sleep keeps
    // the pipe open, or the server would see the end of its input.
    const openssl_server_t server(test_identity_t(),
                                  "-quiet",
                                  "(until [ -s greeting ]; do sleep 0.01; done; cat greeting; sleep 600) | ");
    run_in_fiber([&] {
        const auto stream = server.connect(*test_identity_t().credentials());
        fiber_spawn([&] {
            // The first bytes from the server show that the handshake is under way but still lacks
            // the server's last message.
            while (!dynamic_cast<tcp_socket_t&>(stream->base()).bytes_received() && fiber::fiber_sleep(1)) {
            }
            server.write_file("greeting", "hello");
            usleep(200'000); // nothing is read on this thread until the greeting is there too
        });
        ASSERT_EQ(stream->start(true, enough_time), result_success);
        // OpenSSL may have read the greeting together with that last message. The socket then has
        // nothing more to announce, and the stream must find the bytes in the session.
        stream->request_readable();
        EXPECT_EQ(stream_wait_for<readable_msg_t>(*stream, enough_time), result_success);
        EXPECT_EQ(read_text(*stream, 5), "hello");
    });
}

TEST(tls_stream, accepts_an_openssl_client_and_sends_everything_before_it_closes) {
    const scratch_dir_t folder;
    const auto back = mixed_bytes(3'000'000);
    // Reversed, so that the two directions carry different bytes and a mix-up would show.
    const std::string there(back.rbegin(), back.rend());
    write_file(folder / "sent", there);
    run_in_fiber([&] {
        const test_listener_t listener;
        // Started once the listener exists, so that the client finds an open port.
        auto client = openssl_client(folder, listener.port);
        {
            const auto stream = tls_over(listener.accept(), *test_identity_t().credentials());
            ASSERT_EQ(stream->start(false, enough_time), result_success);
            EXPECT_TRUE(exchange(*stream, text_of(back), there.size()) == there);
            // exchange() returns when the stream has taken everything, though a part of the last
            // record may still wait in it. Leaving the block before this message would cut the
            // client off.
            stream->request_writable();
            EXPECT_EQ(stream_wait_for<writable_msg_t>(*stream, enough_time), result_success);
        }
        // The client ends only after the stream has gone at the end of the block. Then its file is
        // complete.
        client.wait();
        EXPECT_TRUE(read_file(folder / "received") == text_of(back));
    });
}

TEST(tls_stream, needs_no_more_than_a_lower_stream_that_moves_little_at_a_time) {
    run_in_fiber([] {
        const tls_pair_t pair(true);
        const auto there = mixed_bytes(300'000);
        const std::vector back(there.rbegin(), there.rend());
        // exchange() waits for messages in the fiber that calls it, so the far end moves to the
        // neighbour and is bound again there.
        pair.far->unbind_loop();
        run_side_by_side(
            [&] {
                pair.far->bind_current_loop();
                EXPECT_TRUE(exchange(*pair.far, text_of(back), there.size()) == text_of(there));
            },
            [&] { EXPECT_TRUE(exchange(*pair.near, text_of(there), back.size()) == text_of(back)); });
    });
}

TEST(tls_stream, tells_whether_it_trusts_the_other_end) {
    // With the same name on both, the right issuer can't be picked by name alone; the signature
    // has to fit.
    const test_identity_t before, authority; // both have one name
    // Where self-signed ones are accepted, nothing is on the trusted list, so a certificate from
    // an authority fails even though it is in order. Dates count only for those that an authority
    // has signed, and one from the future gives result_wrong_clock instead of result_untrusted.
    const struct {
        const char* what;
        test_identity_t shown;
        const char* options;
        bool accepts_self_signed;
        result_t result;
    } cases[] = {
        {"signed by itself", test_identity_t(), "", true, result_success},
        {"signed by itself, to a server", test_identity_t(), "", false, result_untrusted},
        {"from a trusted authority", test_identity_t(&authority), "", false, result_success},
        {"from the authority before it", test_identity_t(&before), "", false, result_success},
        {"trusted itself", authority, "", false, result_success},
        {"from an unknown authority", test_identity_t(&authority), "", true, result_untrusted},
        {"expired, signed by itself", test_identity_t(nullptr, -1), "", true, result_success},
        {"from tomorrow, signed by itself", test_identity_t(nullptr, 99999, 86400), "", true, result_success},
        {"expired", test_identity_t(&authority, -1), "", false, result_untrusted},
        {"from tomorrow", test_identity_t(&authority, 99999, 86400), "", false, result_wrong_clock},
        {"of an old installation", test_identity_t(1024), "-cipher DEFAULT@SECLEVEL=1", true, result_success},
        {"TLS 1.3 only", test_identity_t(), "-tls1_3", true, tls_failure},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const openssl_server_t server(c.shown, std::string("-rev ") + c.options);
        const auto credentials = test_identity_t().credentials();
        credentials->accept_self_signed = c.accepts_self_signed;
        // Both authorities are listed, the older one first, so a certificate from either has to be
        // matched with the right one.
        if (!c.accepts_self_signed)
            credentials->trusted = {before.certificate, authority.certificate};
        run_in_fiber([&] {
            const auto stream = server.connect(*credentials);
            EXPECT_EQ(stream->start(true, enough_time), c.result);
            uint32_t count = 0;
            // After a failed handshake state_ is still result_invalid_state, and no byte may get
            // through.
            EXPECT_EQ(stream->write(bytes_of("x"), count).is_success(), c.result.is_success());
        });
    }
}

TEST(tls_stream, gives_up_a_handshake_that_stops) {
    const scratch_dir_t folder;
    write_file(folder / "sent", "");
    run_in_fiber([&] {
        const test_listener_t listener;
        const auto client = openssl_client(folder, listener.port);
        const auto socket = listener.accept();
        // Waits until the client's first message is there, but leaves it unread, so the handshake
        // below still gets it.
        socket->request_readable();
        ASSERT_EQ(stream_wait_for<readable_msg_t>(*socket, enough_time), result_success);
        // The connection stays open while the process is halted, so the only way out is the
        // deadline.
        kill(client.pid(), SIGSTOP);
        EXPECT_EQ(tls_over(socket, *test_identity_t().credentials())->start(false, 200), result_timeout);

        const socket_pair_t pair;
        pair.far->unbind_loop();
        run_side_by_side(
            [&] {
                pair.far->bind_current_loop();
                pair.far->request_readable();
                EXPECT_EQ(stream_wait_for<readable_msg_t>(*pair.far, enough_time), result_success);
                // The near end's first message is taken out before closing. Closing a socket with
                // unread bytes can reset the connection, and the near end would then get another
                // error.
                uint8_t greeting[4096];
                uint32_t count = 0;
                EXPECT_EQ(pair.far->read(greeting, count), result_success);
                // The first three bytes of a record header, which has five: type 22 for a
                // handshake, then version 3.3 for TLS 1.2. The session is left waiting for the
                // rest when the end comes.
                EXPECT_EQ(pair.far->write(bytes_of("\x16\x03\x03"), count), result_success);
                pair.far->close();
            },
            [&] {
                const auto stream = tls_over(pair.near, *test_identity_t().credentials());
                EXPECT_EQ(stream->start(true, enough_time), result_closed);
            });
    });
}

TEST(tls_stream, gives_the_last_bytes_before_it_tells_the_end) {
    run_in_fiber([] {
        const tls_pair_t pair;
        // These make two records. Reading the first one usually brings both into OpenSSL, so
        // "words" is already there when the connection ends.
        for (const char* const text : {"last", "words"})
            EXPECT_EQ(stream_write_all(*pair.far, bytes_of(text)), result_success);
        EXPECT_EQ(read_text(*pair.near, 4), "last");
        pair.sockets.far->close();
        pair.sockets.near->send<error_msg_t>(result_aborted); // as when the line breaks
        fiber::fiber_sleep(20);
        // The stream has kept the error to itself for the writing side, because there is still
        // something to read.
        EXPECT_FALSE(fiber::calling_fiber().has_messages());

        EXPECT_EQ(read_text(*pair.near, 5), "words");
        uint8_t byte = 0;
        EXPECT_EQ(stream_read_exact(*pair.near, {&byte, 1}, enough_time), result_closed);
    });
}

TEST(tls_stream, wakes_a_writer_when_the_connection_ends) {
    for (const bool is_closed : {false, true}) {
        SCOPED_TRACE(is_closed);
        run_in_fiber([&] {
            const tls_pair_t pair;
            for (const char* const text : {"last", "words"})
                EXPECT_EQ(stream_write_all(*pair.far, bytes_of(text)), result_success);
            EXPECT_EQ(read_text(*pair.near, 4), "last");
            run_side_by_side(
                [&] {
                    fiber::fiber_sleep(50);
                    if (is_closed)
                        pair.sockets.far->close();
                    else
                        pair.sockets.near->send<error_msg_t>(result_aborted);
                },
                [&] {
                    // Far more than the connection holds while nobody reads at the other end, so
                    // the writer is waiting when the neighbour acts.
                    const auto much = mixed_bytes(20'000'000);
                    const result_t result = stream_write_all(*pair.near, much, enough_time);
                    // When the socket closes, the system's own error comes through. When a message
                    // tells of the failure, its result has to reach the writer unchanged.
                    EXPECT_TRUE(is_closed ? result.category == result_category_t::posix
                                          : result == result_aborted)
                        << result.to_string().c_str();
                });
            // The failed write must not cost the reader what had come before.
            EXPECT_EQ(read_text(*pair.near, 5), "words");
        });
    }
}

TEST(tls_stream, fails_to_write_when_the_other_end_has_gone) {
    run_in_fiber([] {
        const tls_pair_t pair;
        uint32_t count = 0;
        uint8_t byte = 0;
        EXPECT_EQ(stream_write_all(*pair.near, bytes_of("nobody reads this")), result_success);
        // Nothing is left to read here, unlike in the test before, so the failure can't be held
        // back on account of waiting bytes.
        EXPECT_EQ(pair.near->read({&byte, 1}, count), result_success);
        EXPECT_EQ(count, 0u);
        pair.sockets.far->close();
        fiber::fiber_sleep(20);
        const result_t result = stream_write_all(*pair.near, mixed_bytes(1'000'000), enough_time);
        EXPECT_EQ(result.category, result_category_t::posix) << result.to_string().c_str();
    });
}

// Its owner may let go of it in the middle of something, such as taking it out of a list.
TEST(tls_stream, goes_with_all_its_layers_before_others_run) {
    run_in_fiber([] {
        tls_pair_t pair;
        // The pair gives up its reference, so the packet stream is the only one to hold the TLS
        // stream and lets go of it when it ends.
        auto packets = make_ref<packet_stream_t>(std::exchange(pair.near, nullptr));
        packets->set_reading(true);
        fiber::fiber_sleep(10);
        bool has_run = false;
        // Ready to run, but its turn comes only when this fiber waits. If it has run by the check
        // below, then letting go of the layers has waited somewhere.
        fiber_spawn([&] { has_run = true; });
        packets = nullptr;
        EXPECT_FALSE(has_run);

        uint32_t count = 0; // the socket is free for another owner
        // Works only if the layers have unbound the socket on their way out.
        pair.sockets.near->bind_current_loop();
        EXPECT_EQ(pair.sockets.near->write(bytes_of("x"), count), result_success);
        fiber::fiber_sleep(10);
        EXPECT_TRUE(has_run);
    });
}

TEST(tls_stream, ends_at_a_record_that_somebody_has_changed) {
    run_in_fiber([] {
        const tls_pair_t pair;
        uint32_t count = 0;
        // Type 23 for application data, version 3.3, then the length 0x0020, which are the 32
        // letters that follow. The zero byte needs a string of its own, since inside the literal
        // it would end the text.
        const std::string record = "\x17\x03\x03" + std::string(1, 0) + "\x20" + std::string(32, 'x');
        EXPECT_EQ(pair.sockets.far->write(bytes_of(record), count), result_success);
        uint8_t byte = 0;
        EXPECT_EQ(stream_read_exact(*pair.near, {&byte, 1}, enough_time), tls_failure);
        // The session isn't asked again after a failure. state_ keeps the first reason and gives
        // it to readers and writers alike.
        EXPECT_EQ(pair.near->read({&byte, 1}, count), tls_failure);
        EXPECT_EQ(pair.near->write({&byte, 1}, count), tls_failure);
    });
}

} // namespace
} // namespace vorlix
