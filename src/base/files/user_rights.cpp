#include "base/files/user_rights.h"

#include <grp.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "base/errors/exception.h"
#include "base/system/user.h"

namespace base {

void take_user_rights(uint32_t user_id) {
    if (geteuid() != 0 || user_id == 0)
        return;
    const auto account = find_user(user_id);
    const gid_t group = account ? account->group_id : 65534; // nobody's
    std::vector<gid_t> groups = {group};
    if (account) {
        auto count = static_cast<int>(sysconf(_SC_NGROUPS_MAX));
        groups.resize(static_cast<size_t>(count));
        getgrouplist(account->name.c_str(), group, groups.data(), &count);
        groups.resize(static_cast<size_t>(count));
    }
    // The C library would change all threads. The real and the saved user stay root: this thread's number
    // would else let him send signals to the whole process.
    constexpr long keep = -1;
    if (syscall(SYS_setgroups, groups.size(), groups.data()) != 0 ||
        syscall(SYS_setresgid, keep, group, keep) != 0 || syscall(SYS_setresuid, keep, user_id, keep) != 0)
        throw unix_exception_t(errno, "The rights of a user");
}

} // namespace base
