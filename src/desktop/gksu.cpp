#include "desktop/gksu.h"

#include <unistd.h>

#include <cstdlib>

#include "base/errors/log.h"
#include "base/processes/process.h"
#include "base/text/tokenizer.h"

namespace app {

string_t find_gksu() {
    const char* const path = std::getenv("PATH");
    string_array_t folders;
    string_split(path ? path : "", folders, ':', true);
    for (const string_t& folder : folders) {
        for (const char* const name : {"/gksu", "/gksudo"}) {
            if (!folder.is_empty() && access((folder + name).c_str(), X_OK) == 0)
                return folder + name;
        }
    }
    return {};
}

bool run_with_gksu(const string_t& command) {
    const string_t program = find_gksu();
    if (program.is_empty()) {
        log_write_l4("gksu", "there is none");
        return false;
    }
    return process_start({.arguments = {program, command}, .is_new_session = true}).is_set();
}

} // namespace app
