#include "session/records.h"

namespace local {

void visitor_t::fields(record_io_t& io) {
    io.record(viewer, program).own_form(address);
    io.u32(channel_mask).boolean(is_scam, is_asked).u32(service_rights);
}

void permissions_t::fields(record_io_t& io) {
    string_t text = io.writer() ? app::profile_to_text(profile) : string_t();
    io.u8(reason).string(text);
    if (io.reader())
        profile = app::profile_from_text(text).value_or(app::permission_profile_t());
    for (peer::feature_state_t& state : states) {
        uint32_t word = state.value();
        io.u32(word);
        if (io.reader())
            state = peer::feature_state_t(word);
    }
}

} // namespace local
