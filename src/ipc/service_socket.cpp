/*
 * Lets a service and its processes meet through a socket in a folder that both can work out. The
 * service calls lock() and then open(), which binds and listens. A process calls
 * connect_to_service(), which connects, checks whose service answers and then takes the link's
 * memory. Where the folder can't hold a socket, both sides turn to a plain file that contains the
 * name of a socket without a file.
 */
#include "ipc/service_socket.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "base/files/directories.h"
#include "base/files/paths.h"
#include "base/system/program.h"
#include "base/system/version.h"
#include "base/text/format.h"

namespace app {

namespace {

constexpr int backlog = 1024;

fd_handle_t open_folder(const string_t& path, int flags) {
    return fd_handle_t(open(path.c_str(), flags | O_DIRECTORY | O_CLOEXEC));
}

// A socket's path has room for 107 characters; through the folder's descriptor any fits.
sockaddr_un address_in(const fd_handle_t& folder) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // The path leads through the descriptor, so the folder must stay open until bind() or
    // connect() is done.
    std::snprintf(address.sun_path,
                  sizeof(address.sun_path),
                  "/proc/self/fd/%i/%s",
                  folder.fd(),
                  service_socket_name().c_str());
    return address;
}

// Of a socket without a file.
sockaddr_un address_of(char_view_t name) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // The unused rest stays zero. As the whole structure's size is passed on, these zeros belong
    // to the name, and both sides must build it here to get the same one.
    name.copy(address.sun_path + 1, sizeof(address.sun_path) - 1); // behind a zero, which marks such a name
    return address;
}

