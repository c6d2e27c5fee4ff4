#include "config/program_texts.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(program_texts, tell_names_and_ends) {
    config_store_t store;
    store.add_text_layer(layer_id_t::defaults, "kl.ui.window_title=\nkl.vorlix.alias=alice\n");
    EXPECT_EQ(window_title(store), "Kelvane");
    EXPECT_FALSE(alias_is_full(store));
    store.put(layer_id_t::defaults, "kl.vorlix.alias", "alice@office");
    store.put(layer_id_t::defaults, "kl.ui.window_title", "Help desk");
    EXPECT_EQ(window_title(store), "Help desk");
    EXPECT_TRUE(alias_is_full(store));

    const translations_t english("en");
    EXPECT_EQ(app_status_text(english, result_timeout), "Kelvane has been closed.\nStatus: result_timeout");
    EXPECT_NE(app_status_text(english, vorlix_invalid_ver).find("outdated"), string_t::not_found);
}

} // namespace
} // namespace base
