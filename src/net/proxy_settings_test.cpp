#include "net/proxy_settings.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/text/format.h"

namespace vorlix {
namespace {

std::string described(const proxy_settings_t& settings) {
    return std::string(settings.http.to_string().view()) + ";" +
           std::string(settings.socks.to_string().view());
}

proxy_settings_t load(char_view_t text) {
    config_store_t store;
    store.add_text_layer(layer_id_t::user, text);
    proxy_settings_t settings;
    settings.load(store);
    return settings;
}

TEST(proxy_settings, lead_to_one_proxy) {
    const char found[] = "kl.vorlix.proxy.found_http=found.lan:3128\n"
                         "kl.vorlix.proxy.found_socks=[fd00::1]:1081\n";
    const struct {
        const char *text, *proxies, *with_environment;
    } cases[] = {
        {"kl.vorlix.proxy.mode=0\n", ";", ";"},
        {"kl.vorlix.proxy.mode=1\n", "found.lan:3128;[fd00::1]:1081", "own.lan:8080;[fd00::1]:1081"},
        {"kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.addr=named.lan\nkl.vorlix.proxy.port=80\n",
         "named.lan:80;",
         "named.lan:80;"},
        {"kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.type=1\nkl.vorlix.proxy.addr=named.lan\n"
         "kl.vorlix.proxy.port=#438\n",
         ";named.lan:1080",
         ";named.lan:1080"},
        {"kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.addr=named.lan\nkl.vorlix.proxy.port=70000\n", ";", ";"},
        {"kl.vorlix.proxy.mode=2\nkl.vorlix.proxy.port=8080\n", ";", ";"},
    };
    for (const auto& c : cases) {
        unsetenv("http_proxy");
        EXPECT_EQ(described(load(string_t(found) + c.text)), c.proxies) << c.text;
        setenv("http_proxy", "http://own.lan", 1);
        EXPECT_EQ(described(load(string_t(found) + c.text)), c.with_environment) << c.text;
    }
    unsetenv("http_proxy");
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

    setenv("http_proxy", "http://you:xyz@own.lan", 1); // counts where the settings name none
    EXPECT_EQ(load("kl.vorlix.proxy.mode=1\n").user, "you");
    EXPECT_EQ(text_of(load("kl.vorlix.proxy.mode=1\n").password.bytes()), "xyz");
    EXPECT_EQ(load(string_t(auth) + "kl.vorlix.proxy.mode=1\n").user, "me");
    EXPECT_EQ(load("kl.vorlix.proxy.mode=2\n").user, "");
    unsetenv("http_proxy");
}

TEST(proxy_url, is_read_as_people_write_it) {
    const struct {
        const char *text, *scheme, *user;
        char_view_t password;
        const char* address;
    } cases[] = {
        {"http://me:secret@proxy.lan:3128", "http", "me", "secret", "proxy.lan:3128"},
        {"http://me:se@c:r%3Dt%@proxy.lan:3128/", "http", "me", "se@c:r=t%", "proxy.lan:3128"},
        {"http://me@proxy.lan", "http", "me", "", "proxy.lan:8080"},
        {"http://proxy.lan:99999", "http", "", "", "proxy.lan:8080"},
        {"proxy.lan:web", "http", "", "", "proxy.lan:8080"},
        {"SOCKS5://[fd00::1]", "socks5", "", "", "[fd00::1]:1080"},
        {"http://[fd00::1]:3128/", "http", "", "", "[fd00::1]:3128"},
        {"http://[fd00::1", "http", "", "", "[fd00::1]:8080"},
        {"direct://", "direct", "", "", ""},
        {"http://me:secret@", "http", "me", "secret", ""},
        {"", "http", "", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const proxy_url_t url(c.text);
        EXPECT_EQ(url.scheme, c.scheme);
        EXPECT_EQ(url.user, c.user);
        EXPECT_EQ(text_of(url.password.bytes()), c.password);
        EXPECT_EQ(url.address.to_string(), c.address);
    }
}

} // namespace
} // namespace vorlix
