#pragma once

#include "roster/address_books.h"
#include "security/account_info.h"

namespace app {

// While the user is signed in, the address books are those of his account.
class account_books_t {
public:
    account_books_t(config_store_t& settings, address_books_t& books, dispatcher_t& ui);
    ~account_books_t() { port_.close(); }

private:
    void take_account();

    config_store_t& settings_;
    address_books_t& books_;
    account_info_t account_;
    msg_port_t port_;
    const config_observer_t observer_;
};

} // namespace app
