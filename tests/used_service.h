#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "app/program.h"
#include "base/system/clocks.h"
#include "ipc/test_client.h"
#include "net/test_network.h"
#include "session/service/service_records.h"

// For tests only.
namespace app {

// A service of anna's own, which is used: else it would end after ten seconds, on a busy machine before
// somebody calls.
struct used_service_t {
    used_service_t(const vorlix::test_machine_t& machine, const char* program,
                   std::vector<std::string> environment) {
        const std::string folder = "/run/user/1001/kelvane", is_ready = "/tmp/service_is_ready";
        std::filesystem::remove_all(machine.file(folder)); // that of a killed one
        std::filesystem::remove(machine.file(is_ready));
        user.emplace(machine.run([&] { use(folder, is_ready); })); // it waits for the service
        service.emplace(machine.start({.arguments = {program, "--local-service"},
                                       .environment = std::move(environment),
                                       .user_id = machine.anna}));
        EXPECT_TRUE(base::eventually([&] { return std::filesystem::exists(machine.file(is_ready)); }))
            << machine.output("ps axf; ss -ltn");
    }

    std::optional<base::child_process_t> service;
    std::optional<base::child_process_t> user;

private:
    // What a window is to the service, as long as that runs. It is ready once it takes calls.
    static void use(const std::string& folder, const std::string& is_ready) {
        become_user(vorlix::test_machine_t::anna);
        log_nowhere();
        set_own_version();
        link_end_t link;
        while (!(link = connect_to_service(folder)).is_valid())
            sleep_ms(5);
        test_client_t window(std::move(link));
        window.records().add<ipc::network_state_t>();
        window.hello(ipc::role_t::frontend);
        while (window.is_connected()) {
            const auto state = packet_cast<ipc::network_state_t>(window.receive());
            if (state && state->port == 7070)
                write_file(is_ready, "");
        }
    }
};

} // namespace app
