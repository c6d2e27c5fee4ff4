#include "ui/session/computer_name.h"

#include "base/text/display_text.h"
#include "base/text/parse.h"
#include "base/text/views.h"
#include "roster/call_notes.h"
#include "ui/toolkit/texts.h"

namespace app {

computer_name_t computer_name(const session_t& session) {
    if (session.is_recording())
        return {.address = {}, .title = tr("kl.main_bar.session_playback_tab")};
    const string_t known = session.address();
    const string_t own_address = known == local::person_t().address ? string_t() : known;
    const auto* const notes = session.find<call_notes_t>();
    const string_t name = notes ? notes->name() : string_t();
    return {.address = session.typed().is_empty() ? own_address : string_t(view_trim(session.typed())),
            .title = name.is_empty() ? readable_address(known) : name};
}

string_t readable_address(const string_t& address) {
    uint32_t id = 0;
    return string_parse_uint32(address, id) ? format_thousands(id) : address;
}

} // namespace app
