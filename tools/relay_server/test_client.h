#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <openssl/obj_mac.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <string>
#include <vector>

#include "base/bytes/encodings.h"
#include "base/crypto/certificate.h"
#include "base/files/test_support.h"
#include "base/threads/waitable.h"
#include "relay/packets/all.h"
#include "relay/test_relay.h"

// For tests only.
namespace relay_server {

using namespace vorlix;

// The key and certificate of a computer.
struct test_computer_t {
    test_computer_t() {
        EXPECT_TRUE(key.generate_ec(NID_X9_62_prime256v1));
        EXPECT_TRUE(certificate.issue_self_signed(key, "Kelvane Client"));
    }
    private_key_t key;
    certificate_t certificate;
};

std::string inline hex(std::span<const uint8_t> bytes) {
    return std::string(blob_to_hex(blob_t(bytes)).view());
}

// A client that shares no code with the program's own, nor with the relay, but the packet classes. It waits
// for all that it does, at most half a minute.
class test_client_t {
public:
    test_client_t(const test_computer_t& computer, const std::string& relay) {
        std::signal(SIGPIPE, SIG_IGN);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        const size_t colon = relay.find(':');
        inet_pton(AF_INET, relay.substr(0, colon).c_str(), &address.sin_addr);
        address.sin_port = htons(static_cast<uint16_t>(std::stoi(relay.substr(colon + 1))));
        const timeval patience = {.tv_sec = 30, .tv_usec = 0};
        setsockopt(socket_.fd(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
        EXPECT_EQ(connect(socket_.fd(), reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
        SSL_CTX_use_PrivateKey(context_.get(), computer.key.get());
        SSL_CTX_use_certificate(context_.get(), computer.certificate.get());
        tls_.reset(SSL_new(context_.get()));
        SSL_set_fd(tls_.get(), socket_.fd());
        is_connected_ = SSL_connect(tls_.get()) == 1;
    }

    bool is_connected() const { return is_connected_; }
    int fd() const { return socket_.fd(); }

    bool send_frame(std::span<const uint8_t> frame) { // from its tag on
        std::vector<uint8_t> bytes = {static_cast<uint8_t>(frame.size() >> 8),
                                      static_cast<uint8_t>(frame.size())};
        bytes.insert(bytes.end(), frame.begin(), frame.end());
        return send_bytes(bytes);
    }
    bool send_bytes(std::span<const uint8_t> bytes) {
        size_t count = 0;
        return bytes.empty() || SSL_write_ex(tls_.get(), bytes.data(), bytes.size(), &count) == 1;
    }
    std::vector<uint8_t> receive_frame() { // empty at the end
        std::vector<uint8_t> length(2);
        if (!receive_bytes(length))
            return {};
        std::vector<uint8_t> frame(length[0] << 8 | length[1]);
        return receive_bytes(frame) ? frame : std::vector<uint8_t>();
    }
    bool has_more() const { // or the end
        pollfd wish = {fd(), POLLIN, 0};
        return SSL_pending(tls_.get()) > 0 || poll(&wish, 1, 0) > 0;
    }
    bool receive_bytes(std::span<uint8_t> bytes) {
        for (size_t count = 0; !bytes.empty(); bytes = bytes.subspan(count)) {
            if (SSL_read_ex(tls_.get(), bytes.data(), bytes.size(), &count) != 1)
                return false;
        }
        return true;
    }

    bool send_hex(const char* frame) { // "0000 0d 00 0007", blanks don't count
        std::string digits(frame);
        std::erase(digits, ' ');
        return send_frame(blob_from_hex(digits));
    }
    std::string receive_hex() { return hex(receive_frame()); }

    bool send(const packet_t& packet, const blob_t& token = {}) {
        byte_fifo_t frame;
        byte_writer_be_t writer(frame);
        writer.write_u16(0);
        if (!token.is_empty()) {
            writer.write_u8(255);
            writer.write_u8(packet.type());
            writer.write_u64(1);
            writer.write_blob(token);
            writer.write_u16(0);
        }
        prot_write_typed(packet, writer);
        return send_frame(frame.unread());
    }
    template <class T>
    ref_ptr<T> receive() { // the next one of this class
        for (std::vector<uint8_t> frame = receive_frame(); !frame.empty(); frame = receive_frame()) {
            byte_reader_be_t reader(std::span<const uint8_t>(frame).subspan(2));
            if (frame[0] != 0 || frame[1] != 0 || frame[2] != T::packet_info.type)
                continue;
            prot_registry_t records;
            vorlix_channel_register_packets(records);
            return packet_cast<T>(records.read(reader));
        }
        return nullptr;
    }
    template <class Answer>
    ref_ptr<Answer> ask(packet_t& request, const blob_t& token = {}) {
        request.value = ++last_request_;
        send(request, token);
        ref_ptr<Answer> answer = receive<Answer>();
        while (answer && answer->value != request.value)
            answer = receive<Answer>();
        return answer;
    }

    // The ID that the relay gives to this computer; 0 when it refuses it.
    uint32_t greet(bool is_main = true) {
        receive_frame();
        hello_packet_t hello;
        hello.version = 3;
        hello.flags = is_main ? 1 : 0;
        send(hello);
        const auto answer = receive<server_hello_packet_t>();
        return answer ? answer->id : 0;
    }

private:
    const fd_handle_t socket_{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    const openssl_ptr<SSL_CTX> context_{SSL_CTX_new(TLS_client_method())};
    openssl_ptr<SSL> tls_;
    bool is_connected_ = false;
    uint32_t last_request_ = 0;
};

// A folder for a relay, and two computers.
struct trial_t : testing::Test {
    const scratch_dir_t scratch;
    const string_t folder = scratch / "relay";
    const test_computer_t alice, bob;
};

} // namespace relay_server
