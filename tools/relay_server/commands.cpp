/*
 * Lets a line of text steer how the relay behaves. The line is split into words, which are
 * compared with the built-in commands first and then offered to the subjects. Some commands store
 * settings, such as faults, session flags and versions, while those that begin with "to" act on
 * connected clients at once. An empty answer means success or yes; other answers say what was
 * wrong or missing.
 */
#include "base/text/parse.h"
#include "subject.h"

namespace relay_server {

namespace {

// Quotes stay part of the word: say "a b" c gives three words, the second still with both its
// quotes. A quote that is not closed takes in the rest of the line, and a line of blanks gives no
// words.
std::vector<string_t> split_words(char_view_t line) { // blanks within quotes belong to the word
    std::vector<string_t> words;
    bool is_in_word = false, is_quoted = false;
    for (const char c : line) {
        const bool is_blank = (c == ' ' || c == '\t' || c == '\r') && !is_quoted;
        is_quoted ^= c == '"';
        if (!is_blank && !is_in_word)
            words.emplace_back();
        if (!is_blank)
            words.back().append(c);
        is_in_word = !is_blank;
    }
    return words;
}

} // namespace

string_t relay_t::command(char_view_t line) {
    const std::vector<string_t> all = split_words(line);
    const words_t words = all;
    if (words.empty())
        return {};
    if (words[0] == "on" && words.size() >= 3) {
        // The word "connect" keeps this value; otherwise a packet number up to 255 replaces it.
        uint32_t event = at_connect;
        const auto fault = parse_fault(words.subspan(2));
        if (!fault || (words[1] != "connect" && (!string_parse_uint32(words[1], event) || event > UINT8_MAX)))
            return "which packet, and what then?";
        // The kind none takes back an earlier command for the same event; another kind replaces
        // it.
        if (fault->kind == fault_t::kind_t::none)
            faults_.erase(event);
        else
            faults_[event] = *fault;
        return {};
    }
    if (words[0] == "to" && words.size() >= 3) {
        // Zero stands for everybody, so "to 0 hangup" does the same as "to all hangup".
        uint32_t id = 0;
        if (words[1] != "all" && !string_parse_uint32(words[1], id))
            return "to \"all\" or to an ID";
        // Collected first, so that the walk over clients_ is finished before order() can drop one
        // of them. The shared pointers keep each receiver alive until the loop below ends.
        std::vector<std::shared_ptr<client_t>> receivers;
        for (const auto& [number, client] : clients_) {
            if (client->is_present() && (id == 0 || client->id == id))
                receivers.push_back(client);
        }
        string_t error = receivers.empty() ? "nobody is there" : "";
        for (const auto& client : receivers)
            error = order(*client, words.subspan(2));
        return error;
    }
    if (words[0] == "heard" && words.size() == 2) {
        uint32_t type = 0;
        if (!string_parse_uint32(words[1], type) || type > UINT8_MAX)
            return "which packet?";
        return heard_.test(type) ? "" : "no";
    }
    if (words[0] == "sessions")
        return set_sessions(words.subspan(1));
    if (words[0] == "versions" && words.size() == 3) {
        const bool is_clear = string_parse_uint16(words[1], offer_.min_version) &&
                              string_parse_uint16(words[2], offer_.max_version);
        return is_clear ? "" : "from which to which?";
    }
    // A subject that returns no value does not know the command, and the next one is asked. An
    // empty text is a value too and ends the search as a success.
    for (const auto& subject : subjects_) {
        if (const auto error = subject->command(words))
            return *error;
    }
    return "unknown";
}

// Expects at least one word, which command() ensures by asking for three and cutting off two.
string_t relay_t::order(client_t& client, words_t words) {
    if (words[0] == "silence" && words.size() == 1) {
        client.state = client_t::state_t::silent;
        return {};
    }
    if (words[0] == "hangup" && words.size() == 1) {
        drop(client);
        return {};
    }
    if (words[0] == "refuse") {
        const auto refusal = parse_refusal(words.subspan(1));
        if (refusal)
            dismiss(client, *refusal);
        return refusal ? "" : "with which status?";
    }
    uint32_t type = 0;
    if (words[0] != "push" || words.size() < 2 || !string_parse_uint32(words[1], type) || type > UINT8_MAX)
        return "unknown";
    const auto body = parse_bytes(words.subspan(2));
    // One byte is kept free for the type in front: a body of longest - 1 bytes makes a record of
    // exactly longest.
    if (!body || body->size() >= line_t::longest)
        return "these are no bytes";
    const auto code = static_cast<uint8_t>(type);
    send_record(client, blob_concat({blob_t({&code, 1}), *body}));
    return {};
}

string_t relay_t::set_sessions(words_t words) {
    // Starts from nothing each time, so "sessions" alone clears the flags, while "sessions scam
    // times 5 9" sets all three.
    session_flags_ = 0;
    if (!words.empty() && words[0] == "scam") {
        session_flags_ = punch_response_t::is_scam;
        words = words.subspan(1);
    }
    if (words.empty())
        return {};
    if (words.size() != 3 || words[0] != "times" || !string_parse_uint64(words[1], first_time_) ||
        !string_parse_uint64(words[2], second_time_))
        return "\"scam\", or \"times\" and two numbers";
    session_flags_ |= punch_response_t::has_first_time | punch_response_t::has_second_time;
    return {};
}

} // namespace relay_server
