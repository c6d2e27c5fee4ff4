#pragma once

#include "base/bytes/record_io.h"
#include "base/containers/string_lists.h"
#include "config/store.h"

namespace app {

using namespace base;

// The user's account on the relay network, as his windows and his service know it. user.conf holds it.
struct account_info_t {
    enum class state_t : uint8_t {
        signed_out,
        signed_in,
        registered, // but the relay still waits until he confirms that
    };

    state_t state = state_t::signed_out;
    uint64_t account_id = 0;
    string_t name = {}; // by which he signs in
    string_t text_2 = {}, text_3 = {};
    blob_t token = blob_alloc(0); // proves to the relay whose requests these are
    uint64_t number_2 = 0;
    string_t label = {};
    string_t text_4 = {}, text_5 = {};

    void fields(record_io_t& io) {
        io.u8(state).u64(account_id).string(name, text_2, text_3).blob(token).u64(number_2);
        io.string(label, text_4, text_5);
    }
    friend bool operator==(const account_info_t&, const account_info_t&) = default;
};

string_t account_info_to_line(const account_info_t& info);
// False where the line is malformed: the fields in front of that are taken.
bool account_info_parse(char_view_t line, account_info_t& info);

account_info_t account_info_load(const config_store_t& store);
bool account_info_save(config_store_t& store, const account_info_t& info); // false where it can't be stored

bool has_accounts(const config_store_t& store); // whether that feature is on
// For the requests that are made in his name. Empty while he isn't signed in, and where accounts are off.
blob_t account_token(const config_store_t& store);
string_t token_hint(const blob_t& token); // for logs: its first four digits

// How one can sign in, as the relay has told it last.
struct sign_in_options_t {
    array_t<uint8_t> methods;
    string_array_t providers; // others who vouch for their users

    friend bool operator==(const sign_in_options_t&, const sign_in_options_t&) = default;
};
sign_in_options_t sign_in_options_load(const config_store_t& store);
bool sign_in_options_save(config_store_t& store, const sign_in_options_t& options);

} // namespace app
