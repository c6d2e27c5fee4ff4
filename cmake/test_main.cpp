#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace {

// How the names of variables begin that a desktop sets, or its user for his desktop.
constexpr std::string_view left_out[] = {"DBUS_",
                                         "DESKTOP_",
                                         "DISPLAY=",
                                         "FONTCONFIG_",
                                         "GDK_",
                                         "GTK",
                                         "LANGUAGE=",
                                         "LC_",
                                         "PATH=",
                                         "PIPEWIRE_",
                                         "PULSE_",
                                         "QT_",
                                         "SESSION_MANAGER=",
                                         "WAYLAND_",
                                         "XAUTHORITY=",
                                         "XDG_",
                                         "XMODIFIERS="};

// The world of all tests, under CTest and in a debugger alike. Of the desktop of whoever runs them they know
// neither screen, buses, login session, sound server nor fonts; each starts what it needs. Shells find the
// programs of this build by their names.
std::vector<std::string> own_world() {
    const char* const path = std::getenv("PATH");
    std::vector<std::string> world = {
        std::string("PATH=" BUILD "/src/app:" BUILD "/tests:" BUILD "/tools:") + (path ? path : ""),
        // Without an address, programs look for the buses where they usually are, or start one.
        "DBUS_SYSTEM_BUS_ADDRESS=unix:path=/nowhere",
        "DBUS_SESSION_BUS_ADDRESS=unix:path=/nowhere",
        "FONTCONFIG_FILE=" BUILD "/test_fonts.conf",
        "LC_ALL=C.UTF-8", // they look for English texts
    };
    for (char** variable = environ; *variable; ++variable) {
        const std::string_view text(*variable);
        if (std::ranges::none_of(left_out,
                                 [text](std::string_view start) { return text.starts_with(start); }))
            world.emplace_back(text);
    }
    return world;
}

} // namespace

int main(int count, char** arguments) {
    // Begins anew in it: the program under test looks into /proc for the world that others were started in.
    const char* const fonts = std::getenv("FONTCONFIG_FILE");
    if (!fonts || std::string_view(fonts) != BUILD "/test_fonts.conf") {
        rlimit files{};
        getrlimit(RLIMIT_NOFILE, &files);
        files.rlim_cur = std::min<rlim_t>(files.rlim_max, 20000); // many connections, each with both its ends
        setrlimit(RLIMIT_NOFILE, &files);
        std::vector<std::string> world = own_world();
        std::vector<char*> variables;
        for (std::string& variable : world)
            variables.push_back(variable.data());
        variables.push_back(nullptr);
        execve(std::filesystem::read_symlink("/proc/self/exe").c_str(), arguments, variables.data());
        std::perror("The tests don't start");
        return 1;
    }
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
