#include <cstdio>
#include <string_view>

#include "base/system/version.h"

int main(int argc, char** argv) {
    if (argc == 2 && std::string_view(argv[1]) == "--version") {
        std::fputs(base::version_text, stdout); // scripts read it: no line end
        return 0;
    }
    std::fputs("This build knows only --version.\n", stderr);
    return 1;
}
