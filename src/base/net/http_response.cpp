/*
 * Turns the head of an HTTP answer into a status, a table of fields and a table of authentication
 * challenges, in one pass from front to back. The status line must be read before the headers, as
 * each step goes on where the last one stopped: they share the unread rest of the text, which
 * shrinks with all that is taken. Authentication fields go down through challenges to params and
 * qop, the others are stored as trimmed text. The first mismatch raises, and the half-filled
 * response is dropped.
 */
#include "base/net/http_response.h"

#include <algorithm>

#include "base/bytes/blob.h"
#include "base/errors/exception.h"
#include "base/text/ascii.h"

namespace base {

namespace {

// Neither this nor `separators` holds a carriage return or a line feed, so skipping can't run past
// the end of a line into the next field.
constexpr char_view_t white_space = "\t\v\f ";
constexpr char_view_t separators = "\t\v\f ,";
constexpr char_view_t line_end = "\r\n";

// Reads from the front of a borrowed text. Each step raises where the text isn't what it expects.
class http_parser_t {
public:
    explicit http_parser_t(char_view_t text) : rest_(text) {}

    void status_line(http_response_t& response);
    void headers(http_headers_t& headers);

private:
    void challenges(hash_table_t<string_t, http_challenge_t>& challenges);
    void params(http_challenge_t& challenge);
    void qop(string_array_t& items);

    // '\0' stands for the end of the text, so callers can compare the next character without
    // asking whether there is one.
    char peek() const { return rest_.empty() ? '\0' : rest_.front(); }
    bool at_line_end() const { return peek() == '\r' || peek() == '\n'; }
    size_t token_length() const;

    char get();
    char_view_t take(size_t count);
    char_view_t take_until(char_view_t stops); // one of them must follow
    string_t take_lower_token() { return ascii_to_lower(take(token_length())); }
    string_t take_quoted();
    uint32_t take_number();
    void expect(char_view_t text);
    void expect_white_space();
    // Where nothing else follows, the search gives npos, and the minimum turns that into the whole
    // rest.
    void skip(char_view_t characters) {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(characters), rest_.size()));
    }

    char_view_t rest_;
};

// Only measures, so that params can look past a token before taking it. The result may be 0, which
// callers that need a name must check.
size_t http_parser_t::token_length() const {
    const auto belongs = [](char c) {
        return is_ascii_alnum(c) || char_view_t("!#$%&'*+-.^_`|~").find(c) != char_view_t::npos;
    };
    return std::find_if_not(rest_.begin(), rest_.end(), belongs) - rest_.begin();
}

char http_parser_t::get() {
    if (rest_.empty())
        throw http_parse_exception_t("Unexpected end of stream.");
    return take(1).front();
}

// `count` must not exceed the rest: substr would cut it, but remove_prefix has no such limit. The
// callers measure or check first.
char_view_t http_parser_t::take(size_t count) {
    const char_view_t taken = rest_.substr(0, count);
    rest_.remove_prefix(count);
    return taken;
}

char_view_t http_parser_t::take_until(char_view_t stops) {
    const size_t count = rest_.find_first_of(stops);
    if (count == rest_.npos)
        throw http_parse_exception_t("Unexpected end of stream.");
    return take(count);
}

string_t http_parser_t::take_quoted() {
    string_t text;
    expect("\"");
    // A backslash takes the next character as it is, so an escaped quote doesn't end the text. get
    // raises where the closing quote is missing.
    for (char c = get(); c != '"'; c = get())
        text.append(c == '\\' ? get() : c);
    return text;
}

uint32_t http_parser_t::take_number() {
    const char_view_t digits = take(std::min(rest_.find_first_not_of("0123456789"), rest_.size()));
    if (digits.empty())
        throw http_parse_exception_t("Number expected.");
    uint32_t number = 0;
    for (const char digit : digits)
        number = number * 10 + static_cast<uint32_t>(digit - '0');
    return number;
}

void http_parser_t::expect(char_view_t text) {
    for (const char c : text) {
        if (get() != c)
            throw http_parse_exception_t("Unexpected character.");
    }
}

