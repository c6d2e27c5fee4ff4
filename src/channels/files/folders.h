#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>

#include "base/names.h"
#include "base/threads/waitable.h"
#include "channels/files/records.h"

// Reaching files below a folder while other programs rename, replace and link what they want. All of it waits
// for disks: see disk_thread_t.
namespace app {

// A folder, whatever takes its name later.
struct folder_t {
    string_t path;
    uint64_t device = 0, inode = 0; // 0: whichever it is
};

// What another computer may name: not "..", nothing with a separator.
bool is_plain_name(char_view_t name);
bool is_plain_path(char_view_t path); // such names with "/" between them

io_result_t find_folder(const string_t& path, folder_t& folder);
// Fails when another one lies under its path by now.
io_result_t open_folder(const folder_t& folder, fd_handle_t& opened);

enum class links_t : uint8_t { follow, refuse };

// The folder in which the item lies. Each folder on the way is entered by its name alone, so that none of
// them can be swapped for a link.
io_result_t open_parent(int base, char_view_t path, links_t links, fd_handle_t& parent);
io_result_t open_below(int base, char_view_t path, links_t links, fd_handle_t& folder); // itself

char_view_t last_name(char_view_t path);

// As the other computer is told. Links are what they lead to.
peer::file_info_t describe(const struct stat& status, char_view_t path);
io_result_t describe(int folder, const std::string& name, peer::file_info_t& info); // with that as its path

// Adds what is in a folder; neither "." nor "..".
io_result_t read_names(int folder, std::vector<std::string>& names);

io_result_t rename_in(int folder, const std::string& from, const std::string& to); // never replaces anything

io_result_t last_result(); // of errno

} // namespace app
