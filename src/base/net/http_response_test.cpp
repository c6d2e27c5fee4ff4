/*
 * Feeds the parser from three sources: heads written by hand, answers of real tinyproxy and squid
 * processes, and damaged forms of one long head. The helpers parse and ask both end in
 * http_response_parse, one with a given text, the other with what a running proxy sends back.
 * Hand-written cases settle exact values and messages, while the damage tests ask only that a head
 * is either accepted or refused with http_parse_exception_t. Any other exception escapes and fails
 * the test.
 */
#include "base/net/http_response.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "base/bytes/blob.h"
#include "base/errors/exception.h"
#include "base/net/test_server.h"

namespace base {
namespace {

// Takes a std::string because a head may hold zero bytes, as some in survives_garbage do.
http_response_t parse(const std::string& head) {
    const std::vector<uint8_t> bytes(head.begin(),
                                     head.end()); // of this very size, for the address sanitizer
    return http_response_parse(bytes);
}

// The head of the proxy's answer to a CONNECT to itself.
http_response_t ask(const test_server_t& proxy, const std::string& more_headers) {
    const std::string target = proxy.address() + ":" + std::to_string(proxy.port());
    const std::string request =
        "CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\n" + more_headers + "\r\n";
    const int connection = proxy.connect();
    // With MSG_NOSIGNAL a closed connection gives an error here, where SIGPIPE would end the whole
    // test program.
    EXPECT_EQ(send(connection, request.data(), request.size(), MSG_NOSIGNAL), ssize_t(request.size()));

    std::vector<uint8_t> head;
    uint8_t byte;
    // Reads single bytes to stop right behind the empty line, so that nothing of a body or of the
    // tunnel gets into the head. If the connection ends early, the loop ends too, and the parser
    // judges what has come.
    while (!text_of(head).ends_with("\r\n\r\n") && recv(connection, &byte, 1, 0) == 1)
        head.push_back(byte);
    close(connection);
    return http_response_parse(head);
}

TEST(http_response, comes_from_tinyproxy) {
    test_server_t proxy;
    proxy.write_file("conf",
                     "Listen " + proxy.address() + "\nPort " + std::to_string(proxy.port()) +
                         "\nTimeout 10\nBasicAuth user secret\n");
    ASSERT_TRUE(proxy.start({"/usr/bin/tinyproxy", "-d", "-c", "conf"}));

    const http_response_t refusal = ask(proxy, "");
    EXPECT_EQ(refusal.status, 407u);
    EXPECT_EQ(refusal.reason, "Proxy Authentication Required");
    EXPECT_TRUE(refusal.headers.connection_close());
    ASSERT_EQ(refusal.headers.challenges.size(), 1u);
    EXPECT_EQ(refusal.headers.challenges.at("basic").params.at("realm"), "Tinyproxy");

    // With credentials the proxy opens the tunnel. Its answer names no challenge, so the table
    // stays empty.
    const http_response_t tunnel = ask(proxy, "Proxy-Authorization: Basic dXNlcjpzZWNyZXQ=\r\n");
    EXPECT_EQ(tunnel.status, 200u);
    EXPECT_EQ(tunnel.headers.challenges.size(), 0u);
}

TEST(http_response, comes_from_squid_with_challenges_in_one_field_and_in_several) {
    test_server_t proxy;
    proxy.write_file("passwords", "user:secret\n");
    // The last three lines of the configuration concern requests whose User-Agent contains
    // "joined": squid's own Proxy-Authenticate fields are removed and a single one with three
    // challenges is sent instead. Other requests get one field for each of the four schemes.
    ASSERT_TRUE(proxy.start_squid(R"(
auth_param negotiate program /usr/lib/squid/ntlm_fake_auth
auth_param ntlm program /usr/lib/squid/ntlm_fake_auth
auth_param digest program /usr/lib/squid/digest_file_auth passwords
auth_param digest realm first, second
auth_param basic program /usr/lib/squid/basic_fake_auth
auth_param basic realm third
acl known proxy_auth REQUIRED
http_access deny !known

acl joined browser joined
reply_header_access Proxy-Authenticate deny joined
reply_header_replace Proxy-Authenticate Negotiate, Digest realm="a \"b\", c", nonce="n", qop="auth,auth-int", Basic realm="d"
)"));

    const http_response_t several = ask(proxy, "");
    EXPECT_EQ(several.status, 407u);
    EXPECT_FALSE(several.headers.connection_close());
    EXPECT_EQ(several.headers.challenges.size(), 4u);
    EXPECT_TRUE(several.headers.challenges.contains("negotiate"));
    EXPECT_TRUE(several.headers.challenges.contains("ntlm"));
    const http_challenge_t& digest = several.headers.challenges.at("digest");
    // The comma inside the quotes belongs to the realm and must not part it from the next
    // parameter.
    EXPECT_EQ(digest.params.at("realm"), "first, second");
    EXPECT_EQ(digest.params.at("nonce").length(), 32u);
    EXPECT_EQ(digest.params.at("stale"), "false");
    EXPECT_EQ(digest.qop, (string_array_t{"auth"}));
    EXPECT_EQ(several.headers.challenges.at("basic").params.at("realm"), "third");

    const http_response_t joined = ask(proxy, "User-Agent: joined\r\n");
    EXPECT_EQ(joined.headers.challenges.size(), 3u);
    // A comma follows this scheme directly, so it has no parameters, and Digest must not be taken
    // for one.
    EXPECT_TRUE(joined.headers.challenges.at("negotiate").params.empty());
    EXPECT_EQ(joined.headers.challenges.at("digest").params.at("realm"), "a \"b\", c");
    EXPECT_EQ(joined.headers.challenges.at("digest").qop, (string_array_t{"auth", "auth-int"}));
    EXPECT_EQ(joined.headers.challenges.at("basic").params.at("realm"), "d");
}

TEST(http_response, keeps_the_last_of_repeated_fields_and_their_trimmed_values) {
    const http_response_t response = parse("HTTP/1.0 200 \r\n"
                                           "Set-Cookie: a\r\n"
                                           "SET-cookie : ,b, c \t\r\n"
                                           "Empty:\r\n"
                                           "Proxy-Authenticate: Basic realm=a, Realm = b\r\n"
                                           "WWW-Authenticate: BASIC Charset=\"UTF-8\",\r\n"
                                           "\r\nbody");
    EXPECT_EQ(response.version_major, 1u);
    EXPECT_EQ(response.version_minor, 0u);
    EXPECT_EQ(response.reason, "");
    // "Set-Cookie" and "SET-cookie" fall together, "Empty" is the other. The authentication fields
    // are not counted here.
    EXPECT_EQ(response.headers.fields.size(), 2u);
    // Commas and blanks before the value are skipped, blanks behind it are trimmed, and the comma
    // inside stays.
    EXPECT_EQ(response.headers.fields.at("set-cookie"), "b, c");
    EXPECT_EQ(response.headers.fields.at("empty"), "");
    ASSERT_EQ(response.headers.challenges.size(), 1u);
    // The later "BASIC" field replaced the whole challenge of the first one, so its realm is gone
    // as well. The comma at the end of that line begins no further challenge.
    EXPECT_EQ(response.headers.challenges.at("basic").params.size(), 1u);
    EXPECT_EQ(response.headers.challenges.at("basic").params.at("charset"), "UTF-8");
}

TEST(http_response, tells_whether_the_other_end_hangs_up) {
    // In the second case the two fields disagree, and Connection decides.
    const struct {
        const char* fields;
        bool closes;
    } cases[] = {
        {"", false},
        {"Connection: Keep-Alive\r\nProxy-Connection: close\r\n", false},
        {"Proxy-Connection: Close\r\n", true},
        {"Connection: upgrade, close\r\n", true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(parse("HTTP/1.1 407 No\r\n" + std::string(c.fields) + "\r\n").headers.connection_close(),
                  c.closes)
            << c.fields;
}

TEST(http_response, refuses_malformed_heads) {
    // The message shows which step refused the head. After "200" the blank is missing, not the
    // reason. A bare line feed does end the reason, but then "\r" is expected. For the line
    // without a colon the ":" is missed at its end, and the unquoted qop fails at its first
    // letter.
    const struct {
        const char *head, *message;
    } cases[] = {
        {"", "Unexpected end of stream."},
        {"http/1.1 200 OK\r\n\r\n", "Unexpected character."},
        {"HTTP/1.1 abc OK\r\n\r\n", "Number expected."},
        {"HTTP/1.0 200\r\n\r\n", "Whitespace expected."},
        {"HTTP/1.0 200 OK\n\n", "Unexpected character."},
        {"HTTP/1.0 200 OK\r\nno colon\r\n\r\n", "Unexpected character."},
        {"HTTP/1.0 200 OK\r\na: b\r\n", "Unexpected end of stream."},
        {"HTTP/1.0 407 No\r\nProxy-Authenticate: \"x\"\r\n\r\n", "Invalid challenge."},
        {"HTTP/1.0 407 No\r\nProxy-Authenticate: Basic =x\r\n\r\n", "Invalid auth param."},
        {"HTTP/1.0 407 No\r\nProxy-Authenticate: Digest qop=auth\r\n\r\n", "Unexpected character."},
        {"HTTP/1.0 407 No\r\nProxy-Authenticate: Basic realm=\"x\r\n\r\n", "Unexpected end of stream."},
    };
    for (const auto& c : cases) {
        try {
            parse(c.head);
            ADD_FAILURE() << "accepted: " << c.head;
        } catch (const http_parse_exception_t& error) {
            EXPECT_EQ(error.message(), c.message) << c.head;
        }
    }
}

// Packs the harder forms into one valid head: schemes without parameters, one of them at the very
// end of its line, an escaped quote, a list with a blank in it and a value without quotes. Both
// damage tests start from it.
const std::string long_head =
    "HTTP/1.1 407 Proxy Authentication Required\r\n"
    "Proxy-Authenticate: Negotiate, NTLM\r\n"
    "Proxy-Authenticate: Digest realm=\"a\\\"b\", qop=\"auth, auth-int\", nonce=n, Basic\r\n"
    "Content-Length: 12\r\n"
    "Proxy-Connection: close\r\n\r\n";

TEST(http_response, refuses_a_head_that_is_cut_anywhere) {
    EXPECT_EQ(parse(long_head).headers.challenges.size(), 4u);
    // The longest piece ends with the "\r" of the last field. The loop must not go as far as the
    // head that lacks only its final "\n": that one is accepted, since the "\r" of the empty line
    // is enough.
    for (size_t size = 0; size + 2 < long_head.size(); ++size)
        EXPECT_THROW(parse(long_head.substr(0, size)), http_parse_exception_t) << size;
}

// Another run with each round of --gtest_repeat=1000 --gtest_shuffle.
TEST(http_response, survives_garbage) {
    // gtest prints this seed when it shuffles, so a failing run can be repeated by passing the
    // seed again.
    std::mt19937 random(testing::UnitTest::GetInstance()->random_seed());
    // The length is given because of the zero byte, at which the text would otherwise end. It must
    // count all 14 characters.
    const std::string marks("\r\n\0\t ,=\"\\:;%a\xC3", 14);
    int accepted = 0;
    for (int round = 0; round < 20000; ++round) {
        std::string head = long_head;
        // None to five changes, so about every sixth head stays intact.
        for (uint32_t changes = random() % 6; changes > 0; --changes) {
            const size_t place = random() % head.size();
            switch (random() % 3) {
            case 0:
                head[place] = marks[random() % marks.size()];
                break;
            case 1:
                // Copies a piece of up to 39 bytes to another place, which can repeat fields,
                // split tokens or leave quotes open.
                head.insert(place, head.substr(random() % head.size(), random() % 40));
                break;
            default:
                // May remove everything. The line feed added next keeps the size above 0, as the
                // following change takes a remainder by it.
                head.erase(place, random() % 20);
                head += '\n'; // never empty
            }
        }
        try {
            const http_response_t response = parse(head);
            ++accepted;
            // Whatever the damage, a challenge without a scheme must have been refused.
            EXPECT_FALSE(response.headers.challenges.contains(""));
        } catch (const http_parse_exception_t&) {
        }
    }
    // Some 3300 of the 20000 rounds change nothing and are accepted, so a lower count than this
    // means that good heads are refused.
    EXPECT_GT(accepted, 1000); // most changes would otherwise end in the first line
}

} // namespace
} // namespace base
