#pragma once

#include "config/translations.h"
#include "security/permission_profile.h"

namespace app {

// As users choose among them. Where a user's own profile is called like a built-in one in this language, its
// name stands in quotation marks: else a password could go to the wrong one.
string_array_t profile_choices(const string_array_t& names, const translations_t& translations);

} // namespace app
