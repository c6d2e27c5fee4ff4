#include "ipc/ipc_service.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "actor/scheduler.h"
#include "base/processes/login_session.h"

namespace app {

using ipc::role_t;

namespace {

constexpr uint32_t accepted_at_once = 16; // then others have their turn

} // namespace

ipc_service_t::ipc_service_t(service_socket_t& socket, owns_session_t owns_session, uint32_t patience_ms)
    : socket_(socket), owns_session_(std::move(owns_session)), patience_ms_(patience_ms) {
    scheduler().watch_add(socket_.socket(), poll_read, [this](uint32_t) { on_connect(); });
}

ipc_service_t::~ipc_service_t() {
    pause_.end();
    scheduler().watch_remove(socket_.socket());
    for (ipc_port_t* const link : processes_)
        link->on_end_ = nullptr;
}

// A user is known here as long as one of his links is.
std::shared_ptr<ipc_port_t::user_t> ipc_service_t::user_of(uint32_t user_id) {
    if (const auto known = users_.find(user_id); known != users_.end() && !known->second.expired())
        return known->second.lock();
    std::erase_if(users_, [](const auto& known) { return known.second.expired(); });
    const auto user = std::make_shared<ipc_port_t::user_t>();
    users_[user_id] = user;
    return user;
}

void ipc_service_t::on_connect() {
    for (uint32_t i = 0; i < accepted_at_once; ++i) {
        fd_handle_t socket(accept4(socket_.socket().fd(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!socket.is_valid()) {
            if (vorlix::accept_pause_t::is_needed(errno)) {
                log_write_l4(log_, "there is no descriptor left for another link");
                pause_.begin(scheduler(), socket_.socket());
            }
            return;
        }
        ucred other{};
        socklen_t size = sizeof(other);
        if (getsockopt(socket.fd(), SOL_SOCKET, SO_PEERCRED, &other, &size) != 0 ||
            (!socket_.is_system_wide() && other.uid != geteuid()))
            continue;
        std::shared_ptr<ipc_port_t::user_t> user;
        if (other.uid != 0) {
            user = user_of(other.uid);
            const auto waiting = std::ranges::count(callers_, user, &caller_t::user);
            if (user->links + waiting >= max_per_user)
                continue;
        }
        callers_.push_back(
            {std::move(socket), {.handle = {.pid = other.pid}, .user_id = other.uid}, std::move(user)});
        send<vorlix::accept_msg_t>();
    }
}

ref_ptr<ipc_port_t> ipc_service_t::accept() {
    if (callers_.empty())
        return nullptr;
    caller_t caller = std::move(callers_.front());
    callers_.pop_front();
    link_end_t end = link_give_memory(std::move(caller.socket));
    if (!end.is_valid())
        return nullptr;
    return make_ref<ipc_port_t>(std::move(end), caller.process, std::move(caller.user));
}

ref_ptr<packet_t> ipc_service_t::greet(const ref_ptr<ipc_port_t>& link) {
    if (!link)
        return {};
    const fiber::deadline_t deadline(patience_ms_);
    link->records().add<ipc::hello_t>();
    link->records().add<ipc::session_request_t>();
    const ref_ptr<packet_t> first = link->receive_record(deadline);
    link->records().clear(ipc::hello_t::packet_info.type);
    link->records().clear(ipc::session_request_t::packet_info.type);

    if (const auto hello = packet_cast<ipc::hello_t>(first)) {
        if (admit(*link, *hello, deadline))
            return first;
    } else if (first) {
        const ipc_port_t* const frontend = find(link->process().handle);
        if (frontend && frontend->process().role == role_t::frontend &&
            frontend->process().user_id == link->process().user_id) {
            link->process_ = frontend->process();
            return first;
        }
    }
    log_write_level(log_,
                    first ? 5 : 7, // who only looks whether there is a service says nothing
                    "%S of user %u is refused",
                    link->process().to_string(),
                    link->process().user_id);
    link->end();
    return {};
}

bool ipc_service_t::admit(ipc_port_t& link, const ipc::hello_t& hello, fiber::deadline_t deadline) {
    link.process_.role = hello.role;
    const ipc_process_t& process = link.process();
    // Who isn't at the screen, or no more, has no session, as over a remote shell.
    const auto is_at_screen = [&] {
        const auto active = active_login_session();
        return owns_session_
                   ? owns_session_(hello.login_session, process.user_id)
                   : active && active->number == hello.login_session && active->user_id == process.user_id;
    };
    const bool is_believed =
        !socket_.is_system_wide() || process.user_id == 0 || process.role == role_t::backend;
    link.process_.login_session = is_believed || is_at_screen() ? hello.login_session : UINT32_MAX;
    if (!may_be(process) || !wait_for_child(process, deadline) || !has_place(process) || !link.is_watched_)
        return false;
    processes_.push_back(&link);
    link.on_end_ = [this, &link] { leave(link); };
    send<process_start_msg_t>(process);
    return true;
}

bool ipc_service_t::may_be(const ipc_process_t& process) const {
    if (process.role <= role_t::service || process.role > role_t::message_window)
        return false;
    return !socket_.is_system_wide() || process.user_id == 0 || process.role != role_t::global_settings;
}

// A backend may say hello before its launcher knows that it runs.
bool ipc_service_t::wait_for_child(const ipc_process_t& process, fiber::deadline_t deadline) {
    if (!socket_.is_system_wide() || process.role != role_t::backend)
        return true;
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    for (;;) {
        const auto child = children_.find(process.handle.pid);
        if (child != children_.end() && child->second == process.user_id)
            return true;
        waiting_for_child_.push_back(self);
        const auto got = fiber::fiber_wait_for<child_msg_t>(deadline);
        std::erase(waiting_for_child_, self);
        if (!got.message)
            return false;
    }
}

// A process has one first link, and there is one backend for each login session.
bool ipc_service_t::has_place(const ipc_process_t& process) {
    const bool is_single = process.role == role_t::backend;
    uint32_t of_user = 0;
    for (ipc_port_t* const link : std::vector(processes_)) {
        const ipc_process_t& other = link->process();
        of_user += other.user_id == process.user_id;
        if (!(other.handle == process.handle && other.handle.is_set()) &&
            !(is_single && other.role == process.role && other.login_session == process.login_session &&
              other.user_id == process.user_id))
            continue;
        if (!link->link_.is_other_gone())
            return false;
        leave(*link); // it has ended, which we would only have heard of a moment later
    }
    return processes_.size() < max_processes && (process.user_id == 0 || of_user < max_per_user);
}

void ipc_service_t::leave(ipc_port_t& link) {
    link.on_end_ = nullptr;
    std::erase(processes_, &link);
    send<process_stop_msg_t>(link.process());
}

void ipc_service_t::add_child(const process_handle_t& child, uint32_t user_id) {
    children_[child.pid] = user_id;
    for (const auto& fiber : waiting_for_child_)
        fiber->post(make_ref<child_msg_t>());
}

void ipc_service_t::remove_child(const process_handle_t& child) {
    children_.erase(child.pid);
}

ipc_port_t* ipc_service_t::find(ipc::role_t role, uint32_t user_id) const {
    const auto found = std::ranges::find_if(processes_, [&](const ipc_port_t* link) {
        const ipc_process_t& process = link->process();
        return process.role == role && (user_id == any_user || process.user_id == user_id);
    });
    return found == processes_.end() ? nullptr : *found;
}

ipc_port_t* ipc_service_t::find(const process_handle_t& process) const {
    const auto found =
        std::ranges::find(processes_, process, [](const ipc_port_t* link) { return link->process().handle; });
    return found == processes_.end() ? nullptr : *found;
}

bool ipc_service_t::may_send(const ipc_process_t& process, ipc_sender_t who) const {
    if (!socket_.is_system_wide() || who.kind_ == ipc_sender_t::kind_t::anybody)
        return true;
    if (who.kind_ == ipc_sender_t::kind_t::role)
        return process.role == who.role_;
    if (process.user_id == 0)
        return true;
    const auto active = active_login_session();
    return who.kind_ == ipc_sender_t::kind_t::user_at_screen && active && active->user_id == process.user_id;
}

} // namespace app
