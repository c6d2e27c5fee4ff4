#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/blob.h"
#include "base/errors/result.h"
#include "base/names.h"
#include "base/net/address.h"

namespace vorlix {

// The question to a name server for the IPv4 address of a host. There is no block where a name can't be asked
// for: its labels hold at most 63 bytes each, and all of it 255.
blob_t dns_question(const string_t& host, uint16_t id);

// Whether a datagram answers this very question; anyone may have sent it.
bool dns_is_answer(std::span<const uint8_t> datagram, std::span<const uint8_t> question);

// The last address of such an answer, which may name the host's aliases first. result_invalid_address when
// the server refuses, vorlix_no_dns_entry when it knows of no address.
result_t dns_read_answer(std::span<const uint8_t> answer, std::span<const uint8_t> question, ipv4_t& out);

} // namespace vorlix
