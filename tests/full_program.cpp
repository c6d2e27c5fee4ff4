// The program as it is, with accounts and invitations. Tests start it as FULL_PROGRAM.

#include "app/program.h"
#include "full_settings.h"

int main(int argc, char** argv) {
    using namespace app;
    std::vector<role_t> roles;
    for (const process_mode_t mode :
         {mode::frontend, mode::accept, mode::backend, mode::local_service, mode::service}) {
        roles.push_back(*find_role(mode));
        roles.back().settings.fixed_settings = full_settings();
    }
    return run_program(argc, argv, roles);
}
