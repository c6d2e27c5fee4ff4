#include "config/setting.h"

#include "base/bytes/encodings.h"
#include "base/errors/exception.h"

namespace base {

static constexpr const char* log_source = "setting";

void log_missing_setting(const string_t& key) {
    log_write_l1(log_source, "no layer holds %S", key);
}

void log_malformed_setting(const string_t& key, const string_t& text, const char* type) {
    log_write_l4(log_source, "%S: %S", key, strconv_exception_t(text, type).message());
}

blob_t config_read_blob(const config_store_t& store, char_view_t key) {
    const auto found = store.read(key);
    if (!found)
        return {};
    return found->text.is_empty() ? blob_alloc(0) : blob_from_hex(found->text);
}

bool config_write_blob(config_store_t& store, layer_id_t layer, char_view_t key, const blob_t& blob) {
    return store.write(layer, key, blob.is_set() ? blob_to_hex(blob) : "");
}

} // namespace base
