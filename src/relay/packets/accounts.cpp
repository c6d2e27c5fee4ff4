#include "relay/packets/accounts.h"

namespace vorlix {

using enum account_kind_t;

void account_request_packet_t::content(record_io_t& io) {
    using method_t = account_method_t;
    const auto is = [this](auto... any) { return ((method == any) || ...); };
    io.u8(kind).u64(flags);
    switch (kind) {
    case begin_login:
        io.u8(method);
        if (is(method_t::name))
            io.string(name);
        if (is(method_t::provider, method_t::domain_provider))
            io.string(provider);
        if (is(method_t::domain, method_t::domain_password, method_t::domain_provider))
            io.string(domain);
        break;
    case login:
        io.u8(method);
        if (is(method_t::domain_password, method_t::domain_provider))
            io.string(domain);
        if (is(method_t::password, method_t::domain_password))
            io.string(name, password);
        if (is(method_t::challenge))
            io.string(name).blob(nonce, proof);
        if (is(method_t::provider, method_t::domain_provider))
            io.string(provider, ticket);
        if (flags & has_code)
            io.string(code);
        break;
    case logout:
    case wait_for_confirmation:
    case confirmed:
        io.blob(token);
        break;
    case reset_password:
        io.string(name);
        break;
    case begin_registration:
        io.list(methods).list(digests);
        break;
    case registration:
        io.u8(method).blob(token).string(name, first_text, second_text).u8(choice);
        if (is(method_t::challenge))
            io.blob(nonce, proof);
        if (is(method_t::password))
            io.string(password);
        break;
    case finish_code_setup:
        io.blob(setup).string(code, first_text);
        break;
    default:
        break;
    }
}

void account_reply_packet_t::content(record_io_t& io) {
    io.u8(kind);
    switch (kind) {
    case info:
        io.string(name, label).bytes(unused).u8(state);
        break;
    case login:
    case confirmed:
        io.blob(token).u64(account_id).string(label, name, text_2, text_3);
        break;
    case begin_registration:
        io.u8(method).record(key);
        break;
    case begin_code_setup:
        io.blob(secret, setup);
        break;
    case refresh_token:
        io.blob(token).u32(lifetime);
        break;
    default:
        break;
    }
}

void account_reply_packet_t::failure(record_io_t& io) {
    if (!io.more())
        return;
    io.u8(kind);
    if (result != login_goes_on)
        return;
    if (kind == info)
        io.list(providers).list(methods);
    if (kind == begin_login)
        io.u8(method).string(text).u64(flags).string(address, hint, ticket).record(key).blob(nonce);
}

} // namespace vorlix
