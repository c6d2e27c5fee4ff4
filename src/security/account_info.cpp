#include "security/account_info.h"

#include "base/bytes/encodings.h"
#include "base/text/parse.h"
#include "security/stored_text.h"

namespace app {

namespace {

constexpr char info_key[] = "kl.account.info";
constexpr char methods_key[] = "kl.account.auth_methods";
constexpr char providers_key[] = "kl.account.oauth_provider";

const log_source_t log_source{"account"};

bool parse_byte(char_view_t text, uint8_t& out) {
    uint32_t number = 0;
    if (text.empty() || !string_parse_uint32(text, number) || number > UINT8_MAX)
        return false;
    out = static_cast<uint8_t>(number);
    return true;
}

bool parse_decimal(char_view_t text, uint64_t& out) {
    return !text.empty() && !text.starts_with('#') && string_parse_uint64(text, out);
}

// Users read "Free" where the relay says "free".
string_t label_normalise(string_t text) {
    constexpr char_view_t small = "beflp";
    if (!text.is_empty() && small.find(text.view().front()) != small.npos)
        return string_t(1, static_cast<char>(text.view().front() - ('a' - 'A'))) + text.view().substr(1);
    return text;
}

} // namespace

string_t account_info_to_line(const account_info_t& info) {
    return string_format("%u,%u,%S,%S,%S,%S,%u,%S,%S,%S",
                         static_cast<uint32_t>(info.state),
                         info.account_id,
                         stored_field(info.name),
                         stored_field(info.text_2),
                         stored_field(info.text_3),
                         blob_to_hex(info.token),
                         info.number_2,
                         stored_field(info.label),
                         stored_field(info.text_4),
                         stored_field(info.text_5));
}

bool account_info_parse(char_view_t line, account_info_t& info) {
    string_array_t fields;
    string_split(line, fields, ',', true);
    const uint32_t count = fields.count();
    uint8_t state = 0;
    if (count == 0 || !parse_byte(fields.at(0), state))
        return false;
    info.state = static_cast<account_info_t::state_t>(state);
    if (count == 1) {
        info = {};
        return true;
    }
    if (!parse_decimal(fields.at(1), info.account_id))
        return false;
    const auto take = [&](uint32_t index, string_t& text) {
        if (index < count)
            text = fields.at(index);
    };
    take(2, info.name);
    take(3, info.text_2);
    take(4, info.text_3);
    if (count > 5) {
        const blob_t token = blob_from_hex(fields.at(5));
        info.token = token.is_set() ? token : blob_alloc(0);
    }
    if (count > 6 && !parse_decimal(fields.at(6), info.number_2))
        return false;
    take(7, info.label);
    info.label = label_normalise(info.label);
    take(8, info.text_4);
    take(9, info.text_5);
    return true;
}

account_info_t account_info_load(const config_store_t& store) {
    account_info_t info;
    const string_t line = stored_text_read(store, info_key);
    if (!line.is_empty() && !account_info_parse(line, info))
        log_write_l5(log_source, "%s is damaged", info_key);
    return info;
}

bool account_info_save(config_store_t& store, const account_info_t& info) {
    account_info_t stored = info;
    stored.label = label_normalise(stored.label);
    return stored_text_write(store, info_key, account_info_to_line(stored));
}

bool has_accounts(const config_store_t& store) {
    return store.is_on("kl.features.user_account");
}

blob_t account_token(const config_store_t& store) {
    if (!has_accounts(store))
        return {};
    const account_info_t info = account_info_load(store);
    return info.state == account_info_t::state_t::signed_in ? info.token : blob_t();
}

string_t token_hint(const blob_t& token) {
    return blob_to_hex(token.slice(0, 2)) + "...";
}

sign_in_options_t sign_in_options_load(const config_store_t& store) {
    sign_in_options_t options;
    string_split(stored_text_read(store, providers_key), options.providers, ',', false);
    string_array_t numbers;
    string_split(stored_text_read(store, methods_key), numbers, ',', false);
    for (const string_t& text : numbers) {
        uint8_t method = 0;
        if (!parse_byte(text, method)) {
            log_write_l4(log_source, "%s is damaged", methods_key);
            break;
        }
        options.methods.push(method);
    }
    return options;
}

bool sign_in_options_save(config_store_t& store, const sign_in_options_t& options) {
    string_array_t providers;
    for (const string_t& provider : options.providers)
        providers.push(stored_field(provider));
    string_t methods;
    for (const uint8_t method : options.methods)
        methods += string_format("%u,", method);
    const config_batch_t batch(store);
    return stored_text_write(store, providers_key, string_join(providers, ",")) &&
           stored_text_write(store, methods_key, methods);
}

} // namespace app
