#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/tcp.h>

#include <functional>
#include <thread>

#include "base/files/test_support.h"
#include "base/net/test_server.h"
#include "base/system/version.h"
#include "net/http_proxy_stream.h"
#include "net/socks_proxy_stream.h"
#include "net/test_sockets.h"

namespace vorlix {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Serves connections one after the other, on a thread of its own.
class local_server_t {
public:
    explicit local_server_t(std::function<void(int)> serve) : listener_(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        socklen_t size = sizeof(address);
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(loopback.value());
        EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), size), 0);
        EXPECT_EQ(listen(listener_, 5), 0);
        EXPECT_EQ(getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size), 0);
        port_ = ntohs(address.sin_port);
        thread_ = std::thread([this, serve = std::move(serve)] {
            for (int connection; (connection = accept(listener_, nullptr, nullptr)) >= 0; close(connection))
                serve(connection);
        });
    }
    ~local_server_t() {
        shutdown(listener_, SHUT_RDWR);
        thread_.join();
        close(listener_);
    }

    uint16_t port() const { return port_; }

private:
    const int listener_;
    uint16_t port_ = 0;
    std::thread thread_;
};

void echo(int connection) {
    char bytes[256];
    for (ssize_t n; (n = recv(connection, bytes, sizeof(bytes), 0)) > 0;)
        send(connection, bytes, n, MSG_NOSIGNAL);
}

ipv4_t address_of(const test_server_t& server) {
    ipv4_t address;
    EXPECT_TRUE(ipv4_parse(server.address(), address));
    return address;
}

struct login_t {
    const char* user;
    const char* password; // null for none
};

// Asks a proxy for a tunnel, and sends some bytes to and fro where it gets one.
template <class Tunnel>
result_t connect_through(ipv4_t proxy, uint16_t proxy_port, const string_t& host, uint16_t port,
                         const login_t& login, uint32_t deadline_ms = enough_time) {
    result_t result;
    run_in_fiber([&] {
        const auto socket = make_ref<tcp_socket_t>();
        ASSERT_EQ(socket->connect(proxy, proxy_port, enough_time), result_success);
        const auto tunnel = make_ref<Tunnel>();
        tunnel->set_base(socket);
        const protected_blob_t password =
            login.password ? protected_blob_t(bytes_of(login.password)) : protected_blob_t();
        result = tunnel->connect(host, port, login.user, password, deadline_ms);
        if (!result.is_success())
            return;

        std::array<uint8_t, 5> answer{};
        EXPECT_EQ(stream_write_all(*tunnel, bytes_of("hello"), deadline_ms), result_success);
        EXPECT_EQ(stream_read_exact(*tunnel, answer, deadline_ms), result_success);
        EXPECT_EQ(text_of(answer), "hello");
    });
    return result;
}

// The same through a proxy that answers each request with the next text, byte by byte, and hangs up where
// that is empty. Behind the last one it keeps the connection, and is silent.
template <class Tunnel>
result_t connect_by_script(const std::vector<std::string>& answers, const string_t& host,
                           const login_t& login, std::vector<std::string>& requests,
                           uint32_t deadline_ms = enough_time) {
    auto next = answers.begin();
    const local_server_t proxy([&](int connection) {
        const int on = 1;
        setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
        char request[1024]; // comes in one piece
        for (; next != answers.end() && !next->empty(); ++next) {
            const ssize_t size = recv(connection, request, sizeof(request), 0);
            if (size <= 0)
                return;
            requests.emplace_back(request, size);
            for (const char& byte : *next) {
                send(connection, &byte, 1, MSG_NOSIGNAL);
                usleep(10);
            }
        }
        if (next != answers.end()) {
            ++next;
            return;
        }
        while (recv(connection, request, sizeof(request), 0) > 0) {
        }
    });
    return connect_through<Tunnel>(loopback, proxy.port(), host, 443, login, deadline_ms);
}

// Every test also looks for the password in the log.
class proxy_streams : public testing::Test {
protected:
    void SetUp() override {
        log_set_file_path(folder_ / "log");
        log_set_threshold(9);
    }
    void TearDown() override {
        const std::string log = read_file(folder_ / "log");
        EXPECT_THAT(log, HasSubstr("fiber")); // so it is written
        for (const char* secret : {"secret", "dXNlcjpzZWNyZX", "username"})
            EXPECT_THAT(log, Not(HasSubstr(secret)));
        log_set_threshold(6);
        log_set_file_path("/dev/null");
    }

    scratch_dir_t folder_;
};

