#include "base/processes/login_session.h"

#include <unistd.h>

#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

namespace base {

namespace {

struct answer_t {
    std::mutex mutex;
    std::optional<login_session_t> session = own_login_session();
    std::mutex observers_mutex; // held while they are called; never taken with the other one held
    std::vector<const login_session_observer_t*> observers;
};

answer_t& answer() {
    static answer_t* const single = new answer_t; // threads may ask while the process ends
    return *single;
}

} // namespace

login_session_t own_login_session() {
    return {getuid(), getuid(), std::getenv("DISPLAY")};
}

std::optional<login_session_t> active_login_session() {
    const std::lock_guard lock(answer().mutex);
    return answer().session;
}

void login_session_set(std::optional<login_session_t> session) {
    {
        const std::lock_guard lock(answer().mutex);
        if (answer().session == session)
            return;
        answer().session = std::move(session);
    }
    const std::lock_guard lock(answer().observers_mutex);
    for (const login_session_observer_t* observer : answer().observers)
        observer->changed_();
}

login_session_observer_t::login_session_observer_t(callable_t<void()> changed)
    : changed_(std::move(changed)) {
    const std::lock_guard lock(answer().observers_mutex);
    answer().observers.push_back(this);
}

login_session_observer_t::~login_session_observer_t() {
    const std::lock_guard lock(answer().observers_mutex);
    std::erase(answer().observers, this);
}

} // namespace base
