// Keys, certificates and TLS beside the openssl command: each reads, checks or talks to what the other made.

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "base/crypto/certificate.h"
#include "base/crypto/tls.h"
#include "base/files/test_support.h"
#include "base/text/format.h"
#include "base/threads/waitable.h"

namespace base {
namespace {

// Runs the openssl command in a scratch folder of its own and exchanges keys and certificates with
// it as files there. run() is for commands that must succeed; start() and finish() are its two
// halves, for a command that has to work while the test does something else.
class openssl_command : public testing::Test {
protected:
    // Returns while the command still runs. The cd lets arguments name files without a path, exec
    // puts openssl in the place of the shell, and 2>&1 brings its error messages into the output
    // that failed checks print.
    FILE* start(const std::string& arguments) const {
        return popen(("cd " + folder_.path() + " && exec openssl " + string_t(arguments) + " 2>&1").c_str(),
                     "r");
    }
    // Reads up to the end of the output before pclose(), which closes the pipe and waits for the
    // command to exit.
    static std::string finish(FILE* command, int& status) {
        std::string output;
        // An int, since EOF must differ from each of the 256 byte values.
        for (int c; (c = std::fgetc(command)) != EOF;)
            output += static_cast<char>(c);
        status = pclose(command);
        return output;
    }
    string_t run(const std::string& arguments) const {
        int status = 0;
        const std::string output = finish(start(arguments), status);
        EXPECT_EQ(status, 0) << arguments << ": " << output;
        return output;
    }

    void write(const char* name, const string_t& text) const {
        write_file(folder_ / name, std::string(text));
    }
    string_t read(const char* name) const { return read_file(folder_ / name); }

    // As the command prints it.
    static string_t fingerprint_line(const certificate_t& certificate) {
        const blob_t fingerprint = certificate.fingerprint();
        string_t line;
        // Two digits for every byte keep leading zeros: 0xab and 0x0c become "AB:0C".
        for (const uint8_t byte : fingerprint.bytes())
            line.append_separated(string_format("%02X", byte), ":");
        return "sha1 Fingerprint=" + line + "\n";
    }

    const scratch_dir_t folder_;
};

TEST_F(openssl_command, agrees_with_an_identity_made_here) {
    private_key_t key;
    certificate_t certificate;
    ASSERT_TRUE(key.generate_rsa(2048));
    // The ü shows whether a name beyond ASCII arrives in the certificate intact.
    ASSERT_TRUE(certificate.issue_self_signed(key, "Büro 7"));
    write("key", key.pem_text());
    write("cert", certificate.pem_text());

    EXPECT_EQ(run("x509 -in cert -noout -fingerprint -sha1"), fingerprint_line(certificate));
    EXPECT_EQ(run("x509 -in cert -noout -subject -issuer -nameopt utf8"),
              "subject=CN=Büro 7\nissuer=CN=Büro 7\n");
    // The public key in the certificate must be the public half of the private key.
    EXPECT_EQ(run("x509 -in cert -noout -pubkey"), run("pkey -in key -pubout"));
    // Without -check_ss_sig the command doesn't check the signature of a self-signed certificate
    // that it was told to trust.
    EXPECT_EQ(run("verify -check_ss_sig -CAfile cert cert"), "cert: OK\n");
    const string_t text = run("x509 -in cert -noout -text");
    for (const char* part : {"Version: 1 (0x0)",
                             "Serial Number: 1 (0x1)",
                             "Signature Algorithm: sha256WithRSAEncryption",
                             "Public-Key: (2048 bit)",
                             "Exponent: 65537"})
        EXPECT_NE(text.find(part), text.not_found) << part << " isn't in " << text.c_str();

    int days = 0;
    int seconds = 0;
    ASN1_TIME_diff(
        &days, &seconds, X509_get0_notBefore(certificate.get()), X509_get0_notAfter(certificate.get()));
    // 50 years of 365 days are 18250 days, and 18250 * 86400 is 1576800000 seconds.
    EXPECT_EQ(days * 86400L + seconds, 1576800000);
    // The command fails if the certificate ends within the given time, which is 100 seconds less
    // than its whole life. A start in the past by more than that would show, and a slow test has
    // that long to get here.
    run("x509 -in cert -noout -checkend 1576799900"); // valid from now
}

TEST_F(openssl_command, makes_what_is_read_here) {
    run("req -x509 -newkey rsa:2048 -nodes -subj '/C=DE/CN=Some Authority' -days 2 -keyout key -out cert");
    private_key_t key;
    certificate_t certificate;
    ASSERT_TRUE(key.load_pem(read("key")));
    ASSERT_TRUE(certificate.load_pem(read("cert")));
    // Both sides must write the same PEM form, down to the last byte.
    EXPECT_EQ(key.pem_text(), read("key"));
    EXPECT_EQ(certificate.pem_text(), read("cert"));
    EXPECT_EQ(certificate.subject_text(), "/C=DE/CN=Some Authority");
    EXPECT_EQ(certificate.issuer_text(), "/C=DE/CN=Some Authority");
    EXPECT_EQ(fingerprint_line(certificate), run("x509 -in cert -noout -fingerprint -sha1"));

    // The same key in the older PEM form for RSA keys. It must load as well, and is written again
    // in the newer form.
    run("rsa -in key -traditional -out old_key");
    private_key_t old_key;
    ASSERT_TRUE(old_key.load_pem(read("old_key")));
    EXPECT_EQ(old_key.pem_text(), key.pem_text());
}

TEST_F(openssl_command, accepts_an_identity_with_a_key_on_a_curve) {
    private_key_t key;
    certificate_t certificate;
    ASSERT_TRUE(key.generate_ec(NID_X9_62_prime256v1));
    ASSERT_TRUE(certificate.issue_self_signed(key, "Kelvane Client"));
    write("cert", certificate.pem_text());
    EXPECT_EQ(run("verify -check_ss_sig -CAfile cert cert"), "cert: OK\n");
    // This number belongs to a part of a name, not to a curve.
    EXPECT_FALSE(key.generate_ec(NID_commonName));
}

// A passphrase lies ready where OpenSSL would ask for it.
TEST_F(openssl_command, is_not_needed_to_refuse_what_is_no_key_or_certificate) {
    // A good key behind a passphrase: refused because of the encryption, not because of its
    // content.
    run("genrsa -aes128 -passout pass:secret -out locked 2048");
    run("req -x509 -newkey rsa:2048 -nodes -subj /CN=x -keyout key -out cert");
    write("passphrase", "secret\n");
    ASSERT_NE(std::freopen((folder_ / "passphrase").c_str(), "r", stdin), nullptr);

    // In turn an encrypted key, a certificate without a key, plain text and a file that doesn't
    // exist.
    for (const char* name : {"locked", "cert", "passphrase", "missing"}) {
        private_key_t key;
        // The object first holds a good key, so that the checks below show that a failed load
        // empties it and doesn't leave the old key in use.
        EXPECT_TRUE(key.load_pem(read("key")));
        EXPECT_FALSE(key.load_pem(read(name))) << name;
        EXPECT_FALSE(key.is_set());
        EXPECT_EQ(key.pem_text(), "");
        certificate_t certificate;
        EXPECT_FALSE(certificate.issue_self_signed(key, "without a key"));
    }
    certificate_t certificate;
    EXPECT_FALSE(certificate.load_pem(read("key")));
    EXPECT_FALSE(certificate.fingerprint().is_set());
    EXPECT_EQ(certificate.subject_text(), "");
    EXPECT_EQ(certificate.issuer_text(), "");
    EXPECT_EQ(certificate.pem_text(), "");
    // None of the refusals may leave an entry in the thread's error queue.
    EXPECT_EQ(ERR_peek_error(), 0u);
}

TEST_F(openssl_command, is_served_over_tls_1_2_only) {
    private_key_t key;
    certificate_t certificate;
    ASSERT_TRUE(key.generate_rsa(2048) && certificate.issue_self_signed(key, "Kelvane Client"));
    write("key", key.pem_text());
    write("cert", certificate.pem_text());

    const ssl_ctx_handle_t context;
    ASSERT_TRUE(context);
    SSL_CTX_use_PrivateKey(context.get(), key.get());
    SSL_CTX_use_certificate(context.get(), certificate.get());
    SSL_CTX_set_cipher_list(context.get(), "ALL:@SECLEVEL=0"); // so that only the version can be refused
    // Asks the client for its certificate, which peer_certificate() is to return below. The
    // callback accepts whichever one comes, as a self-signed one would fail the usual check.
    SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, [](int, X509_STORE_CTX*) { return 1; });

