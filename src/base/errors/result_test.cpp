#include "base/errors/result.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <utility>

namespace base {
namespace {

// Other computers send these numbers, and translations are found by these names.
TEST(result, has_the_agreed_numbers_and_names) {
    const auto in = [](uint32_t category, uint32_t code) {
        return result_t(result_category_t{category}, code);
    };
    const struct {
        result_t named, numbered;
        const char* text;
    } cases[] = {
        {{}, in(0, 0), "result_unknown"},
        {result_wol_not_supported, in(0, 23), "result_wol_not_supported"},
        {in(0, 24), in(0, 24), "result_24"},
        {result_outgoing_limit_reached, in(0, 26), "result_outgoing_limit_reached"},
        {result_reconnect, in(0, 34), "result_reconnect"},
        {result_wrong_clock, in(0, 35), "result_wrong_clock"},
        {result_untrusted, in(0, 36), "result_untrusted"},
        {in(0, 37), in(0, 37), "result_37"},
        {vorlix_not_supported, in(1, 18), "vorlix_not_supported"},
        {in(1, 19), in(1, 19), "vorlix_19"},
        {vorlix_closed_api, in(1, 20), "vorlix_closed_api"},
        {vorlix_no_dns_entry, in(1, 30), "vorlix_no_dns_entry"},
        {vorlix_postponed, in(1, 35), "vorlix_postponed"},
        {vorlix_pw_policy_violation, in(1, 39), "vorlix_pw_policy_violation"},
        {in(2, 5), in(2, 5), "win32_5"},
        {in(3, 255), in(3, 255), "ssl_ff"},
        {in(4, 407), in(4, 407), "http_407"},
        {playback_file_not_found, in(5, 15), "playback_file_not_found"},
        {tramix_file_transfer_not_supported, in(5, 30), "tramix_file_transfer_not_supported"},
        {tramix_user_busy, in(5, 31), "tramix_user_busy"},
        {in(5, 32), in(5, 32), "tramix_32"},
        {{result_category_t::posix, ECONNREFUSED}, in(6, 111), "errno_111"},
        {in(7, 1), in(7, 1), "h_errno_1"},
        {in(8, 1), in(8, 1), "unknown"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.named, c.numbered) << c.text;
        EXPECT_EQ(c.named.to_string(), c.text);
    }
}

TEST(result, is_a_success_in_two_ways_only) {
    EXPECT_TRUE(result_t(result_success).is_success());
    EXPECT_TRUE(result_t(vorlix_success).is_success());
    EXPECT_FALSE(result_t().is_success());
    EXPECT_FALSE(result_t(tramix_quit).is_success()); // which has the number 1 too
    EXPECT_FALSE(result_t(result_category_t::windows, 1).is_success());
}

} // namespace
} // namespace base
