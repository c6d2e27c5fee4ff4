/*
 * Runs an OpenSSL session over a lower stream that never blocks, through a BIO whose callbacks
 * lead back into the stream object. Reading goes from SSL_read_ex() through that BIO to the lower
 * stream; writing goes through send_encrypted(), which keeps in unsent_ what the lower stream
 * doesn't take. start() has to succeed first, since state_ guards both directions. outgoing_ holds
 * a failure of the writing side alone, so that bytes which have already come can still be read.
 * Messages from the lower stream arrive in handle(), which answers the caller's requests for
 * readable and writable.
 */
#include "net/tls_stream.h"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <string>
#include <utility>

#include "actor/run_on.h"

namespace vorlix {

namespace {

// A record waits here at the most, and then what OpenSSL itself has to say: a peer that provokes answers
// which it doesn't read is cut off.
constexpr uint32_t max_unsent = 64 << 10;

result_t tls_result(uint32_t code) {
    return {result_category_t::tls, code};
}

} // namespace

// By which OpenSSL reads from the lower stream, and writes to it.
bio_handle_t tls_stream_t::make_transport() {
    // One table serves all streams and stays until the process ends. What belongs to one stream is
    // found through the BIO's data.
    static BIO_METHOD* const method = [] {
        BIO_METHOD* const made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "stream");
        BIO_meth_set_read_ex(made, [](BIO* bio, char* data, size_t size, size_t* count) {
            auto& self = *static_cast<tls_stream_t*>(BIO_get_data(bio));
            uint32_t n = std::min(static_cast<uint32_t>(size), self.unread_.size());
            std::copy_n(self.unread_.unread().begin(), n, data);
            self.unread_.consume(n);
            // With a helper, this runs on a foreign thread and must not touch the lower stream.
            // lower_result_ then still holds what receive_encrypted() got, and applies once
            // unread_ is empty.
            if (!n && !self.is_helped_)
                self.lower_result_ = self.lower().read({reinterpret_cast<uint8_t*>(data), size}, n);
            *count = n;
            // The retry flag is what tells "nothing yet" from "over": with it SSL_get_error() says
            // WANT_READ, without it outcome() gets to lower_result_.
            BIO_clear_retry_flags(bio);
            if (!n && self.lower_result_.is_success())
                BIO_set_retry_read(bio);
            return n ? 1 : 0;
        });
        BIO_meth_set_write_ex(made, [](BIO* bio, const char* data, size_t size, size_t* count) {
            BIO_clear_retry_flags(bio); // which the last read may have left
            // OpenSSL is told that all was taken, even if the lower stream has failed. The failure
            // stays in outgoing_, and the session can go on reading.
            static_cast<tls_stream_t*>(BIO_get_data(bio))
                ->send_encrypted({reinterpret_cast<const uint8_t*>(data), size});
            *count = size;
            return 1;
        });
        // OpenSSL flushes after its handshake messages and takes 0 for a failure. Other commands
        // get 0.
        BIO_meth_set_ctrl(made,
                          [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
        return made;
    }();
    // The BIO holds a plain pointer to the stream. That works because the session owns the BIO,
    // and the stream owns the session.
    bio_handle_t transport(BIO_new(method));
    if (transport)
        BIO_set_data(transport.get(), this);
    return transport;
}

void tls_stream_t::send_encrypted(std::span<const uint8_t> bytes) {
    uint32_t n = 0;
    if (is_helped_)
        return unsent_.append(bytes);
    // Only with nothing waiting may bytes go straight to the lower stream, or they would overtake
    // those in unsent_. The limit is tested before appending: at 65,536 waiting bytes another
    // piece is still added, at 65,537 it is result_limit_exceeded.
    if (outgoing_.is_success() && unsent_.is_empty())
        outgoing_ = lower().write(bytes, n);
    else if (unsent_.size() > max_unsent)
        outgoing_ = result_limit_exceeded;
    if (outgoing_.is_success() && n < bytes.size()) {
        unsent_.append(bytes.subspan(n));
        lower().request_writable();
    }
}

result_t tls_stream_t::start(bool is_client, deadline_t deadline, dispatcher_t* helper) {
    {
        // Its block ends before negotiate(), where other fibers may run and use the same error
        // queue.
        const openssl_errors_t errors;
        session_ = ssl_handle_t(context_);
        bio_handle_t transport = make_transport();
        if (!session_ || !transport) {
            log_write_l4(log_, "there is no TLS session: %S", errors.text());
            return tls_result(static_cast<uint32_t>(ERR_peek_last_error()));
        }
        // With the same BIO for both directions, SSL_set_bio() takes over just one reference.
        BIO* const owned = transport.release(); // by the session
        SSL_set_bio(session_.get(), owned, owned);
    }
    SSL_set_read_ahead(session_.get(), 1);                       // or it reads each record in two steps
    SSL_set_mode(session_.get(), SSL_MODE_ENABLE_PARTIAL_WRITE); // record by record
    SSL_set_options(session_.get(), SSL_OP_NO_RENEGOTIATION);    // which could hold up a write
    if (is_client)
        SSL_set_connect_state(session_.get());
    else
        SSL_set_accept_state(session_.get());
    return negotiate([&] { return shake_hands(deadline, helper); });
}

result_t tls_stream_t::shake_hands(deadline_t deadline, dispatcher_t* helper) {
    for (;;) {
        int returned = 0;
        result_t result;
        const auto step = [&] {
            const openssl_errors_t errors; // all fibers share them, so this must end before a wait
            returned = SSL_do_handshake(session_.get());
            result = outcome(returned, errors);
        };
        if (helper) {
            // Whatever has come is fetched beforehand on this thread. The helper then works on
            // unread_ and unsent_ alone.
            lower_result_ = receive_encrypted();
            is_helped_ = true;
            bool is_to_end = false;
            const bool has_run = fiber::fiber_run_on(*helper, step, &is_to_end);
            is_helped_ = false;
            if (!has_run || is_to_end)
                return result_quit;
        } else {
            step();
        }
        if (result.is_success())
            result = outgoing_;
        if (result.is_success()) // the other side waits for the whole message
            result = stream_write_all(lower(), unsent_.unread(), deadline);
        if (!result.is_success())
            return result;
        unsent_.consume(unsent_.size());
        // Tested only after unsent_ has gone out, since the side that finishes may have just
        // written the flight the other one needs. On failure state_ stays result_invalid_state.
        if (returned == 1) {
            state_ = result_success;
            return result_success;
        }
        lower().request_readable();
        if (result = stream_wait_for<readable_msg_t>(lower(), deadline); !result.is_success())
            return result;
    }
}

// What has come, though no more than a handshake needs. Its end is told when all else has been read.
result_t tls_stream_t::receive_encrypted() {
    uint32_t count = 1;
    result_t result = result_success;
    while (count && result.is_success() && unread_.size() < max_unsent)
        result = stream_read_into_fifo(lower(), unread_, 4096, &count);
    return result;
}

// Success also where it has done nothing, because it waits for the lower stream.
result_t tls_stream_t::outcome(int returned, const openssl_errors_t& errors) const {
    const int code = SSL_get_error(session_.get(), returned);
    // WANT_WRITE needs no case, because the BIO takes every write.
    if (code == SSL_ERROR_NONE || code == SSL_ERROR_WANT_READ)
        return result_success;
    if (code == SSL_ERROR_ZERO_RETURN)
        return result_closed;
    if (code == SSL_ERROR_SYSCALL && !lower_result_.is_success())
        return lower_result_;
    log_write_l4(log_, "TLS fails with code %i: %S", code, errors.text());
    // Comes before the general test, which this certificate would fail too: one that isn't valid
    // yet points to a clock that is behind.
    if (SSL_get_verify_result(session_.get()) == X509_V_ERR_CERT_NOT_YET_VALID)
        return result_wrong_clock;
    if (ERR_GET_REASON(ERR_peek_last_error()) == SSL_R_CERTIFICATE_VERIFY_FAILED)
        return result_untrusted;
    return tls_result(static_cast<uint32_t>(code));
}

// How many bytes it gave. None when it waits for the lower stream, or is at its end.
size_t tls_stream_t::decrypt(decltype(SSL_read_ex)* how, std::span<uint8_t> buffer) {
    if (!state_.is_success())
        return 0;
    const openssl_errors_t errors;
    size_t count = 0;
    state_ = outcome(how(session_.get(), buffer.data(), buffer.size(), &count), errors);
    // OpenSSL has used up all it was given, so only the lower stream can bring more.
    is_drained_ = !count && state_.is_success();
    return count;
}

result_t tls_stream_t::read(std::span<uint8_t> buffer, uint32_t& count) {
    count = 0;
    // SSL_read_ex() gives one record at the most, hence the loop. If five bytes and then the end
    // have come, a read for 100 gives the five with success, and the next one gives none with
    // result_closed.
    for (size_t n = 1; n && count < buffer.size(); count += n)
        n = decrypt(SSL_read_ex, buffer.subspan(count));
    return count ? result_success : state_;
}

result_t tls_stream_t::write(std::span<const uint8_t> bytes, uint32_t& count) {
    count = 0;
    if (!state_.is_success())
        return state_;
    const openssl_errors_t errors;
    // Stops as soon as a part of a record has to wait. While the lower stream takes everything,
    // 40,000 bytes go as records of 16,384, 16,384 and 7,232. A count of 0 with success means:
    // call request_writable() and try again.
    for (size_t n = 1; n && count < bytes.size() && unsent_.is_empty() && outgoing_.is_success();
         count += n) {
        n = 0;
        const int returned = SSL_write_ex(session_.get(), bytes.data() + count, bytes.size() - count, &n);
        if (const result_t result = outcome(returned, errors); !result.is_success())
            outgoing_ = result;
    }
    return count ? result_success : outgoing_;
}

void tls_stream_t::request_readable() {
    is_readable_requested_ = true;
    // If OpenSSL may still hold records from reading ahead, the lower stream would never announce
    // them, so they are looked for first.
    if (is_drained_)
        lower().request_readable();
    else
        look_for_data();
}

// Answers the request, or waits for the rest of a record.
void tls_stream_t::look_for_data() {
    // The request stays set here, so the next readable_msg_t from below leads back to this place.
    if (!has_data() && state_.is_success())
        return lower().request_readable();
    is_readable_requested_ = false;
    // An orderly end counts as readable: the reader wakes and gets result_closed from read().
    if (state_.is_success() || state_ == result_closed)
        send<readable_msg_t>();
    else
        send<error_msg_t>(state_);
}

void tls_stream_t::request_writable() {
    is_writable_requested_ = true;
    // After a failure the lower stream may have nothing more to tell, so the writer is woken at
    // once.
    if (outgoing_.is_success())
        lower().request_writable();
    else
        send_rest();
}

result_t tls_stream_t::handle(const fiber::msg_t& message) {
    const auto* const error = msg_cast<error_msg_t>(message, lower());
    if (msg_cast<readable_msg_t>(message, lower())) {
        if (is_readable_requested_)
            look_for_data();
    } else if (msg_cast<writable_msg_t>(message, lower())) {
        send_rest();
    } else if (error && has_data()) { // reading will tell it in the end
        outgoing_ = error->result;
        send_rest();
    } else {
        return layered_stream_t::handle(message);
    }
    return result_success;
}

void tls_stream_t::send_rest() {
    if (outgoing_.is_success())
        outgoing_ = stream_write_from_fifo(lower(), unsent_);
    if (!outgoing_.is_success())
        unsent_.consume(unsent_.size()); // the next write tells why
    // The caller hears of it only when nothing is left, and once for each request.
    if (!unsent_.is_empty())
        lower().request_writable();
    else if (std::exchange(is_writable_requested_, false))
        send<writable_msg_t>();
}

bool tls_stream_t::has_data() {
    uint8_t next = 0;
    // Peeking decrypts a record but leaves it for read(). It may also change state_ and
    // is_drained_, as reading does.
    return decrypt(SSL_peek_ex, {&next, 1});
}

blob_t tls_stream_t::peer_certificate() const {
    return session_ ? session_.peer_certificate()->fingerprint() : blob_t();
}

string_t tls_stream_t::cipher_text() const {
    char text[256] = "";
    if (const SSL_CIPHER* const cipher = session_ ? SSL_get_current_cipher(session_.get()) : nullptr)
        SSL_CIPHER_description(cipher, text, sizeof(text));
    std::string line;
    for (const char c : char_view_t(text)) {
        // OpenSSL pads its columns with spaces and ends with a line break: "Kx=ECDH     Au=RSA"
        // becomes "Kx=ECDH Au=RSA".
        if (c != '\n' && c != '\r' && !(c == ' ' && line.ends_with(' ')))
            line += c;
    }
    return line;
}

} // namespace vorlix
