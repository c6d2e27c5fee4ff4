#pragma once

#include "app/app_controller.h"
#include "desktop/process_table.h"

namespace app {

// What an administrator's window needs of an environment, and nothing by which somebody else could have it
// run his code.
environment_t administrator_environment(const environment_t& from);

// Has the service open the settings of the whole computer for the user at the screen who asks for them, as
// root's: polkit decides whether he may. Where nothing could ask him for a password, he gets his record back.
//
//   serve_administrator(controller, installation, bus);    // before the controller runs
void serve_administrator(app_controller_t& service, const installation_t& installation, bus_thread_t& bus);

} // namespace app
