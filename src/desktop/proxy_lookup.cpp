#include "desktop/proxy_lookup.h"

#include "desktop/settings_schema.h"

namespace app {

proxy_lookup_t::proxy_lookup_t()
    : end_(g_cancellable_new(), g_object_unref),
      resolver_(find_settings_schema("org.gnome.system.proxy") ? g_proxy_resolver_get_default() : nullptr) {}

string_array_t proxy_lookup_t::find(const string_t& url) const {
    string_array_t found;
    if (!resolver_)
        return found;
    const std::unique_ptr<char*, void (*)(char**)> proxies(
        g_proxy_resolver_lookup(resolver_, url.c_str(), end_.get(), nullptr), g_strfreev);
    for (char** proxy = proxies.get(); proxy && *proxy; ++proxy)
        found.push(*proxy);
    return found;
}

void proxy_lookup_t::cancel() {
    g_cancellable_cancel(end_.get());
}

} // namespace app
