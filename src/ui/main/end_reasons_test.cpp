#include "ui/main/end_reasons.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "ui/toolkit/texts.h"

namespace app {
namespace {

constexpr result_t posix(uint32_t error) {
    return {result_category_t::posix, error};
}

std::string title_of(result_t result, own_trouble_t trouble) {
    const string_t title = string_format("kl.dlg.closed.%s.title", find_end_reason(result, trouble).name);
    return std::string(tr(title).view());
}

TEST(end_reasons, have_words_for_what_goes_wrong) {
    struct row_t {
        result_t result;
        const char* online;
        const char* offline;
    };
    const row_t rows[] = {
        {posix(ECONNREFUSED), "Client Offline", "Kelvane not Connected"},
        {posix(ECONNRESET), "Connection Closed", "Kelvane not Connected"},
        {posix(ETIMEDOUT), "Network Timeout", "Kelvane not Connected"},
        {posix(ENETUNREACH), "Client Offline", "Kelvane not Connected"},
        {vorlix_network_error, "Connection Closed", "Kelvane not Connected"},
        {vorlix_keepalive_timeout, "Network Timeout", "Kelvane not Connected"},
        {result_reconnect, "Connection Closed", "Connection Closed"},
        {{result_category_t::resolver, 1}, "Invalid Destination Address", "Kelvane not Connected"},
        {vorlix_no_dns_entry, "Invalid Destination Address", "Kelvane not Connected"},
        {result_invalid_address, "Invalid Destination Address", "Invalid Destination Address"},
        {result_proxy_login_failed, "Proxy Login Required", "Proxy Login Required"},
        {result_untrusted, "Server not Trusted", "Server not Trusted"},
        {tramix_invalid_ver, "Outdated Kelvane Version", "Outdated Kelvane Version"},
        {tramix_acl_denied, "Logon disallowed.", "Logon disallowed."},
        {vorlix_overload, "Session Limit reached", "Session Limit reached"},
        {tramix_user_close, "Session Closed", "Session Closed"},
    };
    for (const row_t& row : rows) {
        EXPECT_EQ(title_of(row.result, own_trouble_t::none), row.online) << row.result.to_string().view();
        EXPECT_EQ(title_of(row.result, own_trouble_t::no_network), row.offline)
            << row.result.to_string().view();
    }
    EXPECT_EQ(title_of(result_relay_offline, own_trouble_t::no_relay), "Local Network Only");
    EXPECT_EQ(title_of(tramix_ipc_error, own_trouble_t::no_service), "Kelvane not Running");
    EXPECT_EQ(find_end_reason(tramix_kicked, own_trouble_t::none).name, nullptr); // its own name stands there
}

} // namespace
} // namespace app
