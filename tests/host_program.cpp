// The program as it is, but with somebody at the screen who lets everybody in, and allows all that he can.
// Then he does what the test writes into the pipe /tmp/orders, each with a viewer's address:
//
//   10.0.0.1 forbid 3    a permission, by its number
//   10.0.0.1 allow 3
//   10.0.0.1 end
//
// Tests start it as HOST_PROGRAM.

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <sstream>
#include <string>
#include <vector>

#include "app/backend_runner.h"
#include "app/program.h"
#include "base/threads/msg_loop.h"

namespace app {
namespace {

// Notes in /tmp/host what it is told: "4711 running 10.0.0.1".
class generous_window_t final : public accept_window_t {
public:
    explicit generous_window_t(msg_loop_t& ui)
        : ui_(ui), orders_(open("/tmp/orders", O_RDWR | O_NONBLOCK | O_CLOEXEC)) {
        if (orders_.is_valid())
            ui_.watch_add(orders_, {this, &generous_window_t::read_orders});
    }
    ~generous_window_t() override {
        if (orders_.is_valid())
            ui_.watch_remove(orders_);
    }

    void add_session(accept_session_t& session) override {
        sessions_.push_back(&session);
        for (const permission_id_t permission : all_permissions)
            session.set_permission(permission, true);
        session.accept();
        update_session(session);
    }
    void update_session(accept_session_t& session) override {
        const bool runs = session.status().state == accept_status_t::state_t::running;
        if (runs && std::ranges::find(running_, &session) == running_.end()) {
            running_.push_back(&session);
            note("running", session);
        }
    }
    void remove_session(accept_session_t& session, result_t reason) override {
        std::erase(sessions_, &session);
        std::erase(running_, &session);
        note(reason.to_string().c_str(), session);
    }
    bool has_pages() const override { return false; }

private:
    static std::string address_of(const accept_session_t& session) {
        return session.status().address.host_text().c_str();
    }
    static void note(const char* text, const accept_session_t& session) {
        if (FILE* const file = std::fopen("/tmp/host", "a")) {
            std::fprintf(file, "%i %s %s\n", getpid(), text, address_of(session).c_str());
            std::fclose(file);
        }
    }

    void read_orders() {
        char bytes[1000];
        const ssize_t size = read(orders_.fd(), bytes, sizeof(bytes)); // whole lines: each is one write
        std::istringstream orders(std::string(bytes, static_cast<size_t>(std::max<ssize_t>(size, 0))));
        std::string address, verb;
        while (orders >> address >> verb) {
            uint32_t permission = 0;
            if (verb != "end")
                orders >> permission;
            for (accept_session_t* const session : std::vector(sessions_)) {
                if (address_of(*session) != address)
                    continue;
                if (verb == "end")
                    session->end();
                else
                    session->set_permission(permission_id_t{permission}, verb == "allow");
            }
        }
    }

    msg_loop_t& ui_;
    fd_handle_t orders_;
    std::vector<accept_session_t*> sessions_, running_;
};

int run_generous_backend(const process_start_t& start, const role_t& role) {
    msg_loop_t ui;
    ui.start("ui");
    generous_window_t window(ui);
    return run_backend_with(start, role, ui, &window, true);
}

const role_t roles[] = {
    {mode::backend,
     "backend",
     {.written = {layer_id_t::user}, .only_read = {layer_id_t::system}},
     true,
     run_generous_backend},
};

} // namespace
} // namespace app

int main(int argc, char** argv) {
    return app::run_program(argc, argv, app::roles);
}
