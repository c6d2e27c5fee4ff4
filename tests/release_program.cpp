// The program as a release, with the number BUILD.
#include "app/program.h"
#include "base/system/version.h"

int main(int argc, char** argv) {
    using namespace base;
    program_version_set({version_major, version_minor, version_patch, 0, nullptr, release_label, "", BUILD});
    return app::run_program(argc, argv);
}