TEST_F(proxy_streams, log_in_to_tinyproxy_which_hangs_up_after_its_refusal) {
    const local_server_t target(echo);
    test_server_t proxy;
    proxy.write_file("conf",
                     "Listen " + proxy.address() + "\nPort " + std::to_string(proxy.port()) +
                         "\nTimeout 60\nBasicAuth user secret\n");
    ASSERT_TRUE(proxy.start({"/usr/bin/tinyproxy", "-d", "-c", "conf"}));

    const auto connect = [&](const login_t& login) {
        return connect_through<http_proxy_stream_t>(
            address_of(proxy), proxy.port(), "127.0.0.1", target.port(), login);
    };
    EXPECT_EQ(connect({"user", "secret"}), result_success);
    EXPECT_EQ(connect({"user", "secrets"}), result_proxy_login_failed);
    EXPECT_EQ(connect({"user", nullptr}), result_proxy_login_required);
    EXPECT_EQ(connect({"", "secret"}), result_proxy_login_required);
}

TEST_F(proxy_streams, log_in_to_squid_which_keeps_the_connection) {
    const local_server_t target(echo);
    test_server_t proxy;
    proxy.write_file("passwords", "user:secret\n");
    ASSERT_TRUE(proxy.start_squid(R"(
auth_param digest program /usr/lib/squid/digest_file_auth passwords
auth_param digest realm the proxy
acl known proxy_auth REQUIRED
http_access allow known
)"));

    const auto connect = [&](const login_t& login, uint16_t port) {
        return connect_through<http_proxy_stream_t>(
            address_of(proxy), proxy.port(), "127.0.0.1", port, login);
    };
    EXPECT_EQ(connect({"user", "secret"}, target.port()), result_success);
    EXPECT_EQ(connect({"user", "secrets"}, target.port()), result_proxy_login_failed);
    EXPECT_EQ(connect({"", nullptr}, target.port()), result_proxy_login_required);
    EXPECT_EQ(connect({"user", "secret"}, 1), result_t(result_category_t::http, 503)); // nobody listens there
}

TEST_F(proxy_streams, use_microsocks_with_and_without_a_login) {
    const local_server_t target(echo);
    const auto start = [](test_server_t& proxy, const std::string& options) {
        return proxy.start(
            {"/bin/sh",
             "-c",
             "exec microsocks -i " + proxy.address() + " -p " + std::to_string(proxy.port()) + options});
    };
    const auto connect = [&](const test_server_t& proxy, const login_t& login, uint16_t port) {
        return connect_through<socks_proxy_stream_t>(
            address_of(proxy), proxy.port(), "127.0.0.1", port, login);
    };
    test_server_t open;
    ASSERT_TRUE(start(open, ""));
    EXPECT_EQ(connect(open, {"", nullptr}, target.port()), result_success);
    EXPECT_EQ(connect(open, {"user", "secret"}, target.port()), result_success);
    EXPECT_EQ(connect(open, {"", nullptr}, 1), result_not_supported); // nobody listens there

    test_server_t closed; // only now: so it finds another port
    ASSERT_TRUE(start(closed, " -u user -P secret"));
    EXPECT_EQ(connect(closed, {"user", "secret"}, target.port()), result_success);
    EXPECT_EQ(connect(closed, {"user", "secrets"}, target.port()), result_proxy_login_failed);
    EXPECT_EQ(connect(closed, {"", nullptr}, target.port()), result_proxy_login_required);
}

TEST_F(proxy_streams, end_as_the_http_proxy_answers) {
    const std::string tunnel = "HTTP/1.1 200 OK\r\n\r\nhello"; // the last word is the other end's
    const std::string basic = "HTTP/1.1 407 Login\r\nProxy-Authenticate: Basic realm=a\r\n";
    const std::string digest = "HTTP/1.1 407 Login\r\nProxy-Authenticate: Digest nonce=a\r\n";
    const std::string no_body = "Content-Length: 0\r\n\r\n";
    const std::string chunked = "Transfer-Encoding: Chunked\r\n\r\n";
    const result_t forbidden(result_category_t::http, 403);
    const struct {
        const char* title;
        std::vector<std::string> answers;
        result_t result;
        size_t requests = 1;
        uint32_t deadline_ms = enough_time;
    } cases[] = {
        {"opens the tunnel", {tunnel}, result_success},
        {"sends a body with its refusal",
         {basic + "Content-Length: 3\r\n\r\nabc", tunnel},
         result_success,
         2},
        {"sends it in chunks",
         {basic + chunked + "3;a=b\r\nabc\r\n 0A \r\n0123456789\n0\r\nTrailer: a\r\n\r\n", tunnel},
         result_success,
         2},
        {"hangs up", {basic + "Proxy-Connection: Close\r\n\r\n", "", tunnel}, result_success, 2},
        {"refuses the login", {basic + no_body, basic + no_body}, result_proxy_login_failed, 2},
        {"changes its mind for ever",
         {basic + no_body,
          digest + no_body,
          basic + no_body,
          digest + no_body,
          basic + no_body,
          digest + no_body,
          basic + no_body,
          digest + no_body,
          basic + no_body,
          digest + no_body,
          tunnel},
         result_proxy_login_failed,
         10},
        {"wants another login",
         {"HTTP/1.1 407 Login\r\nProxy-Authenticate: NTLM\r\n" + no_body},
         result_not_supported},
        {"forbids it", {"HTTP/1.1 403 No\r\n\r\n"}, forbidden},
        {"is none", {"220 mail.lan ESMTP\r\n\r\n"}, result_protocol_error},
        {"never ends its head", {"HTTP/1.1 200 OK\r\nA: " + std::string(9000, 'a')}, result_limit_exceeded},
        {"stops in its head", {"HTTP/1.1 200 OK\r\n"}, result_timeout, 1, 3000},
        {"hangs up in its head", {"HTTP/1.1 200 OK\r\n", ""}, result_closed},
        {"doesn't tell where its body ends", {basic + "\r\n"}, result_proxy_login_failed},
        {"sends a body without end", {basic + "Content-Length: 1048577\r\n\r\n"}, result_proxy_login_failed},
        {"sends a chunk without a size", {basic + chunked + "\r\n"}, result_proxy_login_failed},
        {"sends a chunk with a wrong size", {basic + chunked + "3g\r\nabc\r\n"}, result_proxy_login_failed},
        {"sends a chunk without end", {basic + chunked + "fffffffff\r\n"}, result_proxy_login_failed},
        {"sends a longer chunk than it says", {basic + chunked + "2\r\nabc\r\n"}, result_proxy_login_failed},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.title);
        std::vector<std::string> requests;
        EXPECT_EQ(connect_by_script<http_proxy_stream_t>(
                      c.answers, "relay.lan", {"user", "secret"}, requests, c.deadline_ms),
                  c.result);
        ASSERT_EQ(requests.size(), c.requests);
        const std::string version = program_version().to_string().c_str();
        EXPECT_EQ(requests[0],
                  "CONNECT relay.lan:443 HTTP/1.1\r\nHost: relay.lan\r\nUser-Agent: Kelvane/" + version +
                      "\r\n\r\n");
    }
}

