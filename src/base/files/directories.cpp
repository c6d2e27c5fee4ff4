#include "base/files/directories.h"

#include <utility>

#include "base/files/file_system.h"
#include "base/files/owner_rights.h"
#include "base/files/paths.h"
#include "base/system/random.h"
#include "base/text/format.h"

namespace base {

namespace {

directories_t directories;
string_t trace_directory;

// All three are "" where the base is.
string_t path_in(const string_t& base, char_view_t sub, char_view_t name = {}) {
    return base.is_empty() ? string_t() : path_join(base, sub, name);
}

string_t made_dir(const string_t& base, char_view_t sub) {
    if (!base.is_empty() && !sub.empty()) {
        const owner_rights_t rights(base);
        make_dir(path_join(base, sub));
    }
    return path_in(base, sub);
}

string_t path_in_made_dir(const string_t& base, char_view_t sub, char_view_t name) {
    return name.empty() ? path_in(base, sub) : path_in(made_dir(base, sub), name);
}

} // namespace

void dirs_setup(directories_t found) {
    directories = std::move(found);
}

void trace_dir_set(string_t directory) {
    trace_directory = std::move(directory);
}

string_t user_config_path(char_view_t sub, char_view_t name) {
    return path_in_made_dir(directories.user_config, sub, name);
}

string_t system_config_path(char_view_t sub, char_view_t name) {
    return path_in(directories.system_config, sub, name);
}

string_t user_folder_file_path(char_view_t sub, char_view_t name) {
    return path_in(directories.desktop, sub, name);
}

string_t download_path(char_view_t sub, char_view_t name) {
    return path_in_made_dir(directories.download, sub, name);
}

string_t pictures_path(char_view_t sub, char_view_t name) {
    return path_in(directories.pictures, sub, name);
}

string_t videos_path(char_view_t sub, char_view_t name) {
    return path_in(directories.videos, sub, name);
}

string_t documents_path(char_view_t sub, char_view_t name) {
    return path_in(directories.documents, sub, name);
}

string_t temp_path(char_view_t sub, char_view_t name) {
    return path_in(directories.temp, sub, name);
}

string_t trace_path(char_view_t sub, char_view_t name) {
    return path_in(trace_directory, sub, name);
}

string_t product_folder_path() {
    return made_dir(directories.videos, "Kelvane");
}

string_t documents_product_path(char_view_t sub, char_view_t name) {
    return path_in(made_dir(directories.documents, "Kelvane"), sub, name);
}

string_t recordings_dir() {
    return made_dir(directories.system_config, "recordings");
}

string_t temp_dir() {
    return "/tmp";
}

string_t unique_file_name(char_view_t prefix, char_view_t suffix) {
    return string_format("%s-%llX-%s", prefix, random_u64(), suffix);
}

} // namespace base
