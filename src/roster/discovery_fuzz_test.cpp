// Whoever has the relay network's key can send anything. The test tries random datagrams for a moment; for a
// real search, see cmake/layers.cmake.

#include <gtest/gtest.h>

#include <random>

#include "base/bytes/allocation_hooks.h"
#include "base/crypto/cipher.h"
#include "base/crypto/digest.h"
#include "base/crypto/secrets.h"
#include "base/errors/log.h"
#include "roster/discovery_message.h"

namespace app {
namespace {

const char* try_input(std::span<const uint8_t> input) {
    static const discovery_seal_t seal("key");
    static const blob_t key = pbkdf2_sha256("key", 16);
    largest_allocation = 0;
    if (seal.open(input) && input.size() < 32)
        return "there is a datagram without a seal";
    const blob_t body(input), vector = blob_alloc(16);
    const uint8_t start[] = {0x59, 0xE9, 0, 3};
    const blob_t sealed = aes_encrypt(key, vector, blob_concat({sha256_blob(body), body}));
    if (!sealed.is_set())
        return "it can't be sealed";
    const auto read = seal.open(blob_concat({blob_t(start), vector, sealed}));
    if (!read)
        return "a sealed datagram can't be read";
    if (largest_allocation > 65536 + 2 * input.size())
        return "a datagram takes more memory than it is worth";
    const ipc::neighbour_t& sender = read->sender;
    for (const string_t* const text : {&sender.user, &sender.alias, &sender.computer}) {
        if (text->length() > 255)
            return "a text is too long";
    }
    if (sender.picture.size() > 65536)
        return "a picture is too large";
    // Not the same where a text ends with zeros, as a reader takes one away.
    return seal.open(seal.close(*read)) ? nullptr : "what was read can't be sent and read again";
}

void prepare() {
    watch_allocations();
    log_set_file_path("/dev/null");
    log_set_threshold(3); // every wrong datagram is a record
}

TEST(discovery, reads_arbitrary_bytes) {
    prepare();
    std::mt19937 random(1);
    for (int round = 0; round < 1000; ++round) {
        std::vector<uint8_t> input(random() % 200);
        for (uint8_t& byte : input)
            byte = static_cast<uint8_t>(random() % 4 ? random() % 3 : random());
        ASSERT_STREQ(try_input(input), nullptr) << "round " << round;
    }
}

} // namespace

// Weak, as the program with all tests has several.
extern "C" __attribute__((weak)) int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    prepare();
    if (try_input({data, size}))
        std::abort();
    return 0;
}

} // namespace app
