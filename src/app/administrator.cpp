#include "app/administrator.h"

#include <set>

#include "actor/run_on.h"
#include "actor/wait.h"
#include "app/command_line.h"
#include "app/process_launcher.h"
#include "base/files/file.h"
#include "base/files/owner_rights.h"
#include "base/files/paths.h"
#include "desktop/polkit.h"
#include "ui/settings/names.h"

namespace app {

namespace {

const log_source_t& log() {
    static const log_source_t source("administrator");
    return source;
}

constexpr uint32_t max_cookies = 64 << 10;

// The user's own files are read with their rights: else they could name those of others.
struct user_files_t {
    blob_t cookies; // by which their X server lets programs in
    string_t language;
};
user_files_t read_user_files(const user_account_t& user, const string_t& cookie_file) {
    const owner_rights_t rights(path_join(user.home, "."));
    user_files_t found;
    if (!rights.are_borrowed())
        return found;
    file_t file(cookie_file, file_access_t::read);
    found.cookies = blob_alloc(max_cookies);
    found.cookies =
        found.cookies.slice(0, file.is_open() ? file.read_exact({found.cookies.writable(), max_cookies}) : 0);
    config_store_t settings;
    settings.add_file_layer(layer_id_t::user, path_join(own_dir(user.home), "user.conf"), 0600, true);
    if (const auto language = settings.read("kl.ui.lang"))
        found.language = language->text;
    return found;
}

// Nothing where this person has no screen.
std::optional<program_t> program_for(const installation_t& installation, const login_session_t& screen) {
    const environment_t theirs = login_session_environment(screen);
    const auto user = find_user(screen.user_id), root = find_user(0);
    environment_t environment = administrator_environment(theirs);
    if (!user || !root || !local_display(environment["DISPLAY"]))
        return {};
    const user_files_t files = read_user_files(*user, environment["XAUTHORITY"]);
    const string_t cookies = path_join(installation.service_folder(true), "administrator.Xauthority");
    file_t copy(cookies, file_access_t::read_write, file_creation_t::truncate, 0600);
    if (!copy.is_open() || copy.write(files.cookies.bytes()) != files.cookies.size())
        return {};
    environment["XAUTHORITY"] = cookies;
    environment["HOME"] = root->home;
    environment["PATH"] = "/usr/sbin:/usr/bin:/sbin:/bin";
    if (!files.language.is_empty()) // which is no system's name for it: "zh" alone would be Taiwan's
        environment["LANG"] = files.language == "zh" ? "zh_CN" : files.language;
    program_t program{.environment = string_array_t()};
    for (const auto& [name, value] : environment)
        program.environment->push(name + "=" + value);
    return program;
}

class opener_t {
public:
    opener_t(app_controller_t& service, installation_t installation, bus_thread_t& bus)
        : service_(service), installation_(std::move(installation)), bus_(bus) {}

    void open(const ref_ptr<ipc_port_t>& asker, uint32_t page) {
        const auto screen = active_login_session();
        const ipc_process_t process = asker->process();
        if (!screen || screen->user_id != process.user_id) // as over a remote shell
            return send(*asker, page);
        if (!asking_.insert(process.handle.pid).second)
            return;
        const polkit_answer_t answer = ask(process);
        asking_.erase(process.handle.pid);
        if (answer == polkit_answer_t::missing)
            send(*asker, page);
        // The question may have stood there for a while.
        const auto now = active_login_session();
        if (answer != polkit_answer_t::allowed || !now || now->number != screen->number)
            return;
        if (ipc_port_t* const window = running_at(*screen))
            send(*window, page);
        else
            start(*screen, page);
    }

private:
    FIBER_MSG(answer_msg_t, (polkit_answer_t, answer));

    // To the administrator's window: show it. To any other: nothing here can open that one.
    static void send(ipc_port_t& to, uint32_t page) {
        ipc::settings_page_t record;
        record.page = static_cast<uint8_t>(page);
        to.send(record);
    }

    polkit_answer_t ask(const ipc_process_t& process) {
        std::optional<process_info_t> about;
        string_t program;
        fiber::fiber_run_on(service_.workers(), [&] {
            about = find_process(process.handle.pid);
            program = exe_location().path;
        });
        if (!about || about->user_id != process.user_id)
            return polkit_answer_t::refused;
        ask_polkit(bus_, *about, program, [fiber = ref_ptr(&fiber::calling_fiber())](polkit_answer_t answer) {
            fiber->post(make_ref<answer_msg_t>(answer));
        });
        const auto got = fiber::fiber_wait_for<answer_msg_t>();
        const auto* const answer = got.as<answer_msg_t>();
        return answer ? answer->answer : polkit_answer_t::refused;
    }

    ipc_port_t* running_at(const login_session_t& screen) const {
        return screen.number == screen_ ? service_.processes().find(window_.handle()) : nullptr;
    }

    void start(const login_session_t& screen, uint32_t page) {
        fiber::fiber_run_on(service_.workers(), [&] {
            if (const auto program = program_for(installation_, screen))
                window_ = start_again(
                    installation_, {string_format("--admin-settings:%S", settings_name_of(page))}, *program);
            else
                log_write_l4(log(), "user %u has no screen for it", screen.user_id);
        });
        screen_ = screen.number;
    }

    app_controller_t& service_;
    const installation_t installation_;
    bus_thread_t& bus_;
    std::set<int32_t> asking_; // one question at a time
    child_program_t window_;   // the last one
    uint32_t screen_ = UINT32_MAX;
};

} // namespace

environment_t administrator_environment(const environment_t& from) {
    environment_t kept;
    for (const char* const name : {"DISPLAY", "XAUTHORITY", "LANG", "HOME", "PATH"}) {
        if (const auto found = from.find(name); found != from.end())
            kept.insert(*found);
    }
    return kept;
}

void serve_administrator(app_controller_t& service, const installation_t& installation, bus_thread_t& bus) {
    const auto opener = std::make_shared<opener_t>(service, installation, bus);
    service.table().serve<ipc::settings_page_t>(
        ipc_sender_t::anybody, [opener, &service](ipc_port_t& from, const ipc::settings_page_t& asked) {
            const uint32_t page = asked.page;
            if (service.is_system_wide() && settings_number_of(settings_name_of(page), true) == page)
                fiber::fiber_spawn([opener, link = ref_ptr(&from), page] { opener->open(link, page); });
        });
}

} // namespace app
