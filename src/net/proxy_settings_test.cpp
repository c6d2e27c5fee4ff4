#include "net/proxy_settings.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/containers/string_lists.h"
#include "base/errors/log.h"

namespace vorlix {
namespace {

const proxy_address_t found_http{"http", "found.lan", 3128, ""};
const proxy_address_t found_socks{"socks", "found.lan", 1080, ""};

proxy_settings_t load(char_view_t text) {
    config_store_t store;
    store.add_text_layer(layer_id_t::user, text);
    proxy_settings_t settings;
    settings.load(store);
    return settings;
}

TEST(proxy_address, equals_another_one_or_none) {
    const proxy_address_t none{"socks", "", 1080, "config"};
    EXPECT_EQ(none, proxy_address_t());
    EXPECT_EQ(none.to_string(), "[none]");
    EXPECT_NE(found_http, none);
    EXPECT_NE(none, found_http);
    EXPECT_EQ(found_http.to_string(), "found.lan:3128 (http)");

    proxy_address_t configured = found_http;
    configured.source = "config";
    EXPECT_NE(configured, found_http);
    EXPECT_EQ(configured.to_string(), "found.lan:3128 (http) [config]");
}

TEST(proxy_settings, lead_to_one_proxy_for_each_way) {
    const struct {
        const char *title, *text, *http, *socks;
    } cases[] = {
        {"nothing set", "", "[none]", "[none]"},
        {"no proxy", "kl.vorlix.proxy.mode=0\n", "[none]", "[none]"},
        {"searched", "kl.vorlix.proxy.mode=1\n", "found.lan:3128 (http)", "found.lan:1080 (socks)"},
        {"an HTTP proxy",
         "kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.addr=own.lan\nkl.vorlix.proxy.port=8080\n",
         "own.lan:8080 (https) [config]",
         "[none]"},
        {"a SOCKS proxy",
         "kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.type=1\nkl.vorlix.proxy.addr=own.lan\n"
         "kl.vorlix.proxy.port=#438\n",
         "[none]",
         "own.lan:1080 (socks) [config]"},
        {"a port that is none",
         "kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.addr=own.lan\nkl.vorlix.proxy.port=70000\n",
         "[none]",
         "[none]"},
    };
    proxy_search_t search;
    search.set_result(found_http, found_socks);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.title);
        const proxy_settings_t settings = load(c.text);
        EXPECT_EQ(settings.http_proxy(search).to_string(), c.http);
        EXPECT_EQ(settings.socks_proxy(search).to_string(), c.socks);
    }
}

TEST(proxy_settings, bring_the_login) {
    const char auth[] = "kl.vorlix.proxy.auth=true\nkl.vorlix.proxy.user=me\n";
    const struct {
        const char *text, *user;
        char_view_t password;
    } cases[] = {
        {"kl.vorlix.proxy.pass=61620A\n", "me", "ab\n"},
        {"kl.vorlix.proxy.pass=6162\nkl.vorlix.proxy.pass_plain=xyz\n", "me", {"xyz\0", 4}},
        {"kl.vorlix.proxy.pass=616\n", "me", ""},
        {"kl.vorlix.proxy.pass=6162\nkl.vorlix.proxy.type=1\n", "me", "ab"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const proxy_settings_t settings = load(string_t(auth) + c.text);
        EXPECT_EQ(settings.user, c.user);
        EXPECT_EQ(text_of(settings.password.bytes()), c.password);
        EXPECT_EQ(settings.password.is_set(), !c.password.empty());
    }
    EXPECT_EQ(load("kl.vorlix.proxy.user=me\nkl.vorlix.proxy.pass=6162\n").user, "");
}

TEST(proxy_search, reads_the_environment) {
    const struct {
        const char *text, *proxy; // null: it names none
    } cases[] = {
        {"http://me:secret@proxy.lan:3128", "proxy.lan:3128 (http)"},
        {"http://me:se@c:ret@proxy.lan:3128/", "proxy.lan:3128 (http)"},
        {"http://me:secret@proxy.lan", "proxy.lan:8080 (http)"},
        {"http://me:secret@proxy.lan:99999", "proxy.lan:8080 (http)"},
        {"http://me:secret@proxy.lan:web", "proxy.lan:8080 (http)"},
        {"http://proxy.lan:3128", nullptr},
        {"http://me@proxy.lan:3128", nullptr},
        {"http://me:secret@", nullptr},
        {"proxy.lan:3128", nullptr},
        {"", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        proxy_address_t proxy;
        EXPECT_EQ(http_proxy_parse(c.text, proxy), c.proxy != nullptr);
        EXPECT_EQ(proxy.to_string(), c.proxy ? c.proxy : "[none]");
    }
}

TEST(proxy_search, keeps_what_the_application_has_found_without_a_proxy_in_the_environment) {
    log_set_file_path("/dev/null");
    unsetenv("http_proxy");
    proxy_search_t search;
    EXPECT_FALSE(search.from_environment());
    EXPECT_FALSE(search.is_found());

    EXPECT_TRUE(search.set_result(found_http, found_socks));
    EXPECT_FALSE(search.set_result(found_http, found_socks));
    EXPECT_FALSE(search.from_environment());
    EXPECT_EQ(search.http(), found_http);

    setenv("http_proxy", "http://me:secret@proxy.lan:3128", 1);
    EXPECT_TRUE(search.from_environment());
    EXPECT_EQ(search.http().host, "proxy.lan");
    EXPECT_EQ(search.socks(), found_socks);

    EXPECT_FALSE(proxy_search_t().set_result({}, {}));
}

} // namespace
} // namespace vorlix
