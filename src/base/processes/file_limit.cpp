#include "base/processes/file_limit.h"

#include <pthread.h>
#include <sys/resource.h>

namespace base {

namespace {

rlimit given{}; // all zero until there is another one

} // namespace

void raise_file_limit() {
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0)
        return;
    if (given.rlim_max == 0) {
        given = limit;
        pthread_atfork(nullptr, nullptr, give_back_file_limit);
    }
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
}

void give_back_file_limit() {
    if (given.rlim_max != 0)
        setrlimit(RLIMIT_NOFILE, &given);
}

} // namespace base
