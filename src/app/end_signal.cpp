#include "app/end_signal.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdint>

namespace app {

namespace {

int signalled = -1;

void on_signal(int /*number*/) {
    const int error = errno;
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(signalled, &one, sizeof(one));
    errno = error;
}

fd_handle_t watch_signals() {
    fd_handle_t event(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    signalled = event.fd();
    struct sigaction wanted {};
    wanted.sa_handler = on_signal;
    wanted.sa_flags = SA_RESTART;
    for (const int number : {SIGTERM, SIGINT, SIGQUIT, SIGHUP}) {
        struct sigaction before {};
        sigaction(number, nullptr, &before);
        if (before.sa_handler != SIG_IGN) // as behind nohup, or in the background of a shell
            sigaction(number, &wanted, nullptr);
    }
    return event;
}

} // namespace

waitable_t& end_signal() {
    static fd_handle_t* const event = new fd_handle_t(watch_signals()); // signals come until the very end
    return *event;
}

} // namespace app
