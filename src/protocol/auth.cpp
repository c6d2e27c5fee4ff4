/*
 * Makes and checks the proofs of a login, and the forms in which proofs and salts travel. The host
 * joins its salts; the viewer splits them, digests the typed password with each and proves every
 * digest over the shared context; the host makes the same proofs from its secrets and compares.
 * Password proofs are matched by place, so salts, digests and proofs must keep one order from end
 * to end. Missing parts give empty blocks and malformed input gives empty lists, instead of
 * errors.
 */
#include "protocol/auth.h"

#include <array>

#include "base/crypto/digest.h"
#include "base/crypto/secrets.h"

namespace peer {
namespace {

constexpr uint32_t proof_size = 32;
constexpr uint32_t salt_size = 16;
// Slows down who guesses passwords from an answer that he has seen, without being felt at a login.
constexpr uint32_t proof_iterations = 10000;

} // namespace

// The secret takes the place of PBKDF2's password and the bytes that of its salt. The same two
// inputs give the same 32 bytes, which is how the host can check a proof by making it again.
blob_t login_proof(std::span<const uint8_t> secret, std::span<const uint8_t> bytes) {
    if (secret.empty() || bytes.empty())
        return {};
    return pbkdf2(hash_algorithm_t::sha256, text_of(secret), bytes, proof_iterations, proof_size);
}

blob_t login_context(std::span<const uint8_t> random, std::span<const uint8_t> host_fingerprint,
                     std::span<const uint8_t> viewer_fingerprint) {
    if (random.empty() || host_fingerprint.empty() || viewer_fingerprint.empty())
        return {};
    // The 14 bytes, NUL included, set these digests apart from others made over the same parts.
    constexpr char purpose[] = "kelvane login"; // with its NUL
    hash_t digest(hash_algorithm_t::sha256);
    digest.update({reinterpret_cast<const uint8_t*>(purpose), sizeof purpose});
    // Both ends must feed the parts in this order, host before viewer, or their contexts differ
    // and no proof fits.
    digest.update(random);
    digest.update(host_fingerprint);
    digest.update(viewer_fingerprint);
    return digest.final();
}

// One byte for the kind, then the proofs in a row without a count: two proofs make 1 + 2 * 32 = 65
// bytes.
blob_t login_proofs_t::to_blob() const {
    const auto kind_byte = static_cast<uint8_t>(kind);
    std::vector<blob_t> parts = {blob_t({&kind_byte, 1})};
    parts.insert(parts.end(), proofs.begin(), proofs.end());
    return blob_concat(parts);
}

login_proofs_t login_proofs_t::from_blob(const blob_t& answer) {
    login_proofs_t read;
    // The size is unsigned, so taking the kind's byte off an empty answer would wrap around.
    const uint32_t size = answer.size() ? answer.size() - 1 : 0;
    // 65 bytes leave 64 and so two proofs; 66 leave 65, which isn't a multiple of 32, and nothing
    // is read.
    if (size == 0 || size % proof_size || size / proof_size > most_login_salts)
        return read;
    // An unknown value is kept as it is; find_proven refuses it because it differs from the kind
    // expected.
    read.kind = login_kind_t{answer.bytes()[0]};
    for (chunk_iterator_t proof(answer.slice_from(1), proof_size, true); proof.valid(); proof.next())
        read.proofs.push_back(proof.current());
    return read;
}

// The digests are found by their place, so a damaged salt keeps its own, with a salt that nobody's password
// has.
blob_t join_salts(const array_t<blob_t>& salts) {
    std::vector<blob_t> parts;
    for (const blob_t& salt : salts) {
        // Salts beyond the limit are left out, since split_salts refuses the whole row when it
        // holds more than 64.
        if (parts.size() < most_login_salts)
            parts.push_back(salt.size() == salt_size ? salt : random_blob(salt_size));
    }
    return blob_concat(parts);
}

std::vector<blob_t> split_salts(const blob_t& salts) {
    // 17 bytes fail the first check. 1040 bytes divide evenly, but into 65 salts, one too many.
    if (salts.size() % salt_size || salts.size() / salt_size > most_login_salts)
        return {};
    std::vector<blob_t> parts;
    for (chunk_iterator_t salt(salts, salt_size, true); salt.valid(); salt.next())
        parts.push_back(salt.current());
    return parts;
}

// digests_[i] belongs to salts_[i]; prove() and find() both depend on that. Each salt costs a
// password digest of its own.
password_digests_t::password_digests_t(char_view_t password, const blob_t& joined_salts)
    : salts_(split_salts(joined_salts)) {
    for (const blob_t& salt : salts_) {
        blob_t digest = password_digest(password, salt);
        digests_.emplace_back(digest);
        // The plain digest is wiped once the protected one has been made from it.
        digest.wipe();
    }
}

// The proofs come in the order of the salts, one for each, even though at most the fitting one
// will count: the viewer can't tell which it is.
login_proofs_t password_digests_t::prove(const blob_t& context) const {
    login_proofs_t answer;
    for (const protected_blob_t& digest : digests_)
        answer.proofs.push_back(login_proof(digest.bytes(), context));
    return answer;
}

// Gives an empty block for a salt that the host didn't send, from which remember_token then makes
// an empty token.
protected_blob_t password_digests_t::find(std::span<const uint8_t> salt) const {
    for (size_t i = 0; i < salts_.size(); ++i) {
        if (secrets_equal(salts_[i], salt))
            return digests_[i];
    }
    return {};
}

login_proofs_t prove_token(login_kind_t kind, std::span<const uint8_t> token, const blob_t& context) {
    return {kind, {login_proof(token, context)}};
}

// For passwords, proof i is held against secret i only, so the counts must agree. Other kinds
// bring a single proof, which is tried on each secret in turn. With three restart tokens, a proof
// made from the last gives 2.
int32_t find_proven(const login_proofs_t& answer, login_kind_t kind, std::span<const blob_t> secrets,
                    const blob_t& context) {
    const bool proof_for_each = kind == login_kind_t::password;
    if (answer.kind != kind || answer.proofs.size() != (proof_for_each ? secrets.size() : 1))
        return -1;
    for (size_t i = 0; i < secrets.size(); ++i) {
        if (secrets_equal(login_proof(secrets[i], context), answer.proofs[proof_for_each ? i : 0]))
            return static_cast<int32_t>(i);
    }
    return -1;
}

blob_t remember_seed(std::span<const uint8_t> token_salt, std::span<const uint8_t> viewer_fingerprint) {
    if (token_salt.empty() || viewer_fingerprint.empty())
        return {};
    // A single round here; the slow ones come when remember_token puts the seed through
    // login_proof.
    return pbkdf2(hash_algorithm_t::sha256, text_of(token_salt), viewer_fingerprint, 1, proof_size);
}

blob_t remember_token(std::span<const uint8_t> password_digest, std::span<const uint8_t> seed) {
    return login_proof(password_digest, seed);
}

} // namespace peer
