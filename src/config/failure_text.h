#pragma once

#include "base/errors/result.h"
#include "config/translations.h"

namespace base {

// Why the relay hasn't done what it was asked: what keeps this computer from it, or a sentence for the user
// and the result behind it, for whoever helps him.
string_t failure_text(const translations_t& texts, result_t result);

} // namespace base
