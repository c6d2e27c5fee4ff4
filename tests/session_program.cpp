// The program as it is, but with small processes in place of a session's windows, which write down what they
// hear. Tests start it as SESSION_PROGRAM.

#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <optional>

#include "app/program.h"
#include "app/service_client.h"
#include "base/system/clocks.h"
#include "session/records.h"

namespace app {
namespace {

// A line in the file named like the role: "4711 running".
void note(const char* role, const string_t& text) {
    const string_t path = string_format("/tmp/%s", role);
    if (FILE* const file = std::fopen(path.c_str(), "a")) {
        std::fputs(string_format("%i %S\n", getpid(), text).c_str(), file);
        std::fclose(file);
    }
}

// What both processes of a session begin with: the installation's settings, and its running service.
struct process_t {
    process_t(const process_start_t& start, const role_t& role, ipc::role_t kind)
        : installation(start.installation) {
        link_end_t end = find_running_service(installation);
        if (!end.is_valid() || !installation.load_settings(role.mode, role.settings, store))
            return;
        pool.start();
        service.emplace(installation, pool, std::move(end), store, kind);
    }

    installation_t installation;
    config_store_t store;
    worker_pool_t pool{1};
    std::optional<service_client_t> service; // none: it doesn't run
};

// Then they have its link, and its end.
class session_end_t {
public:
    session_end_t(const char* role, worker_pool_t& pool, link_end_t end)
        : role_(role), pool_(pool), channel_(pool, std::move(end)) {
        channel_.add_handler(record_handler<local::end_t>([this](const auto& said) {
            // A killed service's line is reset where bytes were still on their way.
            const bool is_reset = said->result == result_t(result_category_t::posix, ECONNRESET);
            note(role_, "end " + (is_reset ? result_t(result_closed) : said->result).to_string());
            is_over_ = true;
        }));
        channel_.set_handler([this] {
            if (!is_over_)
                note(role_, "service gone");
            is_over_ = true;
        });
    }
    ~session_end_t() {
        pool_.call_wait([this] { channel_.stop(); });
    }

    ipc_channel_t& channel() { return channel_; }
    void start() {
        pool_.call([this] { channel_.start(); });
    }
    bool is_over() const { return is_over_; }

private:
    const char* const role_;
    worker_pool_t& pool_;
    std::atomic<bool> is_over_ = false;
    ipc_channel_t channel_;
};

// Opens a session with the computer that the command line names.
int run_frontend(const process_start_t& start, const role_t& role) {
    process_t process(start, role, ipc::role_t::frontend);
    if (!process.service || !process.service->start())
        return 1;
    session_end_t session("frontend", process.pool, find_running_service(process.installation));
    ipc_channel_t& link = session.channel();
    link.add_handler(record_handler<local::host_t>([](const auto&) { note("frontend", "waiting"); }));
    link.add_handler(
        record_handler<local::session_start_t>([](const auto&) { note("frontend", "running"); }));
    link.add_handler(record_handler<local::notice_t>([&](const auto& event) {
        note("frontend", string_format("event %u", event->kind));
        if (event->kind == peer::notice_kind_t::display_is_back)
            link.send(local::notice_t(peer::notice_kind_t::go_on));
    }));
    link.add_handler(record_handler<local::session_forward_t>([](const auto&) {}));
    session.start();
    ipc::session_request_t request;
    request.address = vorlix::endpoint_t(start.arguments.connect_address);
    request.name = "Anna";
    request.channel_mask = 61;
    link.send(request);
    while (!session.is_over())
        sleep_ms(10);
    return 0;
}

// Accepts the session as soon as there is a file /tmp/accept, and ends with it. With a file /tmp/flood, it
// always has more to send, whether or not the line is full.
int run_backend(const process_start_t& start, const role_t& role) {
    process_t process(start, role, ipc::role_t::backend);
    if (!process.service)
        return 1;
    event_t has_link;
    process.service->channel().set_connect_handler([&] { has_link.signal(); });
    if (!process.service->start() || has_link.wait_for(30000) != wait_result_t::signalled)
        return 1;
    posix_timer_t signs_of_life([&] { process.service->channel().send(ipc::blocked_devices_t()); });
    signs_of_life.start(1'000'000);
    session_end_t session("backend", process.pool, process.service->channel().accept());
    std::atomic<bool> is_asked = false, is_admitted = false;
    ipc_channel_t& link = session.channel();
    link.add_handler(record_handler<local::visitor_t>([&](const auto& visitor) {
        note("backend", visitor->is_asked ? "asked" : "not asked");
        is_asked = visitor->is_asked;
    }));
    link.add_handler(record_handler<local::admission_t>([&](const auto&) {
        note("backend", "admitted");
        link.send(local::backend_ready_t());
        is_admitted = true;
    }));
    session.start();
    while (!session.is_over()) {
        sleep_ms(10);
        if (is_asked && access("/tmp/accept", F_OK) == 0) {
            is_asked = false;
            local::permissions_t permissions;
            permissions.reason = local::permissions_t::reason_t::accepted;
            link.send(permissions);
        }
        while (is_admitted && access("/tmp/flood", F_OK) == 0 && link.pending_output() == 0) {
            local::session_forward_t forward;
            forward.record = blob_alloc(100000);
            std::memset(forward.record.writable(), '!', forward.record.size());
            forward.channel = 3;
            link.send(forward);
        }
    }
    return 0;
}

using enum layer_id_t;

const role_t roles[] = {
    {mode::frontend, "frontend", {.written = {user}, .only_read = {layer_id_t::system}}, false, run_frontend},
    {mode::backend, "backend", {.written = {user}, .only_read = {layer_id_t::system}}, false, run_backend},
};

} // namespace
} // namespace app

int main(int argc, char** argv) {
    return app::run_program(argc, argv, app::roles);
}
