#include "app/command_line.h"

#include <glib.h>

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/bytes/encodings.h"
#include "base/errors/exception.h"
#include "base/system/program.h"
#include "base/text/ascii.h"
#include "base/text/parse.h"
#include "base/text/tokenizer.h"
#include "net/endpoint.h"
#include "ui/settings/names.h"

namespace app {

namespace {

constexpr process_mode_t install{12}, alias_settings{39}, playback_browser{48}, generate_gpt{47};

enum class started_by_t : bool { programs, users };

// A mode without a role in roles.cpp does nothing, which matters only to users.
constexpr struct {
    char_view_t option;
    process_mode_t mode;
    started_by_t started_by = started_by_t::programs;
} option_mode_table[] = {
    {"--backend", mode::backend},
    {"--backproxy-elevated", process_mode_t{4}},
    {"--backproxy-system", process_mode_t{5}},
    {"--frontend", mode::frontend, started_by_t::users},
    {"--accept", mode::accept},
    {"--local-service", mode::local_service},
    {"--service", mode::service},
    {"--control", mode::tray},
    {"--tray", mode::tray},
    {"--agent-tray", process_mode_t{35}},
    {"--agent-frontend", process_mode_t{36}},
    {"--gui", process_mode_t{9}},
    {"--local-control", process_mode_t{10}},
    {"--loader", process_mode_t{11}},
    {"--installer", process_mode_t{38}},
    {"--install", install},
    {"--uninstall", process_mode_t{13}, started_by_t::users},
    {"--remove", process_mode_t{14}, started_by_t::users},
    {"--crash-handler", process_mode_t{15}},
    {"--trace-dmp", process_mode_t{16}, started_by_t::users},
    {"--settings", mode::settings, started_by_t::users},
    {"--settings:alias", alias_settings, started_by_t::users},
    {"--settings:playback_browser", playback_browser, started_by_t::users},
    {"--admin-settings", mode::admin_settings, started_by_t::users},
    {"--conn-settings", process_mode_t{19}, started_by_t::users},
    {"--cap-settings", process_mode_t{20}, started_by_t::users},
    {"--global-rec-settings", process_mode_t{21}, started_by_t::users},
    {"--trace-conv", process_mode_t{22}, started_by_t::users},
    {"--start-service", process_mode_t{23}, started_by_t::users},
    {"--stop-service", process_mode_t{24}, started_by_t::users},
    {"--restart-service", process_mode_t{25}, started_by_t::users},
    {"--finish-update", mode::finish_update},
    {"--set-password", mode::set_password, started_by_t::users},
    {"--remove-password", mode::remove_password, started_by_t::users},
    {"--get-alias", mode::get_alias, started_by_t::users},
    {"--get-id", mode::get_id, started_by_t::users},
    {"--get-status", mode::get_status, started_by_t::users},
    {"--disclaimer", process_mode_t{33}},
    {"--version", mode::version, started_by_t::users},
    {"--unblock-input", mode::unblock_input},
    {"--gc-starter", process_mode_t{41}},
    {"--message-system-app", mode::message_window},
    {"--nexus_service", process_mode_t{44}},
    {"--add-profile", process_mode_t{45}, started_by_t::users},
    {"--remove-profile", process_mode_t{46}, started_by_t::users},
    {"--generate-gpt", generate_gpt, started_by_t::users},
    {"--config-restore-default", process_mode_t{49}, started_by_t::users},
};

constexpr struct {
    char_view_t option;
    bool command_line_args_t::*flag;
} flags[] = {
    {"--show-settings", &command_line_args_t::show_settings},
    {"--fullscreen", &command_line_args_t::fullscreen},
    {"--silent", &command_line_args_t::silent},
    {"--with-password", &command_line_args_t::with_password},
    {"--file-transfer", &command_line_args_t::file_transfer},
    {"--vpn", &command_line_args_t::vpn},
    {"--auto-close", &command_line_args_t::auto_close},
    {"--accept-invitation", &command_line_args_t::accept_invitation},
    {"--help", &command_line_args_t::help},
    {"-h", &command_line_args_t::help},
};

// Scripts may still give them, and nothing follows from them.
constexpr char_view_t idle_flags[] = {
    "--diagnostics", "--new-install", "--clean", "--dont-update", "--plain", "--raw-gdi", "--volatile"};

// Options with a value that must be there.
constexpr struct {
    char_view_t option;
    uint32_t command_line_args_t::*number;
    const char* error;
} numbers[] = {
    {"--shm-id", nullptr, "Invalid SHM ID."}, // nothing follows from it, either
    {"--welcome-session", &command_line_args_t::welcome_session, "Invalid welcome session."},
};
constexpr struct {
    char_view_t option;
    string_t command_line_args_t::*path;
    const char* error;
} paths[] = {
    {"--global-cfg-path",
     &command_line_args_t::global_config_path,
     "Invalid global path override specified."},
    {"--user-path", &command_line_args_t::user_path, "Invalid user path override specified."},
    {"--play", &command_line_args_t::play_file, "Missing parameter: Session recording file."},
};

bool takes_parameters(process_mode_t mode) {
    constexpr process_mode_t those[] = {
        mode::set_password, mode::remove_password, process_mode_t{45}, process_mode_t{46}};
    return std::ranges::find(those, mode) != std::end(those);
}

// Decimal, with or without a sign; a sign alone is 0.
std::optional<int32_t> signed_number(char_view_t text) {
    const bool is_negative = text.starts_with('-');
    const bool has_sign = is_negative || text.starts_with('+');
    const char_view_t digits = text.substr(has_sign);
    if (text.empty() || digits.find_first_not_of("0123456789") != digits.npos)
        return {};
    int64_t value = 0;
    if (!digits.empty() && std::from_chars(digits.begin(), digits.end(), value).ec != std::errc())
        return {};
    value = is_negative ? -value : value;
    return std::in_range<int32_t>(value) ? std::optional(static_cast<int32_t>(value)) : std::nullopt;
}

uint32_t settings_page(char_view_t name, bool is_for_admin) {
    const auto number = settings_number_of(name, is_for_admin);
    if (!number)
        throw parse_exception_t("Invalid settings type specified.");
    return *number;
}

// What follows "--settings:"; nothing for the option alone.
std::optional<char_view_t> settings_name(char_view_t argument, char_view_t option) {
    if (argument == option)
        return {};
    if (argument[option.size()] != ':')
        throw parse_exception_t("Invalid program mode specified.");
    return argument.substr(option.size() + 1);
}

} // namespace

constexpr char command_line_help[] = R"(Usage: kelvane [ADDRESS] [OPTIONS]

Opens the window, and calls the computer with that address. With an address:
  --with-password     log in with the password that standard input brings
  --fullscreen        fill the screen
  --file-transfer     only copy files
  --vpn               only connect the networks
  --auto-close        end the window with the session

