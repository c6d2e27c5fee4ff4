#include "app/roles.h"

#include <algorithm>

namespace app {

namespace {

using enum layer_id_t;

const role_t roles[] = {
    {mode::frontend, "frontend", {.written = {user}, .only_read = {system}}, true, run_frontend},
    {mode::accept, "frontend", {.written = {user}, .only_read = {system}}, true, run_frontend},
    {mode::settings, "frontend", {.written = {user}, .only_read = {system}}, true, run_frontend},
    {mode::admin_settings, "global_settings", {.written = {system, service}}, true, run_admin_settings},
    {mode::message_window, "messages", {.written = {user}, .only_read = {system}}, true, run_message_window},
    {mode::tray, "tray", {.written = {user}, .only_read = {system}}, true, run_tray},
    {mode::backend, "backend", {.written = {user}, .only_read = {system}}, true, run_backend},
    {mode::unblock_input, "unblock", {}, true, unblock_input},
    {mode::local_service, "local_svc", {.written = {system, service}}, false, run_service},
    {mode::service, "service", {.written = {system, service}}, false, run_service},
    {mode::set_password, "set_password", {.written = {system, service}}, false, set_password},
    {mode::get_alias, "query", {.only_read = {system, service}}, false, print_alias},
    {mode::get_id, "query", {.only_read = {system, service}}, false, print_id},
    {mode::get_status, "query", {.only_read = {system, service}}, false, print_status},
    {mode::finish_update, "query", {.only_read = {system, service}}, false, ask_for_update},
    {mode::version, "query", {}, false, print_version},
};

} // namespace

const role_t* find_role(process_mode_t mode, std::span<const role_t> more) {
    for (const std::span<const role_t> table : {more, std::span<const role_t>(roles)}) {
        const auto found = std::ranges::find(table, mode, &role_t::mode);
        if (found != table.end())
            return &*found;
    }
    return nullptr;
}

} // namespace app
