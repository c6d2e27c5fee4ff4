#pragma once

#include "base/errors/result.h"
#include "config/translations.h"

namespace base {

// What has failed for a reason that no text of its own explains: a sentence for the user, and behind it the
// result, for whoever helps him.
string_t failure_text(const translations_t& texts, result_t result);

} // namespace base
