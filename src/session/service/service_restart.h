#pragma once

#include "feature/service_feature.h"

namespace app {

// For a session's service: the viewer can have the host's computer restarted, and comes back by a token.
service_feature_list_t basic_service_features();

} // namespace app
