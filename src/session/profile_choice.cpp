#include "session/profile_choice.h"

#include "base/bytes/encodings.h"
#include "base/bytes/fifo.h"
#include "security/permission_profiles.h"

namespace app {

void profile_choice_t::fields(record_io_t& io) {
    io.u32(kind);
    if (kind == kind_t::plain || kind == kind_t::named)
        io.string(name);
    if (kind != kind_t::whole)
        return;
    string_t text = io.writer() ? profile_to_text(profile) : string_t();
    io.string(text);
    if (io.reader())
        profile = profile_from_text(text).value_or(permission_profile_t());
}

string_t profile_choice_to_text(const profile_choice_t& choice) {
    byte_fifo_t bytes;
    byte_writer_be_t writer(bytes);
    record_write(writer, choice);
    return blob_to_hex(blob_t(bytes.unread()));
}

profile_choice_t profile_choice_from_text(char_view_t text) {
    const blob_t bytes = blob_from_hex(text);
    byte_reader_be_t reader(bytes);
    profile_choice_t choice;
    record_io_t(reader).record(choice);
    return reader.failed() ? profile_choice_t() : choice;
}

profile_choice_t profile_choice_default(config_store_t& store) {
    const permission_profiles_t profiles(store);
    const auto named = [](string_t name) {
        return profile_choice_t{.kind = profile_choice_t::kind_t::named, .name = std::move(name)};
    };
    if (profiles.exists(profile_default) && profiles.get(profile_default).is_enabled())
        return named(profile_default);
    const string_array_t names = profiles.list_names(profile_filter_t::enabled);
    if (names.is_empty())
        throw invalid_state_exception_t("No Profile found!");
    return named(names.at(0));
}

} // namespace app