TEST_F(proxy_streams, end_as_the_socks_proxy_answers) {
    using namespace std::string_literals;
    const std::string open = "\5\0"s;
    const struct {
        const char* title;
        std::vector<std::string> answers;
        result_t result;
        size_t requests = 2;
        uint32_t deadline_ms = enough_time;
    } cases[] = {
        {"connects from an IPv4 address", {open, "\5\0\0\1abcd12hello"s}, result_success},
        {"connects from an IPv6 address", {open, "\5\0\0\4abcdefghijklmnop12hello"s}, result_success},
        {"connects from a host name", {open, "\5\0\0\3\12abcdefghij12hello"s}, result_success},
        {"connects from nowhere", {open, "\5\0\0\2abcd12hello"s}, result_protocol_error},
        {"refuses it", {open, "\5\5\0\1abcd12"s}, result_not_supported},
        {"wants the login", {"\5\2", "\1\0"s, "\5\0\0\1abcd12hello"s}, result_success, 3},
        {"refuses the login", {"\5\2", "\1\1"}, result_proxy_login_failed},
        {"wants another login", {"\5\xff"}, result_not_supported, 1},
        {"speaks version 4", {"\4\0"s}, result_protocol_error, 1},
        {"hangs up", {open, "\5", ""}, result_closed},
        {"is silent", {"\5"}, result_timeout, 1, 3000},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.title);
        std::vector<std::string> requests;
        EXPECT_EQ(connect_by_script<socks_proxy_stream_t>(
                      c.answers, "relay.lan", {"user", "secret"}, requests, c.deadline_ms),
                  c.result);
        ASSERT_EQ(requests.size(), c.requests);
        EXPECT_EQ(requests[0], "\5\2\0\2"s);
        if (c.answers[0] == "\5\2") {
            EXPECT_EQ(requests[1], "\1\4user\6secret");
        }
        const bool has_login_only = c.answers[0] == "\5\2" && c.requests == 2;
        if (c.requests > 1 && !has_login_only) {
            EXPECT_EQ(requests.back(), "\5\1\0\3\11relay.lan\1\xbb"s);
        }
    }
}

TEST_F(proxy_streams, refuse_hosts_that_no_request_can_name) {
    using namespace std::string_literals;
    std::vector<std::string> requests;
    const std::vector<std::string> answers = {"\5\0"s, "\5\0\0\1abcd12hello"s};
    EXPECT_EQ(connect_by_script<socks_proxy_stream_t>(answers, string_t(256, 'a'), {"", nullptr}, requests),
              result_invalid_argument);
    EXPECT_EQ(connect_by_script<http_proxy_stream_t>(answers, "a HTTP/1.1\r\nB: c", {"", nullptr}, requests),
              result_invalid_argument);
    EXPECT_TRUE(requests.empty());

    EXPECT_EQ(connect_by_script<socks_proxy_stream_t>(answers, string_t(255, 'a'), {"", nullptr}, requests),
              result_success);
    EXPECT_THAT(requests, ElementsAre("\5\1\0"s, "\5\1\0\3\xff"s + std::string(255, 'a') + "\1\xbb"));
}

} // namespace
} // namespace vorlix
