#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes/blob.h"
#include "base/bytes/protected_blob.h"
#include "base/containers/array.h"

// How a viewer proves who he is. The host asks with random bytes, new each time, and with the salts of its
// passwords; the viewer answers with proofs that only who knows the secret can make:
//
//   context = digest of the random bytes and of both computers' fingerprints
//   proof   = login_proof(secret, context)
//
// So an answer is worth nothing a second time, nor to a computer in between that passes it on to another one.
// The secret is the digest of a password with one of the salts, or a token:
//
//   password         a proof for each salt; the host knows the digests, and which profile each belongs to
//   remembered login one proof; both ends make the token from the digest, so it never travels
//   restart          one proof; the token was sent before the host restarted
//   invitation       one proof; its token has come through the relay network
//
// A proof takes some 2 ms: never make one on the fibers' thread.
namespace peer {

using namespace base;

enum class login_kind_t : uint8_t { password = 1, remembered = 2, restart = 3, invitation = 4 };

inline constexpr uint32_t most_login_salts = 64;

// All three give no block where a part is missing: an empty secret would prove something, too.
blob_t login_proof(std::span<const uint8_t> secret, std::span<const uint8_t> bytes);
blob_t login_context(std::span<const uint8_t> random, std::span<const uint8_t> host_fingerprint,
                     std::span<const uint8_t> viewer_fingerprint);

// What travels in the answer.
struct login_proofs_t {
    login_kind_t kind = login_kind_t::password;
    std::vector<blob_t> proofs;

    blob_t to_blob() const;
    static login_proofs_t from_blob(const blob_t& answer); // without proofs where it is malformed
};

// The salts as they travel: all of one length, in a row.
blob_t join_salts(const array_t<blob_t>& salts);
std::vector<blob_t> split_salts(const blob_t& salts); // none where they are malformed or too many

// The viewer's side. The digests are what a remembered login is made from, by the salt that the host names.
struct password_digests_t {
    password_digests_t(char_view_t password, const blob_t& joined_salts);

    login_proofs_t prove(const blob_t& context) const;
    protected_blob_t find(std::span<const uint8_t> salt) const;

private:
    std::vector<blob_t> salts_;
    std::vector<protected_blob_t> digests_;
};
login_proofs_t prove_token(login_kind_t kind, std::span<const uint8_t> token, const blob_t& context);

// The host's side: which of the secrets the answer proves, or -1.
int32_t find_proven(const login_proofs_t& answer, login_kind_t kind, std::span<const blob_t> secrets,
                    const blob_t& context);

// A remembered login. The seed changes with the host's token salt and with the viewer; the token also with
// the password.
blob_t remember_seed(std::span<const uint8_t> token_salt, std::span<const uint8_t> viewer_fingerprint);
blob_t remember_token(std::span<const uint8_t> password_digest, std::span<const uint8_t> seed);

} // namespace peer
