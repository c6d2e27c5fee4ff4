#include "config/program_texts.h"

#include <gtest/gtest.h>

#include "base/errors/exception.h"

namespace base {
namespace {

TEST(program_texts, tell_the_bandwidth_limit) {
    const struct {
        const char* text;
        std::optional<bandwidth_limit_t> limit;
    } cases[] = {
        {"enable_bandwidth_limit=10,limit_after=#1F", {{10, 31}}},
        {"limit_after=0,,enable_bandwidth_limit=7", {{7, 0}}},
        {"enable_bandwidth_limit=10", {}},
        {"enable_bandwidth_limit=10,limit_after=", {}},
        {"enable_bandwidth_limit=10,enable_bandwidth_limit=10", {}},
        {"enable_bandwidth_limit=10,limit_after=5,x=1", {}},
        {"enable_bandwidth_limit=ten,limit_after=5", {}},
        {"", {}},
    };
    for (const auto& [text, limit] : cases)
        EXPECT_EQ(bandwidth_limit_parse(text), limit) << text;
}

TEST(program_texts, tell_names_links_and_ends) {
    config_store_t store;
    store.add_text_layer(layer_id_t::defaults, "kl.ui.window_title=\nkl.vorlix.alias=alice\n");
    EXPECT_EQ(window_title(store), "Kelvane");
    EXPECT_FALSE(alias_is_full(store));
    store.put(layer_id_t::defaults, "kl.vorlix.alias", "alice@office");
    store.put(layer_id_t::defaults, "kl.ui.window_title", "Help desk");
    EXPECT_EQ(window_title(store), "Help desk");
    EXPECT_TRUE(alias_is_full(store));

    const url_t tagged = url_add_campaign_tags(url_t("https://kelvane.com/help"));
    EXPECT_EQ(tagged.to_text(), "https://kelvane.com/help?utm_medium=app&utm_source=kllinux");
    EXPECT_THROW(url_add_campaign_tags(tagged), duplicate_key_exception_t);

    const translations_t english("en");
    EXPECT_EQ(app_status_text(english, result_timeout), "Kelvane has been closed.\nStatus: result_timeout");
    EXPECT_NE(app_status_text(english, vorlix_invalid_ver).find("outdated"), string_t::not_found);
}

} // namespace
} // namespace base
