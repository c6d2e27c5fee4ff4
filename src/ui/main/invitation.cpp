#include "ui/main/invitation.h"

#include <gio/gio.h>

#include "base/text/percent.h"
#include "ui/toolkit/texts.h"

namespace app {

string_t invitation_text(const string_t& address) {
    return string_format(runtime_format(tr("kl.connect.share.invitation.text")), address);
}

bool invite_by_email(const string_t& address) {
    const string_t mail = "mailto:?subject=" + percent_encode(tr("kl.connect.share.invitation.subject")) +
                          "&body=" + percent_encode(invitation_text(address));
    GError* error = nullptr;
    if (g_app_info_launch_default_for_uri(mail.c_str(), nullptr, &error))
        return true;
    log_write_l5("main window", "no mail program starts: %s", error->message);
    g_error_free(error);
    return false;
}

} // namespace app
