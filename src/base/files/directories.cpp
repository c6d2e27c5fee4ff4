#include "base/files/directories.h"

#include <sys/stat.h>

#include <utility>

#include "base/errors/log.h"
#include "base/files/file_system.h"
#include "base/files/owner_rights.h"
#include "base/files/paths.h"
#include "base/system/program.h"
#include "base/system/random.h"

namespace base {

namespace {

directories_t directories;
string_t trace_directory;

// Both are "" where the base is.
string_t made_dir(const string_t& base, char_view_t sub) {
    if (!base.is_empty()) {
        const owner_rights_t rights(base);
        make_dirs(base, sub);
    }
    return path_join_nonempty(base, sub);
}

string_t path_in_made_dir(const string_t& base, char_view_t sub, char_view_t name) {
    return name.empty() ? path_join_nonempty(base, sub) : path_join_nonempty(made_dir(base, sub), name);
}

// /tmp is everybody's: what stands there in our folder's place may be a link to anywhere.
bool make_shared_dir(const string_t& path) {
    if (mkdir(path.c_str(), 0777) == 0)
        return chmod(path.c_str(), 0777) == 0; // whatever this process's file mask is
    struct stat found;
    return lstat(path.c_str(), &found) == 0 && S_ISDIR(found.st_mode);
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

string_t desktop_user_config_path(char_view_t sub, char_view_t name) {
    made_dir(directories.user_config, sub); // another one in the service, which makes nothing for its users
    return path_join_nonempty(directories.desktop_user_config, sub, name);
}

string_t system_config_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.system_config, sub, name);
}

string_t config_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.config, sub, name);
}

string_t user_data_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.user_config, sub, name);
}

string_t user_folder_file_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.desktop, sub, name);
}

string_t download_path(char_view_t sub, char_view_t name) {
    return path_in_made_dir(directories.download, sub, name);
}

string_t download_dir_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.download, sub, name);
}

string_t pictures_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.pictures, sub, name);
}

string_t videos_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.videos, sub, name);
}

string_t documents_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.documents, sub, name);
}

string_t temp_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(directories.temp, sub, name);
}

string_t trace_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(trace_directory, sub, name);
}

string_t product_folder_path() {
    return made_dir(directories.videos, "Kelvane");
}

string_t documents_product_path(char_view_t sub, char_view_t name) {
    return path_join_nonempty(made_dir(directories.documents, "Kelvane"), sub, name);
}

string_t recordings_dir() {
    return made_dir(directories.system_config, "recordings");
}

bool runtime_temp_dir_try(string_t& out, char_view_t sub, char_view_t name) {
    static const log_source_t log("directories");
    const string_t directory = path_join(temp_dir(), program_name());
    const bool is_there = path_is_rw_for_user(temp_dir()) && make_shared_dir(directory);
    const owner_rights_t rights(directory); // whoever came first has made it
    if (!is_there || !dir_supports_fifo(directory)) {
        log_write_l5(log, "%S can't hold the run-time files", directory);
        return false;
    }
    out = path_join(directory, sub, name);
    return true;
}

string_t runtime_temp_path(char_view_t sub, char_view_t name) {
    string_t path;
    runtime_temp_dir_try(path, sub, name);
    return path;
}

string_t temp_dir() {
    return "/tmp";
}

string_t unique_file_name(char_view_t prefix, char_view_t suffix) {
    return string_format("%s-%llX-%s", prefix, random_u64(), suffix);
}

} // namespace base
