#include "net/http_auth.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <iterator>

namespace vorlix {
namespace {

using testing::MatchesRegex;

http_response_t asking_for(const string_t& challenges) {
    return http_response_parse(
        bytes_of("HTTP/1.1 407 Login\r\nProxy-Authenticate: " + challenges + "\r\n\r\n"));
}

// The examples of RFC 2617, RFC 7616 and the errata of RFC 2069, and an answer that curl gives.
TEST(http_digest, gives_the_published_responses) {
    const struct {
        http_digest_t digest;
        const char *user, *password, *method, *uri, *response;
    } cases[] = {
        {{"testrealm@host.com", "dcd98b7102dd2f0e8b11d0f600bfb0c093", "", "auth", "MD5", "0a4f113b", 1},
         "Mufasa",
         "Circle Of Life",
         "GET",
         "/dir/index.html",
         "6629fae49393a05397450978507c4ef1"},
        {{"http-auth@example.org",
          "7ypf/xlj9XXwfDPEoM4URrv/xwf94BcCAzFZH4GiTo0v",
          "",
          "auth",
          "MD5",
          "f2/wE4q74E6zIJEtWaHKaf5wv/H5QzzpXusqGemxURZJ",
          1},
         "Mufasa",
         "Circle of Life",
         "GET",
         "/dir/index.html",
         "8ca523f5e9506fed4657c9700eebdbec"},
        {{"testrealm@host.com", "dcd98b7102dd2f0e8b11d0f600bfb0c093", "", "", "MD5", "", 1},
         "Mufasa",
         "CircleOfLife",
         "GET",
         "/dir/index.html",
         "1949323746fe6a43ef61f9606e7febea"},
        {{R"(a "b" c)",
          "n0nce=",
          "",
          "auth-int",
          "MD5-sess",
          "OGI1MmExZTRkMGE5YjczYjA3NWE0OTc4ZTZhYjdjMjE=",
          1},
         R"(dom\us"er)",
         "sec ret",
         "CONNECT",
         "relay.lan:443",
         "13b646e27a4d690f744ff848237a12a7"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.digest.response(c.user, c.password, c.method, c.uri, {}), c.response);
}

//
TEST(http_auth, writes_the_header_that_the_challenge_asks_for) {
    const struct {
        const char *challenges, *line;
    } cases[] = {
        {R"(NTLM, Digest realm="r", nonce="n", Basic realm="r")",
         "Proxy-Authorization: Basic ZG9tXHVzZXI6c2VjcmV0\r\n"},
        {R"(Digest realm="r \"s\"", nonce="n", qop="auth-int,auth", opaque="o", algorithm=md5-SESS)",
         R"(Proxy-Authorization: Digest username="dom\\\\user",realm="r \\"s\\"",nonce="n",uri="host:443",)"
         R"(qop=auth,response="[0-9a-f]+",nc=00000001,cnonce="[0-9a-f]+",algorithm=MD5-sess,opaque="o")"
         "\r\n"},
        {R"(Digest nonce="n")",
         R"(Proxy-Authorization: Digest username="dom\\\\user",realm="",nonce="n",uri="host:443",)"
         R"(response="[0-9a-f]+",algorithm=MD5)"
         "\r\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.challenges);
        http_auth_t auth;
        auth.set_credentials("dom\\user", protected_blob_t(bytes_of({"secret\0", 7}))); // with its NUL
        EXPECT_EQ(auth.choose(asking_for(c.challenges)), result_success);
        string_t line;
        EXPECT_EQ(auth.header("Proxy-Authorization", "CONNECT", "host:443", {}, line), result_success);
        EXPECT_THAT(std::string(line), MatchesRegex(c.line));
    }
}

TEST(http_auth, refuses_what_it_cannot_answer) {
    const struct {
        const char* challenges;
        result_t result;
    } cases[] = {
        {"NTLM", result_not_supported},
        {R"(Digest realm="r")", result_protocol_error},
        {R"(Digest nonce="n", qop="other")", result_not_supported},
        {R"(Digest nonce="n", algorithm=SHA-256)", result_not_supported},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.challenges);
        http_auth_t auth;
        EXPECT_EQ(auth.choose(asking_for(c.challenges)), c.result);
    }
}

TEST(http_auth, tries_each_scheme_once) {
    http_auth_t auth;
    EXPECT_EQ(auth.choose(asking_for(R"(Digest nonce="n")")), result_success);
    EXPECT_EQ(auth.choose(asking_for(R"(Digest nonce="m")")), result_login_failed);
    EXPECT_EQ(auth.choose(asking_for(R"(Digest nonce="m", Basic realm="r")")), result_success);
    EXPECT_EQ(auth.choose(asking_for(R"(Digest nonce="m", Basic realm="r")")), result_login_failed);
}

TEST(http_auth, needs_a_user_and_a_password) {
    const protected_blob_t secret(bytes_of("secret"));
    for (const char* challenge : {R"(Basic realm="r")", R"(Digest nonce="n")"}) {
        http_auth_t auth;
        string_t line;
        EXPECT_EQ(auth.choose(asking_for(challenge)), result_success);
        EXPECT_EQ(auth.header("a", "GET", "/", {}, line), result_login_required);
        auth.set_credentials("", secret);
        EXPECT_EQ(auth.header("a", "GET", "/", {}, line), result_login_required);
        auth.set_credentials("user", {});
        EXPECT_EQ(auth.header("a", "GET", "/", {}, line), result_login_required);
        auth.set_credentials("user", secret);
        EXPECT_EQ(auth.header("a", "GET", "/", {}, line), result_success);
    }
}

} // namespace
} // namespace vorlix
