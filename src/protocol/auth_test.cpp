/*
 * Plays both ends of a login: a host with salted passwords and a viewer who answers from what is
 * typed. Most checks change one part, such as the random bytes, a fingerprint, a salt or the kind,
 * and expect the proof to fail. Others fix the exact bytes that the functions produce and the
 * sizes at which reading gives up. Answers to the sample host pass through their travelling form
 * first, so packing and reading are tested along with the proofs.
 */
#include "protocol/auth.h"

#include <gtest/gtest.h>

#include <numeric>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"

namespace peer {
namespace {

// Digests serve as the two fingerprints; the tests need only that they differ and aren't empty.
const blob_t host = sha256_blob(bytes_of("host"));
const blob_t viewer = sha256_blob(bytes_of("viewer"));

// The host's passwords, each with the salt and the digest that it stores.
struct host_t {
    explicit host_t(std::initializer_list<const char*> passwords) {
        for (const char* password : passwords) {
            salts.push(random_blob(16));
            // Uses the salt pushed just before, so both lists share their places, as find_proven's
            // result requires.
            digests.push_back(password_digest(password, salts.last()));
        }
    }
    // The context is passed in, not taken from the member, so that a test can judge an answer
    // against another one than it was made for.
    int32_t judge(const login_proofs_t& answer, const blob_t& asked) const {
        const auto received = login_proofs_t::from_blob(answer.to_blob()); // as it comes over the line
        return find_proven(received, login_kind_t::password, digests, asked);
    }

