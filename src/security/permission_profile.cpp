#include "security/permission_profile.h"

#include <algorithm>

#include "base/bytes/encodings.h"
#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "security/rights.h"

namespace app {

namespace {

constexpr const char* log_source = "permission_profile";
constexpr uint32_t word_block_size = all_permissions.size() * sizeof(uint32_t);
// What is stored, or comes from another computer, may be older or newer than this program.
constexpr size_t fewest_permissions = 16;

constexpr struct {
    char_view_t name;
    const char* key;
} display_names[] = {
    {profile_default, "kl.cfg.sec.perm.profile.names.default"},
    {profile_full_access, "kl.cfg.sec.perm.profile.names.full_access"},
    {profile_screen_sharing, "kl.cfg.sec.perm.profile.names.screen_sharing"},
    {profile_unattended_access, "kl.cfg.sec.perm.profile.names.unattended_access"},
    {profile_previous_session, "kl.cfg.sec.perm.profile.names.previous_session"},
    {profile_custom_permissions, "kl.cfg.sec.perm.profile.names.custom_permissions"},
    {profile_scam_protection, "kl.cfg.sec.perm.profile.names.scam_protection"},
    {profile_session_invitation, "kl.cfg.sec.perm.profile.names.session_invitation"},
    {profile_file_transfer, "kl.cfg.sec.perm.profile.names.file_transfer"},
};

void trace(const char* heading, const permission_profile_t& profile) {
    if (!log_is_wanted(7))
        return;
    string_t text = string_format("%s \"%S\"", heading, profile.name);
    for (const permission_id_t id : all_permissions)
        text += string_format("\n%.20S: %s / %s",
                              permission_trace_name(id),
                              profile.has(id) ? "A" : "D",
                              profile.is_changeable(id) ? "Y" : "N");
    log_write_l7(log_source, "%S", text);
}

permission_value_t read_value(byte_reader_t& reader) {
    uint32_t word = 0;
    reader.read_u32(word);
    return word <= 2 ? permission_value_t{word} : permission_value_t::on;
}

} // namespace

bool permission_profile_t::has(permission_id_t id) const {
    const auto is_on = [this](permission_id_t other) { return values[other] == permission_value_t::on; };
    return is_on(id) && is_on(right_of(id).needs.value_or(id));
}

permission_profile_t unset_permission_profile() {
    permission_profile_t profile;
    profile.values = profile.changeable = permission_values_t(permission_value_t::unset);
    profile.enabled = profile.show_in_accept_window = profile.can_switch_profile = permission_value_t::unset;
    return profile;
}

// Big-endian, but for the words inside the two blocks:
//
//   name | 64, 16 values | 16, fixed flags of a byte | 64, 16 changeable values
//   enabled | shown | can switch | the fixed flags of these three
string_t profile_to_text(const permission_profile_t& profile) {
    trace("Serializing Profile", profile);
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    byte_writer_le_t words(fifo);
    const auto write_block = [&](const permission_values_t& values) {
        writer.write_u32(word_block_size);
        for (const permission_value_t value : values)
            words.write_u32(static_cast<uint32_t>(value));
    };
    writer.write_string(profile.name);
    write_block(profile.values);
    writer.write_u32(all_permissions.size());
    for (const bool is_fixed : profile.value_fixed)
        writer.write_bool(is_fixed);
    write_block(profile.changeable);
    for (const auto value : {profile.enabled, profile.show_in_accept_window, profile.can_switch_profile})
        writer.write_u32(static_cast<uint32_t>(value));
    for (const bool is_fixed : {profile.enabled_fixed, profile.show_fixed, profile.can_switch_fixed})
        writer.write_u32(is_fixed);
    return blob_to_hex(blob_t(fifo.unread()));
}

std::optional<permission_profile_t> profile_from_text(char_view_t text) {
    const blob_t bytes = blob_from_hex(text);
    byte_reader_be_t reader(bytes);
    permission_profile_t profile;
    reader.read_string(profile.name);
    const auto values = reader.read_counted();
    const auto fixed = reader.read_counted();
    const auto changeable = reader.read_counted();
    for (auto* value : {&profile.enabled, &profile.show_in_accept_window, &profile.can_switch_profile})
        *value = read_value(reader);
    for (bool* is_fixed : {&profile.enabled_fixed, &profile.show_fixed, &profile.can_switch_fixed}) {
        uint32_t word = 0;
        reader.read_u32(word);
        *is_fixed = word != 0;
    }
    const size_t count = fixed.size();
    if (reader.failed() || count < fewest_permissions || values.size() != count * sizeof(uint32_t) ||
        changeable.size() != values.size())
        return {};

    byte_reader_le_t value_words(values), changeable_words(changeable);
    for (size_t i = 0; i < std::min(count, all_permissions.size()); ++i) {
        const permission_id_t id = all_permissions[i];
        profile.values[id] = read_value(value_words);
        profile.value_fixed[id] = fixed[i] != 0;
        profile.changeable[id] = read_value(changeable_words);
    }
    trace("Deserialized Profile", profile);
    return profile;
}

string_t profile_display_name(char_view_t name, const translations_t& translations) {
    for (const auto& builtin : display_names) {
        if (builtin.name == name)
            return translations.translate_key(builtin.key);
    }
    return name;
}

string_t profile_from_display_name(char_view_t text, const translations_t& translations) {
    for (const auto& builtin : display_names) {
        if (translations.translate_key(builtin.key) == text)
            return builtin.name;
    }
    return text;
}

} // namespace app
