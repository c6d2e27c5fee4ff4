#pragma once

#include <cstdint>
#include <span>

#include "base/crypto/tls.h"
#include "base/threads/dispatcher.h"
#include "net/layered_stream.h"
#include "net/tls_credentials.h"

namespace vorlix {

// TLS over another stream.
//
//   const auto stream = make_ref<tls_stream_t>(*credentials);
//   stream->set_base(socket);
//   result_t result = stream->start(true, 15000);
//   if (result.is_success() && stream->peer_certificate() == expected)
//       use(stream);
//
// Records go straight between the lower stream and the caller's memory. Of what the lower stream doesn't take
// at once, one record at the most waits here. A writable_msg_t tells that it has gone too: whoever lets go of
// the stream before cuts it off.
class tls_stream_t final : public layered_stream_t {
public:
    explicit tls_stream_t(const tls_credentials_t& credentials) // raises as make_context() does
        : context_(credentials.make_context()) {}

    // The handshake. Until it has succeeded, reading and writing are a result_invalid_state. Its arithmetic
    // takes a millisecond, which another thread may spend where many call.
    result_t start(bool is_client, deadline_t deadline, dispatcher_t* helper = nullptr);

    blob_t peer_certificate() const; // its fingerprint; without a block when there is none
    string_t cipher_text() const;    // a line about the cipher in use

    result_t read(std::span<uint8_t> buffer, uint32_t& count) override;
    result_t write(std::span<const uint8_t> bytes, uint32_t& count) override;
    void request_readable() override;
    void request_writable() override;
    stream_t* layer(uint32_t n) override { return n ? lower().layer(n - 1) : this; }

private:
    bio_handle_t make_transport();
    result_t shake_hands(deadline_t deadline, dispatcher_t* helper);
    result_t receive_encrypted();
    result_t outcome(int returned, const openssl_errors_t& errors) const;
    size_t decrypt(int (*how)(SSL*, void*, size_t, size_t*), std::span<uint8_t> buffer);

    void send_encrypted(std::span<const uint8_t> bytes);

    result_t handle(const fiber::msg_t& message) override;
    void send_rest();
    bool has_data();
    void look_for_data();

    const ssl_ctx_handle_t context_;
    ssl_handle_t session_;
    result_t lower_result_; // of its last read

    result_t state_ = result_invalid_state; // success once it is open, and in the end why that is over
    result_t outgoing_ = result_success;    // may fail earlier, with bytes left to read: OpenSSL isn't told
    byte_fifo_t unsent_{0};                 // encrypted; the lower stream will tell when it takes more
    byte_fifo_t unread_{0};                 // encrypted, for a helper
    bool is_helped_ = false;                // at this moment: the lower stream stays with its own thread
    bool is_drained_ = false;               // nothing to read before the lower stream has more
    bool is_readable_requested_ = false;
    bool is_writable_requested_ = false;
};

} // namespace vorlix
