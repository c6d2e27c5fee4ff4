#pragma once

#include <memory>

#include "base/containers/string_lists.h"
#include "base/names.h"

struct _GCancellable;
struct _GProxyResolver;

namespace app {

// By which proxies this user's desktop goes out: GNOME's and KDE's settings, PAC files and the environment
// tell, where GIO has its modules for them.
class proxy_lookup_t {
public:
    proxy_lookup_t(); // on the thread of the windows, where GIO hears of changes

    // As URLs, "http://10.0.0.1:3128" or "socks5://...", the best first, and "direct://" for none. It may
    // have to fetch a file, and ask it.
    string_array_t find(const string_t& url) const;
    void cancel(); // from any thread, and for good

private:
    const std::shared_ptr<_GCancellable> end_;
    _GProxyResolver* const resolver_; // none where GNOME's settings aren't installed: its module needs them
};

} // namespace app
