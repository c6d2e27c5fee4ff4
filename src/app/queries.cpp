// The commands that ask the service of this computer, or tell it something, and print nothing but the answer.

#include <unistd.h>

#include <cstdio>
#include <optional>

#include "app/password_input.h"
#include "app/roles.h"
#include "app/service_client.h"
#include "base/system/version.h"
#include "base/text/parse.h"
#include "security/permission_profiles.h"
#include "services/updater.h"

namespace app {

namespace {

// Scripts know them, modulo 256.
enum exit_status_t : int {
    status_no_input = 9005,
    status_no_service = 9010,
    status_same_password = 9011,
    status_unknown_profile = 9012,
    status_invalid_password = 9014,
    status_too_many_parameters = 9015,
};

const log_source_t& log() {
    static const log_source_t source("query");
    return source;
}

// The settings as the service has them.
class query_t {
public:
    query_t(const process_start_t& start, const role_t& role) {
        link_end_t end = find_running_service(start.installation);
        if (!end.is_valid() || !start.installation.load_settings(role.mode, role.settings, store_))
            return;
        pool_.start();
        service_.emplace(start.installation, pool_, std::move(end), store_, ipc::role_t::settings);
        if (!service_->start())
            service_.reset();
    }

    bool has_service() const { return service_.has_value(); }
    config_store_t& store() { return store_; }
    ipc_channel_t& service() { return service_->channel(); }
    string_t text(char_view_t key) const { return store_.read_text(key); }

private:
    config_store_t store_;
    worker_pool_t pool_{1};
    std::optional<service_client_t> service_;
};

// What a full disk has cut off is no answer.
int print(const char* text) {
    return std::fputs(text, stdout) >= 0 && std::fflush(stdout) == 0 ? 0 : 1;
}

int answer(const process_start_t& start, const role_t& role, string_t (*ask)(const query_t&)) {
    const query_t query(start, role);
    if (!query.has_service()) {
        log_write_l4(log(), "the service isn't running");
        std::fputs("SERVICE_NOT_RUNNING", stdout);
        return status_no_service;
    }
    return print(ask(query).c_str());
}

} // namespace

int print_alias(const process_start_t& start, const role_t& role) {
    return answer(start, role, [](const query_t& query) { return query.text("kl.vorlix.alias"); });
}

int print_id(const process_start_t& start, const role_t& role) {
    return answer(start, role, [](const query_t& query) {
        uint32_t id = 0;
        if (!string_parse_uint32(query.text("kl.vorlix.id"), id))
            log_write_l4(log(), "the stored ID is none");
        return string_format("%u", id);
    });
}

int print_status(const process_start_t& start, const role_t& role) {
    return answer(start, role, [](const query_t& query) -> string_t {
        return query.text("kl.vorlix.relay.state") == "2" ? "online" : "offline";
    });
}

// At once, whoever is busy: it ends their sessions.
int ask_for_update(const process_start_t& start, const role_t& role) {
    event_t answered;
    string_t obstacle;
    query_t query(start, role);
    if (!query.has_service() || !start.installation.is_system_wide || getuid() != 0) {
        std::fputs("Updating requires administrator privileges and an installed service.\n", stderr);
        return 1;
    }
    ipc::service_command_t command;
    command.command = ipc::service_command_t::update;
    command.first = static_cast<uint32_t>(updater_t::kind_t::forced);
    command.second = start.arguments.welcome_session;
    query.service().add_handler(record_handler<ipc::update_answer_t>([&](const auto& answer) {
        obstacle = answer->obstacle;
        answered.signal();
    }));
    query.service().send(command);
    constexpr uint32_t patience_ms = 60000;
    if (answered.wait_for(patience_ms) != wait_result_t::signalled) {
        std::fputs("There is no answer yet. The service goes on asking the relay.\n", stderr);
        return 1;
    }
    if (!obstacle.is_empty())
        std::fprintf(stderr, "There is no update: %s.\n", obstacle.c_str());
    return obstacle.is_empty() ? 0 : 1;
}

int print_version(const process_start_t& /*start*/, const role_t& /*role*/) {
    const uint64_t build = program_version().build;
    return print((build ? string_format("%s (build %u)", version_text, build) : version_text).c_str());
}

int set_password(const process_start_t& start, const role_t& role) {
    const string_array_t& parameters = start.arguments.parameters;
    if (parameters.count() > 1) {
        std::fputs("Failed to set password! --set-password allows 1 or 0 parameters, which is the profile to "
                   "remove or "
                   "default.",
                   stdout);
        return status_too_many_parameters;
    }
    find_running_service(start.installation); // it tells whether it is the computer's
    if (!start.installation.is_system_wide || getuid() != 0) {
        std::printf(
            "Setting the password requires administrator privileges and an installed service. %d / %d",
            start.installation.is_system_wide,
            getuid());
        return 1;
    }
    const auto refuse = [](exit_status_t status, const char* reason) {
        log_write_l4(log(), "the password isn't set: %s", reason);
        std::fprintf(stderr, "The password isn't set: %s.\n", reason); // who types it sees no status
        return status;
    };
    secret_text_t input;
    read_password(input);
    query_t query(start, role); // only now: while somebody types, the service may start anew
    const char_view_t password = view_trim(input);
    if (input.is_empty())
        return refuse(status_no_input, "there is none");
    if (password.empty() || input.length() > max_password)
        return refuse(status_invalid_password, "it is empty or too long");
    if (!query.has_service() || !start.installation.is_system_wide)
        return refuse(status_no_service, "the service isn't running");

    permission_profiles_t profiles(query.store());
    const string_t name = parameters.is_empty() || parameters.first().is_empty() ? string_t(profile_default)
                                                                                 : parameters.first();
    if (!profiles.exists(name))
        return refuse(status_unknown_profile, "there is no such profile");
    if (profiles.password_in_use(password)) // with another profile's, that one would count
        return refuse(status_same_password, "a profile has it already");
    return profiles.set_password(name, password) ? 0
                                                 : refuse(status_no_service, "the settings can't be saved");
}

} // namespace app