  --play FILE         play a recording
  --settings          open the settings

For scripts:
  --get-id            print this computer's ID, or its alias, or "online" or "offline"
  --get-alias
  --get-status
  --set-password [PROFILE]
                      as root: take the password for unattended access from standard input
  --finish-update     as root: install a new release now, whoever is connected
  --version
)";

command_line_args_t::command_line_args_t(std::span<const char* const> arguments,
                                         process_mode_t default_mode) {
    string_array_t texts;
    for (const char* const argument : arguments)
        texts.push(argument);
    parse(std::move(texts));
    if (mode == install)
        mode = mode::frontend;
    if (mode == process_mode_t{0})
        mode = default_mode;
}

void command_line_args_t::set_mode(process_mode_t its_mode) {
    if (mode != process_mode_t{0})
        throw parse_exception_t("Conflicting program modes specified.");
    mode = its_mode;
}

// The order of the rules decides what an argument is.
void command_line_args_t::parse(string_array_t arguments) {
    for (uint32_t i = 0; i < arguments.count(); ++i) {
        const char_view_t argument = arguments.at(i);
        const bool has_next = i + 1 < arguments.count();
        const auto is_argument = [argument](const auto& entry) { return entry.option == argument; };
        const auto begins_argument = [argument](const auto& entry) {
            return argument.starts_with(entry.option);
        };

        uint32_t value = 0;
        if (argument == "--attach" && has_next && string_parse_uint32(arguments.at(++i), value))
            continue; // nothing follows from this one, too
        if (argument == "--connect" && has_next) {
            set_connect_address(arguments.at(++i));
            continue;
        }
        if (const auto found = std::ranges::find_if(numbers, begins_argument); found != std::end(numbers)) {
            if (!has_next || !string_parse_uint32(arguments.at(++i), value))
                throw parse_exception_t(found->error);
            if (found->number)
                this->*found->number = value;
            continue;
        }
        if (argument.starts_with("--settings")) {
            set_mode(mode::settings);
            const auto name = settings_name(argument, "--settings");
            if (name == "alias")
                mode = alias_settings;
            else if (name == "playback_browser")
                mode = playback_browser;
            else if (name)
                settings_type = settings_page(*name, false);
            continue;
        }
        if (argument.starts_with("--admin-settings")) {
            set_mode(mode::admin_settings);
            if (const auto name = settings_name(argument, "--admin-settings"))
                settings_type = settings_page(*name, true);
            continue;
        }
        if (argument == "--unblock-input") {
            set_mode(mode::unblock_input);
            while (++i < arguments.count()) { // the first that is no number ends them, and is gone
                const auto number = signed_number(arguments.at(i));
                if (!number)
                    break;
                unblock_numbers.push(*number);
            }
            continue;
        }
        if (argument.ends_with(".kelvane") && arguments.count() == 1) {
            mode = mode::frontend;
            const std::unique_ptr<char, decltype(&g_free)> path( // some file managers name it as a link
                g_filename_from_uri(arguments.at(i).c_str(), nullptr, nullptr),
                &g_free);
            play_file = path ? char_view_t(path.get()) : argument;
            continue;
        }
        if (const auto found = std::ranges::find_if(option_mode_table, is_argument);
            found != std::end(option_mode_table)) {
            set_mode(found->mode);
            continue;
        }
        if (const auto found = std::ranges::find_if(flags, is_argument); found != std::end(flags)) {
            this->*found->flag = true;
            continue;
        }
        if (std::ranges::count(idle_flags, argument))
            continue;
        constexpr char_view_t view_mode_option = "--view-mode=";
        if (argument.starts_with(view_mode_option)) {
            const auto number = signed_number(argument.substr(view_mode_option.size()));
            if (!number)
                throw parse_exception_t("Invalid view mode specified.");
            view_mode = *number;
            continue;
        }
        if (const auto found = std::ranges::find_if(paths, is_argument); found != std::end(paths)) {
            if (!has_next)
                throw parse_exception_t(found->error);
            this->*found->path = view_trim(arguments.at(++i));
            continue;
        }
        if (takes_parameters(mode))
            parameters.push(argument);
        else if (accept_invitation)
            invitation = blob_from_hex(argument);
        else if (!set_connect_address(argument) && argument.starts_with('-'))
            unknown.push(argument);
    }
}

