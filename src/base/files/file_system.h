#pragma once

#include <cstdint>

#include "base/containers/string_lists.h"
#include "base/errors/io_result.h"

namespace base {

bool path_exists(const string_t& path);
bool path_is_dir(const string_t& path);
// By the permission bits and this process's real user and group alone: root gets no exception.
bool path_is_rw_for_user(const string_t& path);
int64_t file_mtime_us(const string_t& path); // 0 where there is no file

// Directories get mode 0700. One that is there already is as good as a new one.
bool make_dir(const string_t& path);
void make_dir_or_throw(const string_t& path);
bool make_dirs_recursive(const string_t& path); // with all parents below the first level

fs_error_t file_remove(const string_t& path);

string_array_t dir_list(const string_t& path); // every name, "." and ".." included, in no order

// Both remove links and never what they lead to, and pass over what can't be removed.
void path_remove_tree(const string_t& path); // empties directories and keeps them
void path_remove_dir_tree(const string_t& path);

} // namespace base
