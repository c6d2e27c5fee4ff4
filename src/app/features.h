#pragma once

#include "feature/service_process.h"
#include "feature/session_feature.h"

namespace app {

// The features of each session, in the three processes that it runs through. A new one is a row in
// features.cpp. A process makes its list once: what all of its sessions share, such as the connection to the
// sound server, is made here, too, and held by the list.
feature_list_t viewer_features(const feature_session_t::process_t& process);
feature_list_t host_features(const feature_session_t::process_t& process);
service_feature_list_t service_features();

} // namespace app