    array_t<blob_t> salts;
    std::vector<blob_t> digests;
    // Random for each host, so answers to one sample host are no use to another.
    blob_t context = login_context(random_blob(32), host, viewer);
};

// The viewer's whole part: it splits the joined salts, digests the password with each and proves
// all of them.
login_proofs_t answer(const host_t& asking, const char* password, const blob_t& context) {
    return password_digests_t(password, join_salts(asking.salts)).prove(context);
}

TEST(login, finds_the_password_that_was_proven) {
    const host_t asking{"red", "green", "blue"};
    // The result is the password's place in the list, which is why "blue" gives 2 below.
    EXPECT_EQ(asking.judge(answer(asking, "red", asking.context), asking.context), 0);
    EXPECT_EQ(asking.judge(answer(asking, "blue", asking.context), asking.context), 2);
    // The number of proofs is right here, three for three; it is the comparison that fails each
    // time.
    EXPECT_EQ(asking.judge(answer(asking, "black", asking.context), asking.context), -1);
    EXPECT_EQ(asking.judge(answer(asking, "", asking.context), asking.context), -1);
}

TEST(login, is_worth_nothing_elsewhere_or_later) {
    const host_t asking{"red"};
    // Kept apart from the context, so that the checks below can change a fingerprint alone and
    // leave the random bytes as they were.
    const blob_t random = random_blob(32);
    const blob_t third = sha256_blob(bytes_of("third"));
    const blob_t context = login_context(random, host, viewer);
    const auto seen = answer(asking, "red", context);
    EXPECT_EQ(asking.judge(seen, context), 0);
    EXPECT_EQ(asking.judge(seen, login_context(random_blob(32), host, viewer)), -1) << "replayed";
    EXPECT_EQ(asking.judge(seen, login_context(random, host, third)), -1) << "passed on by another viewer";
    EXPECT_EQ(asking.judge(seen, login_context(random, third, viewer)), -1) << "shown to another host";
}

TEST(login, lets_nobody_in_with_missing_parts) {
    const host_t asking{"red", "green"};
    auto short_answer = answer(asking, "red", asking.context);
    // The proof for "red" is still there and in its place, but one proof for two secrets is
    // refused before any comparison.
    short_answer.proofs.pop_back();
    EXPECT_EQ(asking.judge(short_answer, asking.context), -1);
    // An answer without proofs travels as its kind's byte alone and is read back as empty.
    EXPECT_EQ(asking.judge({}, asking.context), -1);

    EXPECT_FALSE(login_context(random_blob(32), {}, viewer).is_set());
    EXPECT_FALSE(login_context(random_blob(32), host, {}).is_set());
    EXPECT_FALSE(login_proof({}, asking.context).is_set());
    // Here both sides make an empty proof from an empty secret. If two empty blocks passed for
    // equal, whoever sends nothing would be let in.
    const std::vector<blob_t> empty_secret = {{}};
    const auto proof = prove_token(login_kind_t::restart, {}, asking.context);
    EXPECT_EQ(find_proven(proof, login_kind_t::restart, empty_secret, asking.context), -1);
    EXPECT_EQ(find_proven(proof, login_kind_t::restart, empty_secret, {}), -1);
    EXPECT_EQ(find_proven({login_kind_t::restart, {{}}}, login_kind_t::restart, empty_secret, asking.context),
              -1);
}

TEST(login, is_remembered_until_the_password_or_the_token_salt_changes) {
    const host_t asking{"red", "green"};
    // Only the viewer's digests are used from here on; the password itself isn't needed to make
    // the token.
    const password_digests_t typed("green", join_salts(asking.salts));
    const blob_t token_salt = random_blob(16);

    // What the host sends after the login, and what the viewer makes of it.
    const blob_t seed = remember_seed(token_salt, viewer);
    // "green" is the second password, so its salt is at 1, and that is the place expected when the
    // token is accepted.
    const blob_t kept = remember_token(typed.find(asking.salts.at(1)).bytes(), seed);

    // What the host does at a later login: it makes one token for each digest that it stores,
    // since it doesn't know beforehand which password was remembered.
    const auto tokens = [&](const host_t& now, const blob_t& salt, const blob_t& who) {
        std::vector<blob_t> all;
        for (const blob_t& digest : now.digests)
            all.push_back(remember_token(digest, remember_seed(salt, who)));
        return all;
    };
    // The viewer's answer stays a remembered login throughout; the kind given here is only what
    // the host expects.
    const auto judge = [&](const std::vector<blob_t>& secrets, login_kind_t kind = login_kind_t::remembered) {
        return find_proven(
            prove_token(login_kind_t::remembered, kept, asking.context), kind, secrets, asking.context);
    };
    EXPECT_EQ(judge(tokens(asking, token_salt, viewer)), 1);
    // The secrets are the right ones, so it is the kind alone that fails.
    EXPECT_EQ(judge(tokens(asking, token_salt, viewer), login_kind_t::restart), -1);
    EXPECT_EQ(judge(tokens(asking, random_blob(16), viewer)), -1);
    EXPECT_EQ(judge(tokens(asking, token_salt, host)), -1) << "another computer";
    // The passwords are the same words, but new random salts give new digests and with them other
    // tokens.
    EXPECT_EQ(judge(tokens(host_t{"red", "green"}, token_salt, viewer)), -1) << "set anew, with a new salt";
    // Without a token salt the seed is empty, so the tokens are empty too and match nothing.
    EXPECT_EQ(judge(tokens(asking, {}, viewer)), -1) << "no token salt, no remembering";
}

// Another program must be able to make the same.
TEST(login, has_a_fixed_form) {
    blob_t counting = blob_alloc(32);
    // The bytes 0 to 31, in place of random ones, so that the digest can be written down.
    std::iota(counting.writable(), counting.writable() + 32, uint8_t{0});
    const blob_t context = login_context(counting, blob_t(bytes_of("H")), blob_t(bytes_of("V")));
    // These values change with the purpose text, the order of the parts, the number of rounds or
    // the proof's size. A failure here means that computers with the former code could no longer
    // log in.
    EXPECT_EQ(blob_to_hex(context), "1b5f24e277c94483de24836fcfa34de7409e2cf1e8b6571995d54249465434ee");
    EXPECT_EQ(blob_to_hex(login_proof(bytes_of("secret"), context)),
              "d9192e212ffbc0dd77d27c45e17974d390af8bd4916d132149c92c9aa50cc048");
    EXPECT_EQ(blob_to_hex(remember_seed(bytes_of("salt"), bytes_of("V"))),
              "1a3ee1acd8b467a77b60a5eb14e75e5d945556209a5b598de6c21b09bf332f15");
}

TEST(login, reads_only_whole_answers_and_salts) {
    EXPECT_TRUE(login_proofs_t::from_blob({}).proofs.empty());
    EXPECT_TRUE(login_proofs_t::from_blob(random_blob(1)).proofs.empty());
    // After the kind's byte 31 bytes are left, one short of a proof.
    EXPECT_TRUE(login_proofs_t::from_blob(random_blob(32)).proofs.empty());
    // 1 + 2 * 32 bytes. The kind is random here, and reading doesn't judge it.
    EXPECT_EQ(login_proofs_t::from_blob(random_blob(65)).proofs.size(), 2u);
    // Whole proofs, but 65 of them, one over the limit; 16 * 65 below does the same for salts.
    EXPECT_TRUE(login_proofs_t::from_blob(random_blob(1 + 32 * 65)).proofs.empty());

    EXPECT_TRUE(split_salts(random_blob(17)).empty());
    EXPECT_TRUE(split_salts(random_blob(16 * 65)).empty());
    // The damaged salt of 3 bytes is replaced by a whole one, so 48 bytes arrive and the third
    // salt keeps its place.
    EXPECT_EQ(split_salts(join_salts({random_blob(16), random_blob(3), random_blob(16)})).size(), 3u);
}

} // namespace
} // namespace peer
