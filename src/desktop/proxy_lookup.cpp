#include "desktop/proxy_lookup.h"

#include <gio/gio.h>

namespace app {

proxy_lookup_t::proxy_lookup_t() : end_(g_cancellable_new(), g_object_unref) {
    g_proxy_resolver_get_default(); // makes it
}

string_array_t proxy_lookup_t::find(const string_t& url) const {
    string_array_t found;
    const std::unique_ptr<char*, void (*)(char**)> proxies(
        g_proxy_resolver_lookup(g_proxy_resolver_get_default(), url.c_str(), end_.get(), nullptr),
        g_strfreev);
    for (char** proxy = proxies.get(); proxy && *proxy; ++proxy)
        found.push(*proxy);
    return found;
}

void proxy_lookup_t::cancel() {
    g_cancellable_cancel(end_.get());
}

} // namespace app
