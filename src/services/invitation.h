#pragma once

#include <vector>

#include "base/bytes/record_io.h"
#include "config/store.h"
#include "net/endpoint.h"

namespace app {

using namespace base;

// Lets somebody see this computer without a password, for a while. The token is what he proves to know.
struct invitation_t {
    static constexpr uint32_t token_size = 16;

    blob_t token;
    uint32_t client_id = 0; // of the other computer; 0 while only its alias is known
    string_t alias, name;
    uint64_t expiry = 0; // in microseconds since 1970

    invitation_t() = default;
    invitation_t(const vorlix::endpoint_t& who, uint64_t its_expiry); // with a new token

    vorlix::endpoint_t endpoint() const; // names nobody where nobody is known
    bool is_expired(uint64_t now_us) const { return now_us >= expiry; }
    string_t describe() const; // for logs, which never have the whole token

    void fields(record_io_t& io) { io.blob(token).u32(client_id).string(alias, name).u64(expiry); }
    // The same invitation, whatever else has changed.
    friend bool operator==(const invitation_t& a, const invitation_t& b) { return a.token == b.token; }
};

// The form of the two lists in user.conf. What can't be read there gives an expired invitation.
string_t invitation_to_text(const invitation_t& invitation);
invitation_t invitation_from_text(char_view_t text);

using invitation_list_t = std::vector<invitation_t>;
inline constexpr char created_invitations[] = "kl.invite.created_list_encrypted";
inline constexpr char received_invitations[] = "kl.invite.received_list_encrypted";
invitation_list_t invitation_list_load(const config_store_t& store, const char* key);
bool invitation_list_save(config_store_t& store, const char* key, const invitation_list_t& list);

// Whether those features are on.
bool can_invite(const config_store_t& store);
bool can_be_invited(const config_store_t& store);

} // namespace app
