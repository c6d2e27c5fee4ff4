#pragma once

#include "net/endpoint.h"
#include "relay/packets/roster.h"

namespace app {

// A computer that one calls, in every list of them: address_text() is by what, display_text() its name.
using vorlix::roster_item_t;

// Whether two entries mean one computer: by the first of ID, alias and address that both have.
bool is_same(const roster_item_t& a, const roster_item_t& b);

// The entry for an address that was called, with the ID that the relay has for an alias. It names nobody
// where the address doesn't.
roster_item_t item_for(const vorlix::endpoint_t& address, uint32_t id = 0);

string_t alias_suffix(); // "@kl": all computers with this build have it

// Why a computer can't have this alias: the key of a text, or "" where it can.
const char* alias_trouble(char_view_t alias);

} // namespace app
