// The program as a release, with the number BUILD.
#include <cstdlib>

#include "app/program.h"
#include "app/program_update.h"
#include "base/system/version.h"

int main(int argc, char** argv) {
    using namespace base;
    program_version_set({version_major, version_minor, version_patch, nullptr, BUILD});
    if (const char* const trial_ms = std::getenv("TRIAL_MS"))
        app::update_trial_ms = static_cast<uint32_t>(std::atoi(trial_ms));
    return app::run_program(argc, argv);
}
