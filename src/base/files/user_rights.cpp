#include "base/files/user_rights.h"

#include <grp.h>
#include <linux/close_range.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <vector>

#include "base/errors/exception.h"
#include "base/system/user.h"

namespace base {

void take_user_rights(uint32_t user_id) {
    if (geteuid() != 0 || user_id == 0)
        return;
    const auto account = find_user(user_id);
    const gid_t group = account ? account->group_id : 65534; // nobody's
    const std::vector<gid_t> groups = account ? groups_of(*account) : std::vector<gid_t>{group};
    // The C library would change all threads. The real and the saved user stay root: this thread's number
    // would else let him send signals to the whole process.
    constexpr long keep = -1;
    if (syscall(SYS_setgroups, groups.size(), groups.data()) != 0 ||
        syscall(SYS_setresgid, keep, group, keep) != 0 || syscall(SYS_setresuid, keep, user_id, keep) != 0)
        throw unix_exception_t(errno, "The rights of a user");
}

namespace {

// A descriptor on its way to another process, or the error in its place.
struct descriptor_message_t {
    int error = 0;
    iovec data{&error, sizeof(error)};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
    msghdr message{.msg_name = nullptr,
                   .msg_namelen = 0,
                   .msg_iov = &data,
                   .msg_iovlen = 1,
                   .msg_control = control,
                   .msg_controllen = sizeof(control),
                   .msg_flags = 0};
};

// The user can send this process signals, but neither look into it nor reach this program's descriptors.
[[noreturn]] void open_and_send(const callable_t<int()>& open, int to) {
    constexpr int own = 0;
    const uid_t user = geteuid();
    const gid_t group = getegid();
    descriptor_message_t sent;
    if (dup2(to, own) != own || close_range(own + 1, ~0u, 0) != 0 || prctl(PR_SET_DUMPABLE, 0) != 0 ||
        syscall(SYS_setresgid, group, group, group) != 0 || syscall(SYS_setresuid, user, user, user) != 0 ||
        prctl(PR_SET_PDEATHSIG, SIGKILL) != 0)
        _exit(1);
    const int opened = open();
    sent.error = opened < 0 ? errno : 0;
    if (opened < 0) {
        sent.message.msg_controllen = 0;
    } else {
        cmsghdr* const header = CMSG_FIRSTHDR(&sent.message);
        header->cmsg_level = SOL_SOCKET;
        header->cmsg_type = SCM_RIGHTS;
        header->cmsg_len = CMSG_LEN(sizeof(int));
        std::memcpy(CMSG_DATA(header), &opened, sizeof(int));
    }
    _exit(sendmsg(own, &sent.message, MSG_NOSIGNAL) < 0);
}

} // namespace

fd_handle_t open_wholly_as_user(const callable_t<int()>& open) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0)
        return fd_handle_t();
    const fd_handle_t here(ends[0]);
    fd_handle_t there(ends[1]);
    sigset_t all, before; // it must not run this process's handlers
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const pid_t process = fork();
    if (process == 0)
        open_and_send(open, there.fd());
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (process < 0)
        return fd_handle_t();
    there.close();
    descriptor_message_t received;
    fd_handle_t opened;
    if (recvmsg(here.fd(), &received.message, MSG_CMSG_CLOEXEC) <= 0)
        received.error = EIO; // somebody has ended it
    else if (const cmsghdr* const header = CMSG_FIRSTHDR(&received.message)) {
        int descriptor = -1;
        std::memcpy(&descriptor, CMSG_DATA(header), sizeof(int));
        opened.reset(descriptor);
    }
    waitpid(process, nullptr, 0);
    errno = received.error;
    return opened;
}

} // namespace base
