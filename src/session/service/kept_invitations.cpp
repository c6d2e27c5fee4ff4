#include "session/service/kept_invitations.h"

#include "base/bytes/encodings.h"
#include "base/bytes/fifo.h"

namespace app {

namespace {

constexpr char key[] = "kl.vorlix.invitations";

} // namespace

kept_invitations_t kept_invitations_t::load(const config_store_t& settings) {
    kept_invitations_t kept;
    const string_t value = settings.read_text(key);
    if (value.is_empty())
        return kept;
    const blob_t bytes = blob_from_hex(value);
    byte_reader_be_t reader(bytes);
    record_io_t(reader).record(kept);
    if (!reader.failed())
        return kept;
    log_write_l4("invitations", "%s is damaged", key);
    return {};
}

bool kept_invitations_t::save(config_store_t& settings) const {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    record_write(writer, *this);
    return settings.write(layer_id_t::service, key, blob_to_hex(blob_t(bytes.unread())));
}

std::vector<kept_invitations_t::created_t>
kept_invitations_t::for_viewer(uint32_t viewer_id, const login_session_t& screen, uint64_t now_us) const {
    std::vector<created_t> found;
    for (const created_t& entry : created) {
        if (viewer_id != 0 && entry.invitation.client_id == viewer_id && !screen.is_login_screen &&
            entry.user_id == screen.user_id && !entry.invitation.is_expired(now_us))
            found.push_back(entry);
    }
    return found;
}

} // namespace app
