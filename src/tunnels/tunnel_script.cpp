#include "tunnels/tunnel_script.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>

#include "base/crypto/base64.h"
#include "base/files/directories.h"
#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/files/paths.h"
#include "base/system/clocks.h"
#include "base/text/format.h"
#include "base/text/parse.h"

namespace app {

namespace {

const log_source_t& log() {
    static const log_source_t source("tunnel script");
    return source;
}

// What comes before the script, by the terminal's name. Most close with their program unless they are told
// to stay.
struct terminal_t {
    char_view_t name;
    std::vector<const char*> options;
};
const terminal_t terminals[] = {
    {"gnome-terminal", {"--"}},
    {"konsole", {"--hold", "-e"}},
    {"xfce4-terminal", {"--hold", "-e"}},
    {"terminator", {"-e"}},
    {"xterm", {"-hold", "-e"}},
    {"lxterm", {"-hold", "-e"}}, // xterm, in the right character set
    {"uxterm", {"-hold", "-e"}},
};

process_handle_t start_in_terminal(const string_t& path) {
    std::vector<string_t> names = {"x-terminal-emulator"}; // a link to the one that is chosen there
    // Then the one in which this program runs. The last two need one themselves.
    const string_t own = std::getenv("TERM");
    if (!own.is_empty() && own != "screen" && own != "tmux")
        names.push_back(own);
    for (const terminal_t& terminal : terminals)
        names.emplace_back(terminal.name);
    for (const string_t& name : names) {
        std::error_code error;
        std::filesystem::path found = std::filesystem::canonical(find_program(name).c_str(), error);
        if (error)
            continue;
        if (found.extension() == ".wrapper") // of Debian: it lies beside the terminal, and lets it close
            found.replace_extension();
        const string_t program = found.string();
        const auto known = std::ranges::find(terminals, path_file_name(program).view(), &terminal_t::name);
        string_array_t arguments = {program};
        for (const char* const option :
             known == std::end(terminals) ? std::vector<const char*>{"-e"} : known->options)
            arguments.push(option);
        arguments.push(path);
        const process_handle_t process = process_start({.arguments = arguments, .is_new_session = true});
        if (process.is_set())
            return process;
    }
    log_write_l4(log(), "there is no terminal");
    return {};
}

// Others can neither read nor guess it. On some computers nothing may run in the usual folder, nor in homes,
// and it can be full.
string_t write_script(const tunnel_script_t& script) {
    const string_t text = script.text.starts_with("#!") ? script.text : "#!/bin/sh\n" + script.text;
    const string_t session_folder = string_format("/run/user/%u", geteuid());
    for (const string_t& folder : {temp_dir(), user_config_path({}), session_folder}) {
        if (folder.is_empty())
            continue;
        const string_t path = path_join(folder, unique_file_name("kelvane-script", ""));
        file_t file(path, file_access_t::read_write, file_creation_t::if_missing, 0500);
        const bool is_whole = file.is_open() && file.write_text(text) == text.length();
        file.close();
        if (is_whole && access(path.c_str(), X_OK) == 0)
            return path;
        log_write_l4(log(), "%S can't be written, or doesn't run", path);
        (void)file_remove(path);
    }
    return {};
}

// A name that a key can't have has no script.
string_t prefix_of(const string_t& name) {
    const string_t prefix = string_format("kl.session.tcp_tunneling.script.%S.", name);
    return name.is_empty() || !config_key_is_valid(prefix + "script") ? string_t() : prefix;
}
string_t prefix_of(uint32_t id) {
    return id ? prefix_of(string_format("%u", id)) : string_t();
}

} // namespace

// --- What is stored

tunnel_script_t tunnel_script_t::load(const config_store_t& store, const tunnel_peer_t& peer) {
    const string_t by_alias = prefix_of(peer.alias);
    const string_t by_id = prefix_of(peer.id);
    const auto is_on = [&](const string_t& prefix, const char* name) {
        return prefix.is_empty() ? std::nullopt : store.read_bool(prefix + name);
    };
    const string_t& prefix = is_on(by_alias, "enabled") ? by_alias : by_id;
    const auto text = prefix.is_empty() ? std::nullopt : store.read(prefix + "script");
    tunnel_script_t script;
    script.is_enabled = is_on(by_alias, "enabled").value_or(false) || is_on(by_id, "enabled").value_or(false);
    script.text = text ? string_t(text_of(base64_decode(text->text))) : string_t();
    script.is_in_terminal = is_on(prefix, "in_terminal").value_or(false);
    return script;
}

void tunnel_script_t::save(config_store_t& store, const tunnel_peer_t& peer) const {
    const string_t by_id = prefix_of(peer.id);
    const string_t prefix = peer.alias.is_empty() ? by_id : prefix_of(peer.alias);
    if (prefix.is_empty())
        return;
    const config_batch_t batch(store);
    store.write(layer_id_t::user, prefix + "enabled", is_enabled ? "true" : "false");
    store.write(layer_id_t::user, prefix + "in_terminal", is_in_terminal ? "true" : "false");
    store.write(layer_id_t::user, prefix + "script", base64_encode(bytes_of(text)));
    // Either name can enable it, so whoever switches it off means both.
    if (!is_enabled && !by_id.is_empty() && store.is_on(by_id + "enabled"))
        store.write(layer_id_t::user, by_id + "enabled", "false");
}

// --- What runs

void running_script_t::start(const tunnel_script_t& script) {
    path_ = write_script(script);
    if (path_.is_empty())
        return;
    if (script.is_in_terminal)
        process_ = start_in_terminal(path_);
    is_in_terminal_ = process_.is_set();
    if (!is_in_terminal_)
        process_ = process_start({.arguments = {path_}, .is_new_session = true, .ends_with_parent = true});
    if (!process_.is_set())
        (void)file_remove(path_);
}

running_script_t::~running_script_t() {
    constexpr uint32_t patience_ms = 1000, step_ms = 10;
    const auto has_ended = [this] { return waitpid(process_.pid, nullptr, WNOHANG) != 0; };
    if (!process_.is_set())
        return;
    if (!is_in_terminal_)
        kill(-process_.pid, SIGTERM); // its group, whose number stays until its end has been asked for
    for (uint32_t waited = 0; !has_ended() && !is_in_terminal_; waited += step_ms) {
        if (waited >= patience_ms)
            kill(-process_.pid, SIGKILL);
        sleep_ms(step_ms);
    }
    if (!is_in_terminal_) // which may still have to open it
        (void)file_remove(path_);
}

} // namespace app
