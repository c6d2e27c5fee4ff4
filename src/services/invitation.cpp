#include "services/invitation.h"

#include "base/bytes/encodings.h"
#include "base/crypto/secrets.h"
#include "base/text/parse.h"
#include "security/account_info.h"
#include "security/stored_text.h"

namespace app {

using vorlix::endpoint_kind_t;
using vorlix::endpoint_t;

invitation_t::invitation_t(const endpoint_t& who, uint64_t its_expiry)
    : token(random_blob(token_size)), client_id(who.id()), alias(who.alias()), expiry(its_expiry) {}

endpoint_t invitation_t::endpoint() const {
    if (client_id != 0)
        return {endpoint_kind_t::id, client_id};
    return alias.is_empty() ? endpoint_t() : endpoint_t(endpoint_kind_t::alias, alias);
}

string_t invitation_t::describe() const {
    return string_format(
        "client ID: %u, alias: %S, name: %S, token: %S", client_id, alias, name, token_hint(token));
}

string_t invitation_to_text(const invitation_t& invitation) {
    return string_format("%S,%u,%S,%S,%u",
                         blob_to_hex(invitation.token),
                         invitation.client_id,
                         stored_field(invitation.alias),
                         stored_field(invitation.name),
                         invitation.expiry);
}

invitation_t invitation_from_text(char_view_t text) {
    string_array_t fields;
    string_split(text, fields, ',', true);
    fields.resize(5);
    invitation_t invitation;
    invitation.token = blob_from_hex(fields.at(0));
    string_parse_uint32(fields.at(1), invitation.client_id);
    invitation.alias = fields.at(2);
    invitation.name = fields.at(3);
    if (!fields.at(4).starts_with("#"))
        string_parse_uint64(fields.at(4), invitation.expiry);
    return invitation;
}

invitation_list_t invitation_list_load(const config_store_t& store, const char* key) {
    string_array_t pieces;
    string_split(stored_text_read(store, key), pieces, ';', false);
    invitation_list_t list;
    for (const string_t& piece : pieces)
        list.push_back(invitation_from_text(piece));
    return list;
}

bool invitation_list_save(config_store_t& store, const char* key, const invitation_list_t& list) {
    string_t text;
    for (const invitation_t& invitation : list)
        text.append_separated(invitation_to_text(invitation), ";");
    return stored_text_write(store, key, text);
}

bool can_invite(const config_store_t& store) {
    return store.is_on("kl.features.session_invitation.send");
}

bool can_be_invited(const config_store_t& store) {
    return store.is_on("kl.features.session_invitation.receive");
}

} // namespace app
