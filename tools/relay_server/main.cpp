/* A small relay network for trials: computers find each other here, and meet.

    relay_server FOLDER [ADDRESS[:PORT] ...]

It listens at 127.0.0.1:6568, or where it is told; port 0 is any free one. Several addresses are as many
relays of one network. The folder, which it makes, holds all that it knows. Put there what computers may
fetch: files/NAME, texts/NAME, and in the file "version" the newest one: "6.2.1 1234 kelvane-1234". The file
"clock" has the seconds by which its time is ahead.
subjects/messages.cpp tells how messages for users look.

First it prints the lines for system.conf that lead a computer to it, and an empty one. From then on it
takes commands, and answers each with "ok" or what is wrong. It ends with its standard input, unless that
is /dev/null or a file. Whoever reads nothing for half a minute is cut off.

    on TYPE WHAT              from now on, do that with the answer to each packet of this type:

        refuse STATUS [final] [RELAYS]      fail
        nothing | late MS | twice           no answer, or a late one, or two
        wrong | half | cut                  another type's answer, a torn one, half a frame and the end
        hangup                              the end
        well                                as it should be

    to WHO refuse STATUS [final] [RELAYS]   end the connection
    to WHO hangup                           the same without a word
    to WHO silence                          neither read nor write any more
    to WHO push TYPE BYTES                  send any packet: to all push 18 00 0001 "name@kl"
    heard TYPE                              "no" if no packet of this type has ever come
    sessions [scam] [times A B]             what it says of new sessions
    versions MIN MAX                        of the protocol, that it offers
    account logins password|challenge       how new accounts prove that they know their passwords
    account tokens SECONDS                  how long their tokens last
    account confirm NAME                    he has followed the link in his mail, or signed in at a provider
    account password NAME PASSWORD          he had lost his, and has chosen another one

TYPE 1 is the greeting, where "refuse" sends a computer away or to other RELAYS, written as in
kl.vorlix.boot_addrs; "final" tells it not to come back. TYPE 0 is the offer of versions, and "connect"
the connection itself (nothing or hangup). WHO is an ID or "all", STATUS the number of a vorlix_code_t. */

#include <openssl/obj_mac.h>
#include <openssl/ssl.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <exception>
#include <vector>

#include "base/bytes/encodings.h"
#include "base/crypto/certificate.h"
#include "base/crypto/digest.h"
#include "base/errors/log.h"
#include "base/files/file_system.h"
#include "base/system/memory.h"
#include "config/config_text.h"
#include "relay.h"

namespace relay_server {
namespace {

struct identity_t {
    string_t key, certificate; // PEM

