#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// How somebody learns the address of this computer.

string_t invitation_text(const string_t& address);
void invite_by_email(const string_t& address); // opens the desktop's mail program with it

} // namespace app