bool bind_to(const fd_handle_t& socket, const sockaddr_un& address) {
    return bind(socket.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
}

// Under a name that nobody can guess, and take first.
bool bind_without_file(const fd_handle_t& socket, const fd_handle_t& folder) {
    const string_t name = unique_file_name(program_name(), "socket");
    const fd_handle_t file(
        openat(folder.fd(), service_socket_name().c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    // Bound before the name is written, so that whoever reads the name finds it taken by us. Until
    // then the file is empty, which a reader treats as no service.
    return bind_to(socket, address_of(name)) &&
           write(file.fd(), name.c_str(), name.length()) == static_cast<ssize_t>(name.length());
}

bool connect_to(const fd_handle_t& socket, const sockaddr_un& address) {
    while (connect(socket.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
        if (errno != EINTR)
            return false;
    }
    return true;
}

bool connect_without_file(const fd_handle_t& socket, const fd_handle_t& folder) {
    char name[sizeof(sockaddr_un::sun_path) - 1];
    // O_NONBLOCK keeps open() from waiting if a pipe lies there. If the open fails, read() fails
    // too, and the size is -1.
    const fd_handle_t file(
        openat(folder.fd(), service_socket_name().c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    const ssize_t size = read(file.fd(), name, sizeof(name));
    return size > 0 && connect_to(socket, address_of({name, static_cast<size_t>(size)}));
}

} // namespace

string_t service_socket_name() {
    const version_t& version = program_version();
    const string_t name = version.to_string();
    return version.build == 0 ? name : name + string_format("-%u", version.build);
}

string_t service_folder(bool is_system_wide) {
    if (is_system_wide)
        return path_join("/run", program_name());
    const string_t own = string_format("/run/user/%u", geteuid());
    struct stat state;
    // The folder counts only if it exists and belongs to this user; otherwise the one with his
    // settings serves.
    if (stat(own.c_str(), &state) == 0 && S_ISDIR(state.st_mode) && state.st_uid == geteuid())
        return path_join(own, program_name());
    return user_config_path({});
}

link_end_t connect_to_service(const string_t& folder, uint32_t timeout_ms) {
    const fd_handle_t directory = open_folder(folder, O_PATH);
    fd_handle_t socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!directory.is_valid() || !socket.is_valid())
        return {};
    // 2500 ms become 2 s and 500000 µs. With 0 ms both are zero, which the kernel takes as no
    // limit.
    const timeval patience{.tv_sec = timeout_ms / 1000, .tv_usec = timeout_ms % 1000 * 1000};
    setsockopt(socket.fd(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof(patience)); // for connect()
    // This one limits the wait in link_take_memory().
    setsockopt(socket.fd(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));

    if (!connect_to(socket, address_in(directory)) && !connect_without_file(socket, directory))
        return {};
    ucred service{};
    socklen_t size = sizeof(service);
    // The kernel itself names the user behind the listening socket. This has to be asked before
    // any memory is accepted from there.
    if (getsockopt(socket.fd(), SOL_SOCKET, SO_PEERCRED, &service, &size) != 0 ||
        (service.uid != 0 && service.uid != geteuid()))
        return {};
    return link_take_memory(std::move(socket));
}

bool is_system_wide_service(const string_t& folder) {
    struct stat state;
    const string_t path = path_join(folder, service_socket_name());
    // Connecting needs the right to write to the socket's file, and open() gives that to others
    // only for a system-wide service.
    return stat(path.c_str(), &state) == 0 && S_ISSOCK(state.st_mode) && (state.st_mode & S_IWOTH);
}

service_socket_t::~service_socket_t() {
    // An object that never opened its socket leaves the file alone, since it may be that of a
    // running service. The lock is released only after this, with the members, so no successor's
    // file can be hit.
    if (socket_.is_valid())
        unlinkat(folder_.fd(), service_socket_name().c_str(), 0);
}

service_socket_t::lock_t service_socket_t::lock() {
    // This fails if the folder is already there; the checks on the opened folder decide.
    mkdir(folder_path_.c_str(), is_system_wide_ ? 0755 : 0700);
    folder_ = open_folder(folder_path_, O_RDONLY | O_NOFOLLOW);
    struct stat state;
    // Asked of the open descriptor, which all later steps use as well, so they concern the same
    // folder. Write access for group and others is taken away: 0775 becomes 0755, while 0700 stays
    // as it is.
    if (!folder_.is_valid() || fstat(folder_.fd(), &state) != 0 || state.st_uid != geteuid() ||
        (state.st_mode & 022 && fchmod(folder_.fd(), state.st_mode & 0755) != 0)) {
        log_write_l4(log_, "%S can't be used, or isn't ours (%i)", folder_path_, errno);
        return lock_t::failed;
    }
    const string_t name = service_socket_name() + ".lock";
    lock_.reset(openat(folder_.fd(), name.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));

    // Of this kind, because a child that was forked at the wrong moment doesn't hold it.
    struct flock whole {};
    // Start and length stay zero, which means the whole file. Such a lock belongs to the process
    // and is lost as soon as any descriptor of the file is closed in it, so nothing else here may
    // open the lock file.
    whole.l_type = F_WRLCK;
    whole.l_whence = SEEK_SET;
    if (lock_.is_valid() && fcntl(lock_.fd(), F_SETLK, &whole) == 0)
        return lock_t::held;
    // POSIX allows either error for a lock that another process holds.
    const bool is_taken = lock_.is_valid() && (errno == EACCES || errno == EAGAIN);
    lock_.close();
    if (is_taken)
        return lock_t::other_is_running;
    log_write_l4(log_, "%S in %S can't be locked (%i)", name, folder_path_, errno);
    return lock_t::failed;
}

bool service_socket_t::open() {
    if (!lock_.is_valid())
        return false;
    const string_t name = service_socket_name();
    // Only the lock permits this: while we hold it, no other service can be using the file.
    unlinkat(folder_.fd(), name.c_str(), 0); // of one that was killed
    fd_handle_t socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // Looks at errno, so it must be asked directly after the failed bind.
    const auto is_without_sockets = [&] { return errno == EPERM && !is_system_wide_; };
    // The file gets its mode before listen(), so nobody can connect while it still has the one
    // from its creation.
    if (!socket.is_valid() ||
        (!bind_to(socket, address_in(folder_)) &&
         !(is_without_sockets() && bind_without_file(socket, folder_))) ||
        fchmodat(folder_.fd(), name.c_str(), is_system_wide_ ? 0666 : 0600, 0) != 0 ||
        ::listen(socket.fd(), backlog) != 0) {
        log_write_l4(log_, "there can be no socket in %S (%i)", folder_path_, errno);
        return false;
    }
    socket_ = std::move(socket);
    return true;
}

} // namespace app
