#pragma once

#include "feature/session_feature.h"

namespace app {

// The features that every backend has, but for the screen and its control: the viewer can shut the user out
// of his devices, darken the monitors, and have the desktop locked in the end.
feature_list_t basic_host_features();

} // namespace app
