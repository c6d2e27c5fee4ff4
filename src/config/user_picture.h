#pragma once

#include "base/text/string.h"

namespace base {

// The file with the picture that this process's user chose in the desktop's settings. Nobody has looked
// whether it is one, or there. Raises file_not_found_exception_t where the user chose none.
string_t find_user_picture();

} // namespace base
