#pragma once

#include <span>

#include "app/app_controller.h"
#include "app/roles.h"

namespace app {

// The whole program. Tests bring roles of their own, such as a simple process in place of a window.
int run_program(int argc, char** argv, std::span<const role_t> more = {});
void set_own_version(); // of this build, by which its processes find each other. Tests that play one call it

// The service, with something more that runs on a fiber of its own.
int run_service_with(const process_start_t& start, const role_t& role,
                     const callable_t<void(app_controller_t&)>& beside);

} // namespace app
