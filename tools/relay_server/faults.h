#pragma once

#include <optional>
#include <span>

#include "base/names.h"
#include "net/relay_address.h"

namespace relay_server {

using namespace vorlix;

// How a connection is refused or ended, and a request fails.
struct refusal_t {
    result_t status;
    bool is_final = false; // the computer is not to come back
    relay_address_list_t relays = {};
};

// What the relay does wrong on demand, with an answer or in its place.
struct fault_t {
    enum class kind_t {
        none,
        refuse,
        nothing, // no answer
        hangup,
        late,
        twice,
        wrong, // the answer to another question
        half,  // a packet that ends too early
        cut,   // hangs up within the packet
    };

    kind_t kind = kind_t::none;
    uint32_t delay_ms = 0;
    refusal_t refusal;
};

using words_t = std::span<const string_t>;

// All three return nothing where the words make no sense.
std::optional<refusal_t> parse_refusal(words_t words); // "10 final 127.0.0.2:6568"
std::optional<fault_t> parse_fault(words_t words);     // "refuse 10 ...", "late 500", "half" ...
std::optional<blob_t> parse_bytes(words_t words); // 00 0001 "name@kl": digits, and texts behind their length

} // namespace relay_server
