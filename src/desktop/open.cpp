#include "desktop/open.h"

#include <gio/gio.h>

#include "base/errors/log.h"
#include "base/processes/environment.h"
#include "base/text/ascii.h"

namespace app {

namespace {

bool open_uri(const char* uri) {
    GAppLaunchContext* const context = g_app_launch_context_new();
    if (const gchar* const languages = g_environ_getenv(given_environment(), "LANGUAGE"))
        g_app_launch_context_setenv(context, "LANGUAGE", languages);
    else
        g_app_launch_context_unsetenv(context, "LANGUAGE"); // that of our windows isn't the browser's
    GError* error = nullptr;
    const bool is_open = g_app_info_launch_default_for_uri(uri, context, &error);
    g_object_unref(context);
    if (is_open)
        return true;
    log_write_l5("desktop", "%s can't be opened: %s", uri, error->message);
    g_error_free(error);
    return false;
}

} // namespace

bool open_link(const string_t& link) {
    return open_uri((link + "?utm_medium=app&utm_source=kllinux").c_str());
}

bool open_link_of_others(const string_t& link) {
    const string_t lower = ascii_to_lower(link);
    const bool is_harmless =
        lower.starts_with("https://") || lower.starts_with("http://") || lower.starts_with("mailto:");
    return is_harmless && open_uri(link.c_str());
}

bool open_path(const string_t& path) {
    gchar* const uri = g_filename_to_uri(path.c_str(), nullptr, nullptr); // none for a path that isn't whole
    const bool is_open = uri && open_uri(uri);
    g_free(uri);
    return is_open;
}

} // namespace app
