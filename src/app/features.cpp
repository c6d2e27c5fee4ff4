#include "app/features.h"

#include "channels/clipboard.h"
#include "channels/files/files.h"
#include "channels/remote_pointer.h"
#include "channels/sound_receiver.h"
#include "channels/sound_sender.h"
#include "channels/whiteboard/whiteboard.h"
#include "channels/whiteboard/whiteboard_pen.h"
#include "recordings/recorder.h"
#include "recordings/recording_control.h"
#include "roster/call_notes.h"
#include "roster/desktop_pictures.h"
#include "roster/session_comments.h"
#include "services/system_information.h"
#include "services/updater.h"
#include "session/host/host_features.h"
#include "session/service/service_restart.h"
#include "session/viewer/viewer_features.h"
#include "tunnels/port_forwarding.h"
#include "tunnels/session_chat.h"
#include "tunnels/viewer_tunnels.h"
#include "tunnels/vpn.h"
#include "ui/toolkit/desktop_clipboard.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

template <class List>
List with(List list, List more) {
    list.insert(list.end(), more.begin(), more.end());
    return list;
}

std::unique_ptr<session_feature_t> chat(feature_session_t& session) {
    return std::make_unique<session_chat_t>(session, translations());
}

// A process without windows has no clipboard.
feature_maker_t clipboard() {
    const auto desktop =
        desktop_clipboard_t::is_available() ? std::make_shared<desktop_clipboard_t>() : nullptr;
    return [desktop](feature_session_t& session) {
        return desktop ? std::make_unique<clipboard_t>(session, *desktop) : nullptr;
    };
}

} // namespace

feature_list_t viewer_features(const feature_session_t::process_t& process) {
    const auto contacts = std::make_shared<contacts_t>(process.settings, process.ui);
    const auto notes = [contacts](feature_session_t& session) {
        return std::make_unique<call_notes_t>(session, contacts);
    };
    return with(basic_viewer_features(),
                {chat,
                 sound_of_hosts(),
                 feature<files_t>(),
                 clipboard(),
                 feature<viewer_tunnels_t>(),
                 feature<viewer_vpn_t>(),
                 feature<recording_control_t>(),
                 feature<whiteboard_pen_t>(),
                 notes,
                 feature<desktop_pictures_t>(),
                 feature<session_number_t>(),
                 feature<system_information_t>()});
}

feature_list_t host_features(const feature_session_t::process_t& process) {
    return with(basic_host_features(),
                {chat,
                 sound_for_viewers(process.settings),
                 make_host_files,
                 clipboard(),
                 feature<recording_control_t>(),
                 whiteboards(process),
                 remote_pointers(),
                 feature<desktop_picture_source_t>(),
                 feature<system_information_source_t>()});
}

service_feature_list_t service_features() {
    return with(basic_service_features(),
                {port_forwarding(),
                 vpn(),
                 recorder,
                 [](service_line_t& line) { return std::make_unique<session_number_source_t>(line); },
                 [](service_line_t&) { return std::make_unique<session_in_use_t>(); }});
}

} // namespace app
