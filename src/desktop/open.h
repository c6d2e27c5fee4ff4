#pragma once

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// Each is opened by the program that the user's desktop has for it. False, and logged, where there is none.
bool open_link(const string_t& link);           // of our website, which learns where its visitor comes from
bool open_link_of_others(const string_t& link); // only "http", "https" and "mailto"
bool open_path(const string_t& path);           // a file or a folder

} // namespace app
