#pragma once

#include <optional>

#include "base/system/user.h"

namespace base {

// The first service of a system-wide installation copies the settings that a user's own installation had into
// its new directory: those of the user at the screen, or else of the only one who has any. Only users who can
// become root count, and nothing comes that says what root runs or whom it trusts. The log tells whose they
// were.
void take_over_old_config(const std::optional<user_account_t>& desktop_user, const string_t& directory);

} // namespace base
