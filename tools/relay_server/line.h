#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/bytes/fifo.h"
#include "base/crypto/openssl.h"
#include "base/net/address.h"
#include "base/threads/waitable.h"

namespace relay_server {

// A computer's connection: TLS, and in it frames that bear a tag.
//
//   u16 length of the rest | u16 tag | bytes
//
// Nothing here waits. Each operation does what is possible now, and the loop tells when there is more to do.
class line_t {
public:
    // With so many bytes unsent, whoever sends more has to wait until half of them are gone.
    static constexpr uint32_t enough = 256 << 10;

    line_t(base::fd_handle_t socket, SSL_CTX* context);

    int fd() const { return socket_.fd(); }
    base::ipv4_t address() const { return address_; } // the computer's, as it is seen from here
    uint16_t port() const { return port_; }

    void on_events(uint32_t events);
    bool is_over() const { return is_over_; } // the other side has ended it, or it broke: all has been read
    bool has_been_left() const { return has_been_left_; } // the same, as soon as that is known

    bool shake_hands();               // true when that is done
    base::blob_t fingerprint() const; // of the certificate that the computer has shown

    bool receive(); // false when there is nothing more for now
    // The next one, from its tag on. It stays until it is dropped.
    std::optional<std::span<const uint8_t>> frame() const;
    void drop_frame();

    static constexpr uint32_t longest = 65533;
    void send(uint16_t tag, std::span<const uint8_t> bytes);
    void send_plain(std::span<const uint8_t> bytes) { output_.append(bytes); }
    void flush();
    uint32_t unsent() const { return output_.size() + sealed_.size(); }
    void finish(); // nothing more will be sent

private:
    bool is_done(int returned); // by an operation of OpenSSL
    static BIO* make_sink(base::byte_fifo_t& fifo);
    void lose_output();

    const base::fd_handle_t socket_;
    const base::openssl_ptr<SSL> tls_;
    base::ipv4_t address_;
    uint16_t port_ = 0;
    base::byte_fifo_t input_, output_;
    base::byte_fifo_t sealed_; // encrypted output: several TLS records leave in one call of the system
    bool can_read_ = true, can_write_ = true; // as far as is known
    bool is_over_ = false;
    bool has_been_left_ = false;
};

} // namespace relay_server
