#include "roster/identity_reporter.h"

#include "desktop/picture.h"
#include "feature/local_identity.h"
#include "roster/nearby_records.h"

namespace app {

identity_reporter_t::identity_reporter_t(lasting_sender_t& service, config_store_t& settings,
                                         dispatcher_t& workers)
    : settings_(settings), service_(service, workers),
      privacy_(settings, string_array_t{"kl.privacy."}, [this] { service_.post([this] { report(); }); }) {
    service_.on_service([this] { report(); });
}

void identity_reporter_t::report() const {
    constexpr extent_t tile_picture{56, 56}; // all of it that anybody shows; every neighbour gets it
    ipc::own_identity_t own;
    own.name = local_identity_name(settings_);
    const picture_t picture = decode_picture(local_identity_picture(settings_));
    if (picture.is_set())
        own.picture = picture.fitted(tile_picture).to_png();
    service_.send(own);
}

} // namespace app
