#include "config/failure_text.h"

#include <algorithm>
#include <iterator>

#include "base/text/format.h"

namespace base {

namespace {

struct words_t {
    result_t result;
    const char* key;
};
constexpr words_t of_relay[] = {{result_relay_offline, "kl.dlg.closed.not_connected.message"},
                                {result_closed, "kl.dlg.closed.not_connected.message"},
                                {result_timeout, "kl.dlg.closed.not_connected.message"},
                                {result_wrong_clock, "kl.dlg.closed.wrong_clock.message"},
                                {result_untrusted, "kl.dlg.closed.untrusted.message"},
                                {result_proxy_login_required, "kl.dlg.closed.proxy_login.message"},
                                {result_proxy_login_failed, "kl.dlg.closed.proxy_login.message"},
                                {vorlix_invalid_ver, "kl.dlg.closed.outdated_ver.message"}};

} // namespace

string_t failure_text(const translations_t& texts, result_t result) {
    const auto known = std::ranges::find(of_relay, result, &words_t::result);
    if (known != std::end(of_relay))
        return texts.translate_key(known->key);
    const bool is_full =
        result == vorlix_client_limit || result == vorlix_roster_limit || result == result_limit_exceeded;
    return string_format(
        runtime_format(texts.translate_key(is_full ? "kl.trouble.limit" : "kl.trouble.other")),
        result.to_string());
}

} // namespace base
