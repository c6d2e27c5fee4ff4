#include "ui/main/invitation.h"

#include "base/text/percent.h"
#include "desktop/open.h"
#include "ui/toolkit/texts.h"

namespace app {

string_t invitation_text(const string_t& address) {
    return string_format(runtime_format(tr("kl.connect.share.invitation.text")), address);
}

bool invite_by_email(const string_t& address) {
    const string_t subject = percent_encode(tr("kl.connect.share.invitation.subject"));
    return open_link_of_others("mailto:?subject=" + subject +
                               "&body=" + percent_encode(invitation_text(address)));
}

} // namespace app
