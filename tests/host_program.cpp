// The program as it is, but with somebody at the screen who lets everybody in, and allows all that he can.
// Tests start it as HOST_PROGRAM.

#include <unistd.h>

#include <cstdio>

#include "app/backend_runner.h"
#include "app/program.h"

namespace app {
namespace {

// Notes in /tmp/host what it is told: "4711 running".
class generous_window_t final : public accept_window_t {
public:
    void add_session(accept_session_t& session) override {
        note("visitor");
        for (const permission_id_t permission : all_permissions)
            session.set_permission(permission, true);
        session.accept();
        update_session(session);
    }
    void update_session(accept_session_t& session) override {
        const bool runs = session.status().state == accept_status_t::state_t::running;
        if (runs && !std::exchange(was_running_, runs))
            note("running");
    }
    void remove_session(accept_session_t& /*session*/, result_t reason) override {
        was_running_ = false;
        note("end " + reason.to_string());
    }
    bool has_pages() const override { return false; }

private:
    static void note(const string_t& text) {
        if (FILE* const file = std::fopen("/tmp/host", "a")) {
            std::fputs(string_format("%i %S\n", getpid(), text).c_str(), file);
            std::fclose(file);
        }
    }

    bool was_running_ = false;
};

int run_generous_backend(const process_start_t& start, const role_t& role) {
    generous_window_t window;
    return run_backend_with(start, role, &window, true);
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