    void fields(record_io_t& io) { io.string(key, certificate); }
};

identity_t load_identity(const string_t& folder) {
    kept_t<identity_t> identity(folder + "/identity");
    if (identity->key.is_empty()) {
        const result_t result = identity.change([](identity_t& made) -> result_t {
            private_key_t key;
            certificate_t certificate;
            if (!key.generate_ec(NID_X9_62_prime256v1) || !certificate.issue_self_signed(key, "Relay"))
                return vorlix_internal_error;
            made = {key.pem_text(), certificate.pem_text()};
            return vorlix_success;
        });
        if (!result.is_success())
            throw exception_t("There is no certificate.");
    }
    return *identity;
}

openssl_ptr<SSL_CTX> make_context(const identity_t& identity) {
    private_key_t key;
    certificate_t certificate;
    openssl_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()));
    SSL_CTX* const raw = context.get();
    if (!key.load_pem(identity.key) || !certificate.load_pem(identity.certificate) || !raw ||
        !SSL_CTX_use_PrivateKey(raw, key.get()) || !SSL_CTX_use_certificate(raw, certificate.get()))
        throw exception_t("The certificate can't be used.");
    // Whoever has a certificate is welcome. By its fingerprint the computer is known.
    SSL_CTX_set_verify(
        raw, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, [](int, X509_STORE_CTX*) { return 1; });
    SSL_CTX_set_session_cache_mode(raw, SSL_SESS_CACHE_OFF);
    SSL_CTX_set_options(raw, SSL_OP_NO_TICKET | SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_num_tickets(raw, 0);
    SSL_CTX_set_mode(raw, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_CTX_set_read_ahead(raw, 1);
    SSL_CTX_set_default_read_buffer_len(raw, 64 << 10);
    return context;
}

void print_settings(const identity_t& identity, const array_t<endpoint_t>& relays) {
    string_t addresses, methods;
    bool has_other_port = false; // than those that computers try by themselves
    for (const endpoint_t& relay : relays) {
        addresses.append_separated(relay.to_string(), ";");
        methods.append_separated(
            string_format(
                "connect:%u;socks:%u;direct:%u", relay.first_port(), relay.first_port(), relay.first_port()),
            ";");
        has_other_port |= relay.first_port() != 443 && relay.first_port() != 80 && relay.first_port() != 6568;
    }
    config_table_t table;
    table["kl.vorlix.boot_addrs"] = addresses;
    table["kl.vorlix.ca_certs"] = identity.certificate;
    if (has_other_port)
        table["kl.vorlix.conn_methods"] = methods;
    std::printf("%s\n", config_format_text(table).c_str());
}

class console_t final : public loop_t::source_t {
public:
    console_t(loop_t& loop, relay_t& relay) : loop_(loop), relay_(relay) {
        if (!loop.watch(STDIN_FILENO, EPOLLIN, *this)) { // a file
            while (read_some()) {
            }
        }
    }
    void on_events(uint32_t /*events*/) override {
        if (!read_some())
            loop_.stop();
    }

private:
    bool read_some() {
        char buffer[4096];
        const ssize_t count = read(STDIN_FILENO, buffer, sizeof(buffer));
        text_.append(buffer, std::max<ssize_t>(count, 0));
        for (size_t end = 0; (end = text_.find('\n')) != text_.npos; text_.erase(0, end + 1)) {
            const string_t error = relay_.command(char_view_t(text_).substr(0, end));
            std::printf("%s\n", error.is_empty() ? "ok" : error.c_str());
        }
        return count > 0 || (count < 0 && errno == EINTR);
    }

    loop_t& loop_;
    relay_t& relay_;
    std::string text_;
};

void run(words_t arguments) {
    const string_t& folder = arguments[0];
    make_dir_or_throw(folder);
    log_set_file_path(folder + "/log");
    const identity_t identity = load_identity(folder);
    const auto context = make_context(identity);
    loop_t loop;
    relay_t relay(
        loop, folder, context.get(), blob_to_hex(sha256_blob(bytes_of(identity.certificate)).slice(0, 8)));

    array_t<endpoint_t> relays;
    const string_t usual = "127.0.0.1";
    for (const string_t& text : arguments.size() > 1 ? arguments.subspan(1) : words_t(&usual, 1)) {
        endpoint_t address(text);
        if (address.kind() != endpoint_kind_t::ipv4)
            throw exception_t("This is no IPv4 address: " + text);
        if (address.ports().empty())
            address.add_port(6568);
        relays.push(relay.listen(address));
    }
    print_settings(identity, relays);
    console_t console(loop, relay);
    loop.run();
}

} // namespace
} // namespace relay_server

int main(int count, char** arguments) {
    if (count < 2) {
        std::fputs("relay_server FOLDER [ADDRESS[:PORT] ...]\n", stderr);
        return 2;
    }
    std::signal(SIGPIPE, SIG_IGN);
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    base::keep_freed_memory();
    rlimit files{};
    if (getrlimit(RLIMIT_NOFILE, &files) == 0) {
        files.rlim_cur = files.rlim_max;
        setrlimit(RLIMIT_NOFILE, &files);
    }
    try {
        relay_server::run(std::vector<base::string_t>(arguments + 1, arguments + count));
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "relay_server: %s\n", error.what());
        return 1;
    }
}
