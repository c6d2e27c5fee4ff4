#include "roster/call_notes.h"

#include "base/text/format.h"

namespace app {

call_notes_t::call_notes_t(feature_session_t& session, std::shared_ptr<contacts_t> contacts)
    : session_(session), contacts_(std::move(contacts)), ui_(session.process().ui) {
    ui_.open();
}

// What the other computer says of itself doesn't count: it could enter itself under another's name.
void call_notes_t::on_stage(stage_t stage, result_t /*reason*/) {
    const string_t address = session_.called();
    if (stage != stage_t::asking || address.is_empty())
        return;
    const local::person_t host = session_.peer_identity();
    ui_.post([this, address, id = host.is_verified ? host.id : 0] { contacts_->note_call(address, id); });
}

string_t call_notes_t::name() const {
    const local::person_t host = session_.peer_identity();
    auto known = contacts_->find(session_.called());
    if (!known && host.is_verified && host.id != 0)
        known = contacts_->find(string_format("%u", host.id));
    return known ? known->name : string_t();
}

} // namespace app
