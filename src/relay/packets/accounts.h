#pragma once

#include "relay/packets/request.h"

namespace vorlix {

// The accounts of the relay network's users. Who signs in first tells who he is, and learns what he has to
// prove:
//
//   begin_login      -> login_goes_on, with what the login needs: a password, its key, a code ...
//   login            -> a token, which comes with all requests in his name
//   refresh_token    -> another one, in time before that ends
enum class account_kind_t : uint8_t {
    info = 1, // whose token that is; without one, how one can sign in
    begin_login = 2,
    login = 3,
    logout = 4,
    wait_for_confirmation = 6, // of a registration
    confirmed = 7,             // comes unasked then
    begin_registration = 8,
    registration = 9,
    reset_password = 10,
    begin_code_setup = 11, // a second factor for the account
    finish_code_setup = 12,
    remove_codes = 13,
    refresh_token = 14,
};

// How somebody proves who he is. The higher ones involve another party, who vouches for him.
enum class account_method_t : uint8_t {
    name = 1, // what he says at first
    password = 2,
    challenge = 3, // a proof that he knows the password
    provider = 11,
    domain = 21,
    domain_password = 22,
    domain_provider = 23,
};

// Of answers: the first is no failure.
inline constexpr result_t login_goes_on{result_category_t::vorlix, 31};
inline constexpr result_t wrong_login{result_category_t::vorlix, 32};

struct account_request_packet_t : request_class_t<account_request_packet_t, 62> {
    enum : uint64_t { has_domain = 1 << 0, has_code = 1 << 1 };

    account_kind_t kind = account_kind_t::info;
    uint64_t flags = 0;
    account_method_t method = account_method_t::name;
    array_t<uint8_t> methods, digests; // that this computer knows

    string_t name, password;
    string_t provider, domain;
    string_t ticket; // of the provider's answer
    string_t code;
    string_t first_text, second_text; // of a registration
    uint8_t choice = 0;               // and what its user has agreed to
    blob_t token;
    blob_t nonce, proof; // or the key of the password
    blob_t setup;        // of codes

    void content(record_io_t& io) override;
};

struct account_reply_packet_t : response_class_t<account_reply_packet_t, 63> { // or unasked, as 0
    enum : uint64_t { needs_code = 1 << 1 };
    struct key_t {          // how it is made from the password
        uint8_t digest = 0; // 1 SHA-1, 2 SHA-256, 3 SHA-512
        uint32_t length = 0;
        uint32_t iterations = 0;
        blob_t salt;

        void fields(record_io_t& io) { io.u8(digest).u32(length, iterations).blob(salt); }
    };

    account_kind_t kind = account_kind_t::info;
    account_method_t method = account_method_t::name;
    uint64_t flags = 0;
    string_t label, name, text_2, text_3; // of the account
    uint64_t account_id = 0;
    std::array<uint8_t, 16> unused = {};
    uint8_t state = 0; // 1 signed in, 2 not confirmed yet
    string_t text;
    string_t address, hint, ticket; // of the provider, where the user signs in
    key_t key;
    blob_t nonce;
    blob_t token;
    uint32_t lifetime = 0; // of the token, in seconds
    blob_t secret, setup;  // of codes
    array_t<string_t> providers;
    array_t<uint8_t> methods;

    void content(record_io_t& io) override;
    void failure(record_io_t& io) override;
};

} // namespace vorlix
