/*
 * Turns the words of a command into refusals, faults and bytes to send. Each function fills a
 * fresh result and returns it only when all words fit, so a caller gets no half-filled one.
 * parse_fault() leaves what follows "refuse" to parse_refusal(), so both take the same form.
 */
#include "faults.h"

#include <array>

#include "base/bytes/encodings.h"
#include "base/bytes/writer.h"
#include "base/text/parse.h"

namespace relay_server {

std::optional<refusal_t> parse_refusal(words_t words) {
    refusal_t refusal;
    refusal.status.category = result_category_t::vorlix;
    if (words.empty() || !string_parse_uint32(words[0], refusal.status.code))
        return std::nullopt;
    words = words.subspan(1);
    refusal.is_final = !words.empty() && words[0] == "final";
    if (refusal.is_final)
        words = words.subspan(1);
    if (words.size() > 1 || (!words.empty() && !relay_address_list_parse(words[0], refusal.relays, true)))
        return std::nullopt;
    return refusal;
}

std::optional<fault_t> parse_fault(words_t words) {
    using enum fault_t::kind_t;
    static constexpr std::array<std::pair<char_view_t, fault_t::kind_t>, 7> plain = {{
        {"well", none},
        {"nothing", nothing},
        {"hangup", hangup},
        {"twice", twice},
        {"wrong", wrong},
        {"half", half},
        {"cut", cut},
    }};
    fault_t fault;
    if (words.size() == 1) {
        for (const auto& [word, kind] : plain) {
            // Set before the comparison. Without a match the last kind stays in fault, but then
            // fault isn't returned.
            fault.kind = kind;
            if (words[0] == word)
                return fault;
        }
    } else if (words.size() == 2 && words[0] == "late") {
        fault.kind = late;
        if (string_parse_uint32(words[1], fault.delay_ms))
            return fault;
    } else if (words.size() >= 2 && words[0] == "refuse") {
        if (auto refusal = parse_refusal(words.subspan(1))) {
            fault.kind = refuse;
            fault.refusal = std::move(*refusal);
            return fault;
        }
    }
    return std::nullopt;
}

std::optional<blob_t> parse_bytes(words_t words) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    for (const string_t& word : words) {
        // A single quote mark both starts and ends with one. The check of the length keeps it from
        // passing as a text.
        if (word.length() >= 2 && word.starts_with("\"") && word.ends_with("\"")) {
            writer.write_string(word.view().substr(1, word.length() - 2));
        } else {
            // Digits go in without a length: 00 0001 adds the three bytes 00 00 01.
            const blob_t digits = blob_from_hex(word);
            if (!digits.is_set())
                return std::nullopt;
            writer.write_bytes(digits);
        }
    }
    return blob_t(bytes.unread());
}

} // namespace relay_server
