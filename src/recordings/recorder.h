#pragma once

#include "feature/service_feature.h"

namespace app {

// For a session's service: keeps what passes by of the screen, the sound and the pointer, so that the session
// can be seen again. The file outlives the windows and backends that the session has.
//
//   window or backend    local 4 >    recorder    > recording_queue_t    > the disk
//                          < 78
//
// What was typed, copied or chatted isn't kept. The user of the process here gets the file. The viewer needs
// a right, and decides at any time; the host's user only by his settings.
std::unique_ptr<service_feature_t> recorder(service_line_t& line);

} // namespace app
