// The program after an update: the same, with another version.
#include "app/program.h"
#include "base/system/version.h"

int main(int argc, char** argv) {
    base::program_version_set({base::version_major, base::version_minor, base::version_patch + 1});
    return app::run_program(argc, argv);
}
