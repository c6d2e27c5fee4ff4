#pragma once

#include "base/text/string.h"

namespace base {

// Where the files of the program and of its user lie.
struct directories_t {
    string_t user_config;   // ~/.kelvane, root's in the service
    string_t system_config; // /etc/kelvane, or user_config in a local installation
    string_t desktop, download, documents, pictures, videos; // "" in the service
    string_t temp;
};

// Start-up finds the directories and hands them over once, before other threads run.
void dirs_setup(directories_t found);
void trace_dir_set(string_t directory); // earlier: the trace begins before the settings are read

// The path of DIRECTORY/sub/name; what is empty is left out. Before the set-up, and where this process has no
// such directory, the path is empty and nothing is made. Those marked "makes" make missing folders with mode
// 0700.
string_t user_config_path(char_view_t sub, char_view_t name = {}); // makes sub for a name in it
string_t system_config_path(char_view_t sub, char_view_t name = {});
string_t user_folder_file_path(char_view_t sub, char_view_t name = {}); // on the desktop
string_t download_path(char_view_t sub, char_view_t name = {});         // makes sub for a name in it
string_t pictures_path(char_view_t sub, char_view_t name = {});
string_t videos_path(char_view_t sub, char_view_t name = {});
string_t documents_path(char_view_t sub, char_view_t name = {});
string_t temp_path(char_view_t sub, char_view_t name = {});
string_t trace_path(char_view_t sub, char_view_t name = {});

string_t product_folder_path();                                               // makes videos/Kelvane
string_t documents_product_path(char_view_t sub = {}, char_view_t name = {}); // makes documents/Kelvane
string_t recordings_dir(); // makes "recordings" in the system's configuration

string_t temp_dir();                                               // that of all users
string_t unique_file_name(char_view_t prefix, char_view_t suffix); // "prefix-64 random bits-suffix"

} // namespace base
