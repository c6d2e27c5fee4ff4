/*
 * Makes, stores and checks the codes of a second login factor. The key itself lies in
 * service.conf, while system.conf gets secret_mark in its place, which tells that there is a key
 * without showing it. A login asks two_factor_step which step a typed code belongs to and hands
 * that step to two_factor_use_step, which refuses it if it or a later one has been used. Keys
 * found in other places go through two_factor_key_store as well, by way of two_factor_key_migrate.
 */
#include "security/two_factor.h"

#include "base/bytes/encodings.h"
#include "base/crypto/digest.h"
#include "base/crypto/secrets.h"
#include "base/errors/log.h"
#include "base/text/format.h"
#include "base/text/parse.h"
#include "base/text/utf8.h"
#include "config/access_password.h"

namespace app {
namespace {

constexpr uint32_t key_size = 15;
constexpr uint64_t step_us = 30'000'000;
constexpr char key_setting[] = "kl.vorlix.two_factor_key";
constexpr char used_step_setting[] = "kl.vorlix.two_factor_step";
constexpr char old_key_setting[] = "kl.vorlix.two_factor_auth_key";

const log_source_t log_source{"two_factor"};

// A word that is neither true nor false lets nobody in without a code.
bool is_switched_on(const config_store_t& store) {
    return store.read_bool("kl.features.two_factor_auth").value_or(true);
}

// The step goes into the message with its highest byte first: step 1 gives seven zero bytes and a
// 1. An empty text tells totp_codes that the digest failed.
string_t totp_code(const blob_t& key, uint64_t step) {
    uint8_t message[8];
    for (uint32_t i = 0; i < sizeof message; ++i)
        message[i] = static_cast<uint8_t>(step >> (56 - 8 * i));
    const blob_t digest = hmac_sha1(key, message);
    if (!digest.is_set())
        return {};
    // The low four bits of the last byte choose where the number is read: 0x5A gives offset 10, so
    // bytes 10 to 13. The highest offset, 15, ends at byte 18, still within the 20 bytes of SHA-1.
    const uint8_t* const from = digest.data() + (digest.bytes().back() & 15);
    const uint32_t number = (from[0] & 0x7Fu) << 24 | from[1] << 16 | from[2] << 8 | from[3];
    return string_format("%06u", number % 1'000'000);
}

} // namespace

blob_t two_factor_key_generate() {
    return random_blob(key_size);
}

bool two_factor_is_enabled(const config_store_t& store) {
    return !two_factor_key_text(store).is_empty();
}

string_t two_factor_key_text(const config_store_t& store) {
    return is_switched_on(store) ? store.read_text(key_setting) : string_t();
}

// A process that can't read service.conf finds the mark as the text. So two_factor_is_enabled says
// yes there, while this gives an empty block.
blob_t two_factor_key_load(const config_store_t& store) {
    const string_t text = two_factor_key_text(store);
    blob_t key = blob_from_hex(text);
    if (key.size() == key_size)
        return key;
    if (!text.is_empty())
        log_write_l4(log_source, "%s holds no key", key_setting);
    return {};
}

bool two_factor_key_store(config_store_t& store, const blob_t& key) {
    if (!is_switched_on(store)) {
        log_write_l4(log_source, "The key isn't stored, since the feature is off");
        return false;
    }
    if (key.is_empty()) {
        log_write_l6(log_source, "Removing the key");
        store.erase(key_setting);
        return !store.has_writable_value(key_setting);
    }
    if (key.size() != key_size) {
        log_write_l4(log_source, "A key has %u bytes, not %u", key_size, key.size());
        return false;
    }
    log_write_l6(log_source, "Storing a new key");
    // If it stayed, codes of the new key would be refused up to the step last used with the old
    // one.
    store.erase(used_step_setting); // of another key
    if (!store.write(layer_id_t::service, key_setting, blob_to_hex(key)) || !store.save(layer_id_t::service))
        return false;
    // This comes after the save, so that system.conf doesn't tell of a key that service.conf
    // failed to take.
    store.write(layer_id_t::system, key_setting, secret_mark);
    return true;
}

void two_factor_key_migrate(config_store_t& store) {
    // Administrators write it by hand, or by a script, where every user can read it. It is newer than the one
    // that went to service.conf.
    const blob_t shown = blob_from_hex(store.read_text(key_setting, layer_id_t::system));
    if (shown.size() == key_size)
        (void)two_factor_key_store(store, shown);

    // Users' windows read only in system.conf whether there is a key. That file may be new, or older than the
    // key; or it has come from another computer, or out of a copy, without the secrets: no code would fit.
    const string_t told = store.read_text(key_setting, layer_id_t::system);
    const bool has_key = !store.read_text(key_setting, layer_id_t::service).is_empty();
    // With the feature off, a key in system.conf hasn't been taken over above. It is neither empty
    // nor the mark, so it stays there for a later call.
    if (has_key ? told.is_empty() : told == secret_mark)
        store.write(layer_id_t::system, key_setting, has_key ? secret_mark : char_view_t());

    const string_t old = store.read_text(old_key_setting);
    if (old.is_empty())
        return;
    // One byte too many was stored behind it.
    const blob_t old_key = base32_decode(blob_t(bytes_of(old))).slice(0, key_size);
    if (old_key.size() != key_size || !two_factor_key_store(store, old_key)) {
        log_write_l4(log_source, "The key in %s can't be taken over", old_key_setting);
        return;
    }
    store.erase(old_key_setting);
}

array_t<string_t> totp_codes(const blob_t& key, uint64_t time_us) {
    array_t<string_t> codes;
    if (key.is_empty() || time_us == 0)
        return codes;
    for (const uint64_t time : {time_us - step_us, time_us, time_us + step_us}) {
        string_t code = totp_code(key, time / step_us);
        // A list with a gap would shift the positions from which two_factor_step counts.
        if (code.is_empty()) {
            log_write_l4(log_source, "No code could be made");
            return {};
        }
        codes.push(std::move(code));
    }
    return codes;
}

array_t<string_t> two_factor_codes(const config_store_t& store, uint64_t time_us) {
    return totp_codes(two_factor_key_load(store), time_us);
}

std::optional<uint64_t> two_factor_step(const config_store_t& store, const string_t& code, uint64_t time_us) {
    std::optional<uint64_t> step;
    const array_t<string_t> codes = two_factor_codes(store, time_us);
    // Position 1 is the current step. At 1'700'000'010 seconds that is 56'666'667, so position 0
    // means 56'666'666. Should two steps share a code, the later one is told, and its use covers
    // both.
    for (uint32_t i = 0; i < codes.count(); ++i) {
        if (secrets_equal(bytes_of(codes.at(i)), bytes_of(code)))
            step = time_us / step_us - 1 + i;
    }
    return step;
}

bool two_factor_use_step(config_store_t& store, uint64_t step) {
    const auto used = store.read(used_step_setting, layer_id_t::service);
    uint64_t last = 0;
    // Without a stored number that can be read, any step is accepted. The caller has to save
    // service.conf if the step is to outlast the process.
    if (used && string_parse_uint64(used->text, last) && step <= last)
        return false;
    return store.write(layer_id_t::service, used_step_setting, string_format("%u", step));
}

string_t totp_code_of(char_view_t typed) {
    return utf8_plain(typed);
}

} // namespace app
