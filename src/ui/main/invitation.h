#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// How somebody learns the address of this computer.

string_t invitation_text(const string_t& address);
// Opens the desktop's mail program with it; false where there is none.
[[nodiscard]] bool invite_by_email(const string_t& address);

} // namespace app
