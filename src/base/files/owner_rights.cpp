#include "base/files/owner_rights.h"

#include <grp.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <optional>

#include "base/errors/exception.h"
#include "base/system/user.h"

namespace base {

namespace {

// Everything from the first folder on that isn't root's is in its owner's hands, links included.
std::optional<uint32_t> first_other_owner(const string_t& path) {
    size_t end = 0;
    do {
        end = path.view().find('/', end + 1);
        const string_t part = path.view().substr(0, end);
        struct stat found;
        if (lstat(part.c_str(), &found) != 0)
            return {};
        if (found.st_uid == 0 && S_ISLNK(found.st_mode) && stat(part.c_str(), &found) != 0)
            return {};
        if (found.st_uid != 0 && !S_ISREG(found.st_mode)) // what is in a file leads nowhere
            return found.st_uid;
    } while (end != char_view_t::npos);
    return {};
}

// The C library would change the groups of all threads.
bool set_thread_groups(const std::vector<uint32_t>& groups) {
    return syscall(SYS_setgroups, groups.size(), groups.data()) == 0;
}

} // namespace

owner_rights_t::owner_rights_t(const string_t& path) {
    // Within other borrowed rights it stays with those.
    if (geteuid() != 0 || setfsuid(-1) != 0)
        return;
    const auto owner = first_other_owner(path);
    if (!owner)
        return;
    const auto account = find_user(*owner);
    const uint32_t group = account ? account->group_id : 65534; // nobody's

    groups_.resize(getgroups(0, nullptr));
    if (getgroups(static_cast<int>(groups_.size()), groups_.data()) < 0)
        throw unix_exception_t(errno, "The groups of this process");
    are_borrowed_ = true;
    const bool has_groups = set_thread_groups({group});
    setfsgid(group);
    setfsuid(*owner); // last: it takes root's rights over files away
    if (!has_groups || setfsgid(-1) != static_cast<int>(group) || setfsuid(-1) != static_cast<int>(*owner)) {
        give_back();
        throw unix_exception_t(EPERM, "The rights of a folder's owner");
    }
}

owner_rights_t::~owner_rights_t() {
    const int error = errno; // the caller may want to report it
    if (are_borrowed_)
        give_back();
    errno = error;
}

void owner_rights_t::give_back() {
    setfsuid(0);
    setfsgid(getegid());
    set_thread_groups(groups_);
}

} // namespace base
