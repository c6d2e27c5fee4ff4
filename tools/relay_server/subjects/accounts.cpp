#include <algorithm>
#include <map>

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "base/system/random.h"
#include "base/text/parse.h"
#include "relay_server/subject.h"
#include "security/two_factor.h"

namespace relay_server {
namespace {

using app::totp_code_of;
using app::totp_codes;
using app::two_factor_key_generate;

constexpr uint32_t grace_ms = 60000; // in which a token still counts, for who was cut off
constexpr uint32_t key_size = 32, iterations = 10000, max_tokens = 100;

struct token_t {
    blob_t digest;
    uint64_t end_ms = 0;

    void fields(record_io_t& io) { io.blob(digest).u64(end_ms); }
};
struct account_t {
    uint64_t id = 0;
    string_t name, first_text, second_text;
    blob_t salt, key; // of the password, which nobody keeps
    bool is_confirmed = false;
    blob_t code_key;
    array_t<token_t> tokens;

    void fields(record_io_t& io) {
        io.u64(id).string(name, first_text, second_text).blob(salt, key);
        io.boolean(is_confirmed).blob(code_key).list(tokens);
    }
};
struct accounts_t {
    array_t<account_t> all;

    account_t* find(char_view_t name) {
        const auto found = std::ranges::find(all, name, [](const account_t& a) { return a.name.view(); });
        return found == all.end() ? nullptr : &*found;
    }
    void fields(record_io_t& io) { io.list(all); }
};

blob_t make_key(const string_t& password, const blob_t& salt) {
    return pbkdf2(hash_algorithm_t::sha256, password, salt, iterations, key_size);
}

// The network's users, and the tokens by which computers ask in their names.
class account_keeper_t final : public subject_t {
public:
    explicit account_keeper_t(relay_t& relay) : subject_t(relay) {
        answers(&account_keeper_t::serve);
        relay.find_account = [this](const blob_t& token) -> std::optional<string_t> {
            const auto found = find_token(token);
            if (!found.account)
                return {};
            return found.is_alive ? string_format("account-%u", found.account->id) : string_t();
        };
    }
    void forget(const client_t& client) override {
        challenges_.erase(client.number);
        std::erase_if(waiting_, [&](const auto& entry) { return entry.second == client.number; });
    }

    std::optional<string_t> command(words_t words) override {
        if (words.size() < 3 || words[0] != "account")
            return {};
        if (words[1] == "logins") {
            method_ = words[2] == "password" ? account_method_t::password : account_method_t::challenge;
            return "";
        }
        if (words[1] == "tokens")
            return string_parse_uint32(words[2], lifetime_s_) ? "" : "how many seconds?";
        const string_t& name = words[2];
        if (words[1] == "confirm")
            return confirm(name);
        if (words[1] == "password" && words.size() == 4) {
            const result_t result = accounts_.change([&](accounts_t& changed) -> result_t {
                account_t* const account = changed.find(name);
                if (!account || std::ranges::find(lost_, name) == lost_.end())
                    return vorlix_not_found;
                account->salt = random_blob(16);
                account->key = make_key(words[3], account->salt);
                account->tokens.clear();
                return vorlix_success;
            });
            return result == vorlix_success ? "" : "he hasn't asked for one";
        }
        return {};
    }

private:
    struct found_t {
        const account_t* account = nullptr;
        bool is_alive = false;
    };
    found_t find_token(const blob_t& token) const {
        const blob_t digest = sha256_blob(token);
        for (const account_t& account : accounts_->all) {
            for (const token_t& known : account.tokens) {
                if (!token.is_empty() && known.digest == digest)
                    return {&account, known.end_ms > relay_.shelf().time_ms()};
            }
        }
        return {};
    }

