#include "config/custom_build.h"

#include <random>

#include "base/bytes/reader.h"
#include "config/config_text.h"

namespace base {

namespace {

struct custom_build_t {
    string_t area;
    hash_table_t<string_t, char_view_t> blobs; // parts of the area
    string_t client_id;
};

custom_build_t custom_build;

} // namespace

void builtin_blobs_set(char_view_t container) {
    custom_build = {};
    custom_build.area = custom_build_scramble(container);
    byte_reader_le_t reader(bytes_of(custom_build.area));
    uint32_t format = 1, count = 0, size = 0;
    reader.read_u32(format);
    reader.read_u32(count);
    for (; format == 0 && count > 0; --count) {
        reader.read_u32(size);
        const char_view_t name = text_of(reader.read_span(size));
        reader.read_u32(size);
        const char_view_t data = text_of(reader.read_span(size));
        if (reader.failed())
            break;
        custom_build.blobs.insert_or_assign(name, data);
    }

    if (const auto overrides = find_builtin_blob("custom_overrides"))
        custom_build.client_id = config_parse_text(*overrides, "custom_build")["kl.custom_client_id"];
}

bool builtin_blobs_present() {
    return !custom_build.area.is_empty();
}

std::optional<char_view_t> find_builtin_blob(char_view_t name) {
    const auto found = custom_build.blobs.find(name);
    return found != custom_build.blobs.end() ? std::optional(found->second) : std::nullopt;
}

string_t custom_client_id() {
    return custom_build.client_id;
}

string_t custom_build_scramble(char_view_t text) {
    std::linear_congruential_engine<uint32_t, 1664525, 1013904223, 0> words(0x6b6c); // below 2^32
    std::string result(text);
    uint32_t word = 0;
    for (size_t i = 0; i < result.size(); ++i) {
        word = i % 4 == 0 ? words() >> 12 : word >> 8;
        result[i] = static_cast<char>(result[i] ^ (word & 0xff));
    }
    return result;
}

} // namespace base
