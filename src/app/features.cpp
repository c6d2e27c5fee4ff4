#include "app/features.h"

#include "session/host_features.h"
#include "session/service_restart.h"
#include "session/viewer_features.h"

namespace app {

namespace {

template <class List>
List with(List list, List more) {
    list.insert(list.end(), more.begin(), more.end());
    return list;
}

} // namespace

feature_list_t viewer_features(const feature_session_t::process_t& /*process*/) {
    return with(basic_viewer_features(), {});
}

feature_list_t host_features(const feature_session_t::process_t& /*process*/) {
    return with(basic_host_features(), {});
}

service_feature_list_t service_features() {
    return with(basic_service_features(), {});
}

} // namespace app