    result_t serve(client_t& client, const account_request_packet_t& request,
                   account_reply_packet_t& answer) {
        answer.kind = request.kind;
        const found_t own = find_token(client.token);
        const bool is_in = own.account && own.is_alive;
        const auto change_own = [&](auto&& edit) {
            return accounts_.change([&](accounts_t& changed) -> result_t {
                account_t* const account = is_in ? changed.find(own.account->name) : nullptr;
                return account ? edit(*account) : result_t(vorlix_invalid_key);
            });
        };
        switch (request.kind) {
        case account_kind_t::info:
            if (client.token.is_empty()) {
                answer.methods = {static_cast<uint8_t>(method_)};
                return login_goes_on;
            }
            if (!is_in)
                return vorlix_invalid_key;
            answer.name = own.account->name;
            answer.label = "free";
            answer.state = own.account->is_confirmed ? 1 : 2;
            return vorlix_success;
        case account_kind_t::begin_login:
            return begin(client, request, answer);
        case account_kind_t::login:
            return log_in(client, request, answer);
        case account_kind_t::logout:
            return change_own([&](account_t& account) -> result_t {
                const blob_t digest = sha256_blob(client.token);
                array_t<token_t> others;
                for (const token_t& token : account.tokens) {
                    if (token.digest != digest)
                        others.push(token);
                }
                account.tokens = others;
                return vorlix_success;
            });
        case account_kind_t::wait_for_confirmation: {
            const found_t asked = find_token(request.token);
            if (!asked.account)
                return vorlix_invalid_key;
            waiting_[asked.account->name] = client.number;
            return vorlix_success;
        }
        case account_kind_t::begin_registration:
            answer.method = method_;
            answer.key = key_parameters(salt_for(""));
            return vorlix_success;
        case account_kind_t::registration:
            return enter(request);
        case account_kind_t::reset_password: // the link in the mail is a command
            lost_.push_back(request.name);
            return vorlix_success;
        case account_kind_t::begin_code_setup:
            answer.secret = answer.setup = two_factor_key_generate();
            return is_in ? vorlix_success : vorlix_invalid_key;
        case account_kind_t::finish_code_setup:
            if (!is_code_right(request.setup, request.code))
                return wrong_login;
            return change_own([&](account_t& account) -> result_t {
                account.code_key = request.setup;
                return vorlix_success;
            });
        case account_kind_t::remove_codes:
            return change_own([&](account_t& account) -> result_t {
                account.code_key = {};
                return vorlix_success;
            });
        case account_kind_t::refresh_token:
            answer.lifetime = lifetime_s_;
            return change_own([&](account_t& account) -> result_t {
                answer.token = give_token(account);
                return vorlix_success;
            });
        default:
            return vorlix_not_supported;
        }
    }

    // Nobody learns by it who has an account.
    result_t begin(client_t& client, const account_request_packet_t& request,
                   account_reply_packet_t& answer) {
        answer.method = method_;
        if (request.method == account_method_t::provider) {
            answer.method = account_method_t::provider;
            answer.address = "https://" + request.provider;
            answer.ticket = "ticket";
            return login_goes_on;
        }
        if (request.method != account_method_t::name)
            return vorlix_not_supported;
        const auto found = std::ranges::find(accounts_->all, request.name, &account_t::name);
        const bool is_known = found != accounts_->all.end();
        if (is_known && !found->code_key.is_empty())
            answer.flags = answer.needs_code;
        answer.key = key_parameters(is_known ? found->salt : salt_for(request.name));
        answer.nonce = challenges_[client.number] = random_blob(16);
        return login_goes_on;
    }