void http_parser_t::expect_white_space() {
    const size_t before = rest_.size();
    skip(white_space);
    if (rest_.size() == before)
        throw http_parse_exception_t("Whitespace expected.");
}

void http_parser_t::status_line(http_response_t& response) {
    expect("HTTP/");
    response.version_major = take_number();
    expect(".");
    response.version_minor = take_number();
    expect_white_space();
    response.status = take_number();
    // Needed even before an empty reason: "200 \r\n" passes, "200\r\n" doesn't.
    expect_white_space();
    response.reason = take_until(line_end);
    expect(line_end);
}

void http_parser_t::headers(http_headers_t& headers) {
    // The empty line that ends the head is only seen, not taken, so its first character is enough
    // and a body behind it is never looked at.
    while (!at_line_end()) {
        if (peek() == '\0')
            throw http_parse_exception_t("Unexpected end of stream.");
        // Line ends are among the stops so that a line without a colon fails at its own end and
        // doesn't borrow the colon of the next.
        const string_t name = ascii_to_lower(view_trim(take_until(":\r\n")));
        expect(":");
        skip(separators);
        if (name == "www-authenticate" || name == "proxy-authenticate")
            challenges(headers.challenges);
        else
            headers.fields.insert_or_assign(name, view_trim(take_until(line_end)));
        expect(line_end);
    }
}

// Commas part the challenges of a field and the parameters of a challenge alike:
//   Negotiate, Digest realm="a", qop="auth,auth-int", Basic realm="b"
void http_parser_t::challenges(hash_table_t<string_t, http_challenge_t>& challenges) {
    for (; !at_line_end(); skip(separators)) {
        http_challenge_t challenge;
        challenge.scheme = take_lower_token();
        if (challenge.scheme.is_empty())
            throw http_parse_exception_t("Invalid challenge.");
        skip(white_space);
        if (peek() != ',')
            params(challenge);
        // A scheme that comes again, even in another field, replaces the earlier challenge with
        // all its parameters.
        challenges.insert_or_assign(challenge.scheme, challenge);
    }
}

void http_parser_t::params(http_challenge_t& challenge) {
    for (; !at_line_end(); skip(separators)) {
        // Looks past the next token and the blanks behind it without taking them. In `qop="auth",
        // Basic realm="b"` the token `Basic` is followed by `realm` and not by "=", so it stays in
        // the rest, and challenges takes it as a scheme.
        const size_t equals = rest_.find_first_not_of(white_space, token_length());
        if (equals == rest_.npos || rest_[equals] != '=')
            return; // the scheme of the next challenge
        const string_t name = take_lower_token();
        // Happens with "=x": the token has length 0, and the look-ahead finds "=" at once.
        if (name.is_empty())
            throw http_parse_exception_t("Invalid auth param.");
        skip(white_space);
        expect("=");
        skip(separators);
        // This value must be in quotes, while others may also be bare tokens.
        if (name == "qop")
            qop(challenge.qop);
        else
            challenge.params.insert_or_assign(name,
                                              peek() == '"' ? take_quoted() : string_t(take(token_length())));
    }
}

void http_parser_t::qop(string_array_t& items) {
    expect("\"");
    // The closing quote is among the stops, so the last item ends there. An item is empty only
    // where the list begins with a separator, and is then left out.
    while (peek() != '"') {
        const char_view_t item = view_trim(take_until("\t\v\f ,\""));
        skip(separators);
        if (!item.empty())
            items.push(ascii_to_lower(item));
    }
    expect("\"");
}

} // namespace

// Proxy-Connection is asked only where Connection is missing. The search finds "close" anywhere in
// the value, as in "upgrade, close".
bool http_headers_t::connection_close() const {
    auto field = fields.find("connection");
    if (field == fields.end())
        field = fields.find("proxy-connection");
    return field != fields.end() && ascii_to_lower(field->second).find("close") != string_t::not_found;
}

http_response_t http_response_parse(std::span<const uint8_t> head) {
    http_response_t response;
    http_parser_t parser(text_of(head));
    parser.status_line(response);
    parser.headers(response.headers);
    return response;
}

} // namespace base
