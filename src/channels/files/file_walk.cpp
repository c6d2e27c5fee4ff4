#include "channels/files/file_walk.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

namespace app {

namespace {

struct level_t {
    std::string path; // from the base, "" for that itself
    std::vector<std::string> names;
    size_t next = 0;
    dev_t device = 0;
    ino_t inode = 0;
};

bool is_same(const struct stat& status, dev_t device, ino_t inode) {
    return status.st_ino == inode && status.st_dev == device;
}

// False also where another folder has taken its name.
bool enter(const fd_handle_t& base, const level_t& level, links_t links, fd_handle_t& folder) {
    struct stat status = {};
    return open_below(base.fd(), level.path, links, folder) == io_ok &&
           (level.path.empty() ||
            (fstat(folder.fd(), &status) == 0 && is_same(status, level.device, level.inode)));
}

// Whether a folder lies in another one, or is it.
bool lies_in(int folder, const struct stat& other) {
    fd_handle_t at(openat(folder, ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
    struct stat status = {};
    struct stat last = {};
    while (at.is_valid() && fstat(at.fd(), &status) == 0) {
        if (is_same(status, other.st_dev, other.st_ino))
            return true;
        if (is_same(status, last.st_dev, last.st_ino))
            return false; // the root
        last = status;
        at = fd_handle_t(openat(at.fd(), "..", O_PATH | O_DIRECTORY | O_CLOEXEC));
    }
    return false;
}

} // namespace

bool walk_files(const fd_handle_t& base, std::vector<std::string> names, links_t links,
                const on_found_t& found) {
    std::vector<level_t> levels;
    levels.push_back({.path = {}, .names = std::move(names)});
    fd_handle_t folder; // of the last level
    const auto tell_unreadable = [&](const std::string& path) {
        peer::file_info_t info;
        info.path = path;
        info.kind = peer::file_info_t::link;
        return found(info, folder.fd());
    };
    while (!levels.empty()) {
        if (levels.back().next == levels.back().names.size()) {
            levels.pop_back();
            folder.close();
            continue;
        }
        if (!folder.is_valid() && !enter(base, levels.back(), links, folder)) {
            levels.back().next = levels.back().names.size(); // it is gone
            if (!tell_unreadable(levels.back().path))
                return false;
            continue;
        }
        level_t& level = levels.back();
        const std::string name = std::move(level.names[level.next++]);
        const std::string path = level.path.empty() ? name : level.path + "/" + name;
        struct stat status = {};
        if (!is_plain_name(name) && levels.size() == 1) {
            if (!tell_unreadable(path))
                return false;
            continue;
        }
        if (fstatat(folder.fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) {
            const bool is_removed = errno == ENOENT && levels.size() > 1; // by others, just now
            if (!is_removed && !tell_unreadable(path))
                return false;
            continue;
        }
        if (S_ISLNK(status.st_mode) && links == links_t::follow) {
            struct stat target = {};
            const bool leads_somewhere = fstatat(folder.fd(), name.c_str(), &target, 0) == 0;
            if (leads_somewhere && !(S_ISDIR(target.st_mode) && lies_in(folder.fd(), target)))
                status = target;
        }
        // With the slash, a network's folder is mounted if it isn't yet. For a deletion it stays as it is.
        if (S_ISDIR(status.st_mode) && links == links_t::follow)
            fstatat(folder.fd(), (name + "/").c_str(), &status, 0);
        if (S_ISDIR(status.st_mode) && std::ranges::any_of(levels, [&](const level_t& above) {
                return is_same(status, above.device, above.inode);
            }))
            status.st_mode = S_IFLNK; // in a circle, over a link or a mount
        if (!found(describe(status, path), folder.fd()))
            return false;
        if (!S_ISDIR(status.st_mode))
            continue;
        fd_handle_t inner;
        level_t next{.path = path, .names = {}, .device = status.st_dev, .inode = status.st_ino};
        struct stat entered = {};
        io_result_t result = open_below(folder.fd(), name, links, inner);
        if (result == io_ok &&
            (fstat(inner.fd(), &entered) != 0 || !is_same(entered, next.device, next.inode)))
            result = io_file_busy; // another one has just taken its name
        if (result == io_ok)
            result = read_names(inner.fd(), next.names);
        if (result != io_ok && !tell_unreadable(path))
            return false;
        levels.push_back(std::move(next));
        folder.close();
    }
    return true;
}

bool path_tree_t::add(char_view_t path) {
    while (!way_.empty() &&
           !(path.starts_with(way_.back().path) && path.substr(way_.back().path.size()).starts_with('/')))
        way_.pop_back();
    const char_view_t name = way_.empty() ? path : path.substr(way_.back().path.size() + 1);
    if (!memory_.take(sizeof(item_t) + name.size()))
        return false;
    items_.push_back(
        {way_.empty() ? no_folder : way_.back().item, static_cast<uint32_t>(name.size()), names_.size()});
    names_ += name;
    way_.push_back({std::string(path), count() - 1});
    return true;
}

std::string path_tree_t::path(uint32_t item) const {
    const item_t& its = items_.at(item);
    const std::string name = names_.substr(its.name, its.length);
    return its.folder == no_folder ? name : path(its.folder) + "/" + name;
}

} // namespace app
