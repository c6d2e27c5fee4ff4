#include "feature/session_feature.h"

namespace app {

void feature_session_t::command(session_command_t command, int32_t argument) {
    peer::command_t record;
    record.command = static_cast<uint8_t>(command);
    record.argument = argument;
    send(record);
}

} // namespace app
