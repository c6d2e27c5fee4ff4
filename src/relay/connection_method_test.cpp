#include "relay/connection_method.h"

#include <gtest/gtest.h>

#include "base/errors/log.h"
#include "relay/relay_pace.h"

namespace vorlix {
namespace {

TEST(connection_methods, leave_out_what_is_mistyped) {
    using enum connection_method_t::kind_t;
    base::log_set_file_path("/dev/null");
    const auto methods = connection_methods_parse(
        "connect:443;; socks:#1bb! ;direct:70000;direct;direct:;directly:80;direct:80a;direct:0;direct:6568");
    ASSERT_EQ(methods.size(), 3u);
    EXPECT_EQ(methods[0], (connection_method_t{http_proxy, 443, false}));
    EXPECT_EQ(methods[1], (connection_method_t{socks_proxy, 443, true}));
    EXPECT_EQ(methods[2], (connection_method_t{direct, 6568, false}));
    EXPECT_EQ(methods[0].name(), "connect_proxy_443");
    EXPECT_EQ(methods[1].name(), "socks_proxy_443");
    EXPECT_EQ(methods[2].name(), "direct_6568");
}

TEST(relay_pace, grows_up_to_its_limit) {
    const auto grown = [](const growing_time_t& time) {
        std::vector<uint32_t> all;
        for (uint32_t ms = time.first_ms; all.size() < 5; ms = time.next(ms)) {
            all.push_back(ms);
            const double varied = time.vary(ms);
            EXPECT_GE(varied, ms * (1 - time.variation) - 1);
            EXPECT_LE(varied, ms * (1 + time.variation) + 1);
        }
        return all;
    };
    EXPECT_EQ(grown(usual_pace.pause), (std::vector<uint32_t>{60000, 90000, 120000, 120000, 120000}));
    EXPECT_EQ(grown(quick_pace.pause), (std::vector<uint32_t>{5000, 15000, 45000, 60000, 60000}));
    EXPECT_EQ(grown(quick_pace.attempt), (std::vector<uint32_t>{5000, 30000, 60000, 60000, 60000}));
}

} // namespace
} // namespace vorlix