bool command_line_args_t::set_connect_address(char_view_t text) {
    const char_view_t prefix = product_config_prefix();
    const string_t scheme = prefix == "kl" || prefix == "kl_msi" ? string_t("kelvane:")
                                                                 : "kelvane-" + ascii_to_lower(prefix) + ":";
    string_t password;
    if (const uint32_t start = ascii_to_lower(text).find(scheme); start != string_t::not_found) {
        text.remove_prefix(start + scheme.length());
        if (const size_t colon = text.rfind(':'); colon != text.npos) {
            password = text.substr(colon + 1);
            text = text.substr(0, colon);
        }
        text.remove_prefix(std::min(text.size(), text.find_first_not_of('/')));
    }

    // What follows an address stays with it, as in "123456789/np". It may also stand behind a group's name
    // and a folder's: "group/folder/name".
    string_t address(text);
    address.replace_char('\\', '/');
    string_array_t parts;
    string_split(address, parts, '/', true);
    if (parts.count() > 3 || parts.first().is_empty() || (parts.count() == 3 && parts.at(1).is_empty()))
        return false;
    const bool is_last = parts.count() == 3;
    if (!vorlix::endpoint_t(is_last ? parts.last() : parts.first()).is_set())
        return false;
    connect_address = is_last ? parts.last() : address;
    if (!password.is_empty())
        uri_password = std::move(password);
    return true;
}

char_view_t option_of(process_mode_t mode) {
    const auto found =
        std::ranges::find_if(option_mode_table, [mode](const auto& entry) { return entry.mode == mode; });
    return found == std::end(option_mode_table) ? char_view_t() : found->option;
}

bool is_command(process_mode_t mode) {
    const auto found =
        std::ranges::find_if(option_mode_table, [mode](const auto& entry) { return entry.mode == mode; });
    return found == std::end(option_mode_table) || found->started_by == started_by_t::users;
}

} // namespace app
