#include "roster/account_books.h"

namespace app {

account_books_t::account_books_t(config_store_t& settings, address_books_t& books, dispatcher_t& ui)
    : settings_(settings), books_(books), port_(ui),
      observer_(settings, string_array_t{"kl.account.info"}, [this] {
          port_.post({this, &account_books_t::take_account});
      }) {
    port_.open();
    take_account();
}

void account_books_t::take_account() {
    const account_info_t before = account_;
    account_ = {};
    if (!account_token(settings_).is_empty())
        account_ = account_info_load(settings_);
    if (account_.account_id != before.account_id || account_.token.is_empty() != before.token.is_empty())
        books_.set_account(account_.token);
    else if (account_.token != before.token)
        books_.renew_account(account_.token);
}

} // namespace app
