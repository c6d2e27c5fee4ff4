#include "relay/identity.h"

#include <gtest/gtest.h>
#include <openssl/x509.h>

#include "base/bytes/encodings.h"
#include "base/files/file_system.h"
#include "relay/test_computer.h"

namespace vorlix {
namespace {

// What a start of the service makes of the files in the folder.
ref_ptr<identity_t> start(const scratch_dir_t& folder) {
    test_computer_t computer(folder);
    ref_ptr<identity_t> identity;
    run_in_fiber([&] { identity = identity_setup(computer.store, computer.disk); });
    EXPECT_TRUE(identity);
    EXPECT_EQ(computer.setting("kl.vorlix.fpr"), blob_to_hex(identity->fingerprint()));
    EXPECT_TRUE(identity->relay_credentials(computer.store)->make_context());
    EXPECT_TRUE(identity->peer_credentials(computer.store)->make_context());
    return identity;
}

TEST(identity, is_made_once) {
    const scratch_dir_t folder;
    const auto first = start(folder);
    EXPECT_EQ(first->certificate->subject_text(), "/CN=Kelvane Client");
    EXPECT_EQ(EVP_PKEY_bits(first->private_key->get()), 2048);
    EXPECT_EQ(start(folder)->fingerprint(), first->fingerprint());
}

TEST(identity, is_made_anew_where_the_stored_one_is_of_no_use) {
    const scratch_dir_t folder, other;
    start(other);
    for (const char* lost : {"kl.vorlix.pkey", "kl.vorlix.cert"}) {
        const auto old = start(folder);
        {
            const test_computer_t stranger(other);
            test_computer_t computer(folder);
            computer.store.write(layer_id_t::service, lost, stranger.setting(lost)); // they don't match
        }
        const auto made = start(folder);
        EXPECT_NE(made->fingerprint(), old->fingerprint());
        EXPECT_EQ(start(folder)->fingerprint(), made->fingerprint());
        {
            test_computer_t computer(folder);
            computer.store.write(layer_id_t::service, lost, "");
        }
        EXPECT_NE(start(folder)->fingerprint(), made->fingerprint());
    }
}

// An administrator copies system.conf, or clones a disk and removes the key.
TEST(identity, has_no_other_computers_address) {
    const scratch_dir_t first, second;
    start(first);
    test_computer_t(first).set("kl.vorlix.id", "123456789");
    test_computer_t(first).set("kl.vorlix.alias", "desk@acme");
    start(first);
    EXPECT_EQ(test_computer_t(first).setting("kl.vorlix.id"), "123456789");
    write_file(second / "system.conf", read_file(first / "system.conf"));
    start(second);
    EXPECT_EQ(test_computer_t(second).setting("kl.vorlix.id"), "0");
    EXPECT_EQ(test_computer_t(second).setting("kl.vorlix.alias"), "");
}

TEST(identity, is_whole_after_a_kill_at_any_moment) {
    for (int i = 0; i < 12; ++i) {
        const scratch_dir_t folder;
        const string_t shown = folder / "shown";
        child_process_t process([&] {
            write_file(shown, blob_to_hex(start(folder)->fingerprint()).c_str());
            pause();
            return 0;
        });
        usleep(1000 * base::random_below(i % 2 ? 400 : 100));
        process.kill();
        const std::string seen = read_file(shown);
        const string_t own = blob_to_hex(start(folder)->fingerprint());
        EXPECT_TRUE(seen.size() != own.length() || own == seen.c_str()); // others may know it already
        EXPECT_EQ(blob_to_hex(start(folder)->fingerprint()), own);
    }
}

// As administrators write them: with ";", as a bundle, and both.
TEST(identity, trusts_every_authority_that_is_named) {
    const scratch_dir_t folder, first, second;
    const std::string one = start(first)->certificate->pem_text().c_str();
    const std::string two = start(second)->certificate->pem_text().c_str();
    const auto identity = start(folder);
    test_computer_t computer(folder);
    for (const std::string& text : {one + two, one + ";" + two, one + ";nonsense;;" + two}) {
        computer.set("kl.vorlix.ca_certs", text.c_str());
        EXPECT_EQ(identity->relay_credentials(computer.store)->trusted.size(), 2u) << text;
    }
}

} // namespace
} // namespace vorlix
