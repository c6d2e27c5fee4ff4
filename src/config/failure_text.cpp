#include "config/failure_text.h"

#include "base/text/format.h"

namespace base {

string_t failure_text(const translations_t& texts, result_t result) {
    const bool is_full =
        result == vorlix_client_limit || result == vorlix_roster_limit || result == result_limit_exceeded;
    return string_format(
        runtime_format(texts.translate_key(is_full ? "kl.trouble.limit" : "kl.trouble.other")),
        result.to_string());
}

} // namespace base
