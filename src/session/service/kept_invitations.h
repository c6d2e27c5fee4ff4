#pragma once

#include <optional>

#include "base/processes/login_session.h"
#include "security/permission_profile.h"
#include "services/invitation_records.h"

namespace app {

// What the service knows of invitations, in service.conf: so they outlive it, and its windows.
struct kept_invitations_t {
    static constexpr uint32_t nobody = UINT32_MAX;

    struct created_t { // lets somebody in
        invitation_t invitation;
        uint32_t user_id = nobody; // who has invited
        blob_t profile;            // in the form of profile_to_text()

        void fields(record_io_t& io) { io.record(invitation).u32(user_id).blob(profile); }
    };
    struct received_t {
        invitation_t invitation;
        uint32_t user_id = nobody; // who has seen it first: whose it is

        void fields(record_io_t& io) { io.record(invitation).u32(user_id); }
    };
    struct unsent_t { // another computer has yet to hear of it
        invitation_t invitation;
        invitation_event_t event = invitation_event_t::none;

        void fields(record_io_t& io) { io.record(invitation).u8(event); }
    };
    array_t<created_t> created;
    array_t<received_t> received;
    array_t<unsent_t> unsent;

    void fields(record_io_t& io) { io.list(created).list(received).list(unsent); }

    static kept_invitations_t load(const config_store_t& settings);
    bool save(config_store_t& settings) const;

    // Those by which this viewer is let in now: the relay says that he is the one who was invited, and who
    // has invited him sits at the screen.
    std::vector<created_t> for_viewer(uint32_t viewer_id, const login_session_t& screen,
                                      uint64_t now_us) const;
};

} // namespace app
