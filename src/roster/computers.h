#pragma once

#include "roster/account_books.h"
#include "roster/addresses.h"
#include "roster/neighbours.h"

namespace app {

// What the windows of a process know of other computers, on their thread. They share one, since each part
// asks the service in its own name. (A contacts_t is a view of the settings: each window may have its own.)
struct computers_t {
    computers_t(lasting_sender_t& service, config_store_t& settings, const translations_t& texts,
                dispatcher_t& ui)
        : states(service, settings, ui), books(service, states, settings, texts, ui), addresses(service, ui),
          neighbours(service, ui), account(settings, books, ui) {}

    online_states_t states;
    address_books_t books;
    addresses_t addresses; // whom one names, and how he is woken
    neighbours_t neighbours;
    roster_items_t to_add; // to a book, as soon as its page shows
    account_books_t account;
};

} // namespace app