    const fd_handle_t listener(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    // The port is still 0, so the system picks a free one, which getsockname() reads back.
    ASSERT_EQ(bind(listener.fd(), reinterpret_cast<sockaddr*>(&address), size), 0);
    // Listening starts before the client does, so its connection can wait in the queue until
    // accept().
    ASSERT_EQ(listen(listener.fd(), 1), 0);
    const timeval patience{30, 0}; // its connections inherit it
    // Bounds accept() and the reads of the handshake to 30 seconds, so that a client that doesn't
    // come or falls silent can't hang the test.
    setsockopt(listener.fd(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
    getsockname(listener.fd(), reinterpret_cast<sockaddr*>(&address), &size);
    const std::string port = std::to_string(ntohs(address.sin_port));

    for (const std::string version : {"-tls1_2", "-tls1", "-tls1_1", "-tls1_3"}) {
        SCOPED_TRACE(version);
        // Started without waiting, because client and server must shake hands at the same time.
        // The empty input makes the client leave once it is connected.
        FILE* client = start("s_client -connect 127.0.0.1:" + port + " " + version +
                             " -cipher ALL:@SECLEVEL=0 -cert cert -key key < /dev/null");
        fd_handle_t connection(accept(listener.fd(), nullptr, nullptr));
        const ssl_handle_t session(context);
        // Before the handshake there is no peer certificate, yet the pointer can be followed: it
        // leads to an empty object.
        EXPECT_FALSE(session.peer_certificate()->is_set());
        SSL_set_fd(session.get(), connection.fd());
        const bool is_served = SSL_accept(session.get()) == 1;
        SSL_shutdown(session.get());
        // The connection has to be closed before finish(), which waits for the client to exit,
        // while the client may be waiting for this end.
        connection.close();
        int status = 0;
        const std::string output = finish(client, status);

        EXPECT_EQ(is_served, version == "-tls1_2") << output;
        EXPECT_EQ(status == 0, version == "-tls1_2") << output;
        if (is_served) {
            EXPECT_EQ(session.peer_certificate()->fingerprint(), certificate.fingerprint());
        }
        // A refused handshake leaves entries in the thread's error queue, which would be taken for
        // a failure in the next round.
        ERR_clear_error();
    }
}

} // namespace
} // namespace base
