#pragma once

#include "base/text/string.h"

namespace base {

// A file of src/config/resources as it was when the program was built:
// embedded_resource("translations/en.txt"). Naming one that isn't there raises file_not_found_exception_t.
char_view_t embedded_resource(char_view_t name);

} // namespace base
