#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// The older way for a user to run something as root: a program that asks for the password itself.

string_t find_gksu();                        // gksu or gksudo, by PATH; "" where there is none
bool run_with_gksu(const string_t& command); // returns at once; false where it can't be started

} // namespace app
