#include "net/proxy_settings.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/text/format.h"

namespace vorlix {
namespace {

string_t described(const proxy_address_t& proxy) {
    return proxy == proxy_address_t()
               ? "none"
               : string_format("%s:%S:%u", proxy.is_socks ? "socks" : "http", proxy.host, proxy.port);
}

proxy_settings_t load(char_view_t text) {
    config_store_t store;
    store.add_text_layer(layer_id_t::user, text);
    proxy_settings_t settings;
    settings.load(store);
    return settings;
}

TEST(proxy_settings, lead_to_one_proxy) {
    setenv("http_proxy", "http://me:secret@found.lan:3128", 1);
    const struct {
        const char *text, *proxy;
    } cases[] = {
        {"", "none"},
        {"kl.vorlix.proxy.mode=0\n", "none"},
        {"kl.vorlix.proxy.mode=1\n", "http:found.lan:3128"},
        {"kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.addr=own.lan\nkl.vorlix.proxy.port=8080\n",
         "http:own.lan:8080"},
        {"kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.type=1\nkl.vorlix.proxy.addr=own.lan\n"
         "kl.vorlix.proxy.port=#438\n",
         "socks:own.lan:1080"},
        {"kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.addr=own.lan\nkl.vorlix.proxy.port=70000\n", "none"},
        {"kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.port=8080\n", "none"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(described(load(c.text).proxy), c.proxy) << c.text;
    unsetenv("http_proxy");
    EXPECT_EQ(described(load("kl.vorlix.proxy.mode=1\n").proxy), "none");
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

TEST(http_proxy, is_read_from_the_environments_text) {
    const struct {
        const char *text, *proxy; // null: it names none
    } cases[] = {
        {"http://me:secret@proxy.lan:3128", "http:proxy.lan:3128"},
        {"http://me:se@c:ret@proxy.lan:3128/", "http:proxy.lan:3128"},
        {"http://me:secret@proxy.lan", "http:proxy.lan:8080"},
        {"http://me:secret@proxy.lan:99999", "http:proxy.lan:8080"},
        {"http://me:secret@proxy.lan:web", "http:proxy.lan:8080"},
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
        EXPECT_EQ(described(proxy), c.proxy ? c.proxy : "none");
    }
}

} // namespace
} // namespace vorlix