    result_t log_in(client_t& client, const account_request_packet_t& request,
                    account_reply_packet_t& answer) {
        const blob_t nonce = std::exchange(challenges_[client.number], {});
        if (request.method == account_method_t::provider) { // which a command confirms
            waiting_[request.provider] = client.number;
            return vorlix_postponed;
        }
        return accounts_.change([&](accounts_t& changed) -> result_t {
            account_t* const account = changed.find(request.name);
            if (!account || account->key.is_empty())
                return wrong_login;
            const bool is_right =
                request.method == account_method_t::password
                    ? secrets_equal(make_key(request.password, account->salt), account->key)
                    : !nonce.is_empty() &&
                          secrets_equal(sha256_blob(blob_concat({account->key, nonce, request.nonce})),
                                        request.proof);
            if (!is_right ||
                (!account->code_key.is_empty() && !is_code_right(account->code_key, request.code)))
                return wrong_login;
            if (!account->is_confirmed)
                return vorlix_not_verified;
            fill(*account, answer);
            return vorlix_success;
        });
    }

    result_t enter(const account_request_packet_t& request) {
        return accounts_.change([&](accounts_t& changed) -> result_t {
            if (request.name.is_empty() || request.token.size() < 16)
                return vorlix_invalid_email;
            if (changed.find(request.name))
                return vorlix_conflict;
            account_t account;
            account.id = random_u64();
            account.name = request.name;
            account.first_text = request.first_text;
            account.second_text = request.second_text;
            account.salt = request.method == account_method_t::challenge ? salt_for("") : random_blob(16);
            account.key = request.method == account_method_t::challenge
                              ? request.proof
                              : make_key(request.password, account.salt);
            account.tokens.push({sha256_blob(request.token), UINT64_MAX});
            changed.all.push(std::move(account));
            return vorlix_success;
        });
    }

    // What he does with the link in his mail, or at the provider's.
    string_t confirm(const string_t& name) {
        account_reply_packet_t news;
        news.result = vorlix_success;
        news.kind = account_kind_t::confirmed;
        const auto line = waiting_.find(name);
        const result_t result = accounts_.change([&](accounts_t& changed) -> result_t {
            account_t* account = changed.find(name);
            if (!account && line != waiting_.end()) { // the provider vouches for somebody new
                account = &changed.all.push({});
                account->id = random_u64();
                account->name = name;
                news.kind = account_kind_t::login;
            }
            if (!account)
                return vorlix_not_found;
            account->is_confirmed = true;
            fill(*account, news);
            return vorlix_success;
        });
        if (result != vorlix_success)
            return "nobody is called so";
        client_t* const client = line == waiting_.end() ? nullptr : relay_.find(line->second);
        if (client)
            relay_.send(*client, news);
        return "";
    }

    void fill(account_t& account, account_reply_packet_t& answer) const {
        answer.token = give_token(account);
        answer.account_id = account.id;
        answer.label = "free";
        answer.name = account.name;
        answer.text_2 = account.first_text;
        answer.text_3 = account.second_text;
    }
    // The one before still counts until its end: its owner may not have stored the new one.
    blob_t give_token(account_t& account) const {
        const blob_t token = random_blob(32);
        if (account.tokens.count() >= max_tokens)
            account.tokens.erase(0);
        account.tokens.push(
            {sha256_blob(token), relay_.shelf().time_ms() + uint64_t{lifetime_s_} * 1000 + grace_ms});
        return token;
    }
    bool is_code_right(const blob_t& key, const string_t& code) const {
        return totp_codes(key, relay_.shelf().time_ms() * 1000).contains(totp_code_of(code));
    }
    static account_reply_packet_t::key_t key_parameters(const blob_t& salt) {
        return {.digest = 2, .length = key_size, .iterations = iterations, .salt = salt};
    }
    blob_t salt_for(const string_t& name) const { return sha256_blob(bytes_of(relay_.folder() + name)); }

    kept_t<accounts_t> accounts_{relay_.folder() + "/accounts"};
    account_method_t method_ = account_method_t::challenge;
    uint32_t lifetime_s_ = 3600;
    std::map<uint64_t, blob_t> challenges_; // by the number of the line
    std::map<string_t, uint64_t> waiting_;  // the lines that want to hear of a confirmation
    std::vector<string_t> lost_;            // whose passwords
};
const subject_t::entry_t<account_keeper_t> entry;

} // namespace
} // namespace relay_server
