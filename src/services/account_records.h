#pragma once

#include "protocol/packet.h"
#include "security/account_info.h"

// What windows and their service say to each other about the user's account on the relay network.
namespace ipc {

using namespace base;

enum class account_step_t : uint8_t {
    info = 1,          // here is what user.conf holds: does it still hold?
    request_login = 2, // by a domain, which tells how
    login = 3,
    logout = 4,
    registration = 5,
    user_action = 6, // only as an answer: the user has to do something first
    abort = 7,       // a login that waits for him
    reset_password = 8,
    request_otp_setup = 9,
    provide_otp_setup = 10,
    request_otp_remove = 11,
    refresh_token = 12,
};

struct account_request_t : packet_class_t<account_request_t, 100, 0> {
    account_step_t step = account_step_t::info;
    uint32_t number = 0; // the window's own, which the answer has, too
    app::account_info_t account;
    string_t name, password, domain, provider, code;
    string_t first_text, second_text; // of a registration
    uint8_t choice = 0;
    blob_t setup;

    void fields(record_io_t& io) override {
        io.u8(step).u32(number).record(account).string(name, password, domain, provider, code);
        io.string(first_text, second_text).u8(choice).blob(setup);
    }
};

// Something that a login needs of the user.
struct sign_in_method_t {
    enum class kind_t : uint8_t {
        confirmation = 1, // he signs in elsewhere, at this address. Another answer follows when he has
        code = 2,         // the login has to be sent again, with a code
        code_setup = 3,   // an authenticator gets this secret, and its first code goes back with the setup
    };

    kind_t kind = kind_t::code;
    string_t address = {}, hint = {};
    blob_t secret = {}, setup = {};

    void fields(record_io_t& io) {
        io.u8(kind);
        if (kind == kind_t::confirmation)
            io.string(address, hint);
        if (kind == kind_t::code_setup)
            io.blob(secret, setup);
    }
};

struct account_answer_t {
    account_step_t step = account_step_t::info;
    uint32_t number = 0;   // 0: nobody has asked
    result_t result;       // the relay's, or why there is no answer
    bool has_news = false; // from now on, user.conf holds this account:
    app::account_info_t account = {};
    string_t text;                     // about the domain
    array_t<sign_in_method_t> methods; // with user_action
    bool has_options = false;          // and these ways to sign in:
    app::sign_in_options_t options = {};

    bool is_last() const { // of those to the same request
        return step != account_step_t::user_action || methods.is_empty() ||
               methods.first().kind != sign_in_method_t::kind_t::confirmation;
    }
    void fields(record_io_t& io) {
        io.u8(step).u32(number).result(result).boolean(has_news).record(account).string(text).list(methods);
        io.boolean(has_options).list(options.methods).list(options.providers);
    }
};
struct account_news_t : packet_class_t<account_news_t, 101, 0> {
    account_answer_t answer;

    account_news_t() = default;
    explicit account_news_t(account_answer_t told) : answer(std::move(told)) {}
    void fields(record_io_t& io) override { io.record(answer); }
};

} // namespace ipc
