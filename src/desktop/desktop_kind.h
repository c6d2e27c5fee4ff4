#pragma once

namespace app {

// Which desktop this process's user runs, by the environment.
enum class desktop_kind_t {
    mate,
    gnome,
    gnome_deprecated, // GNOME_DESKTOP_SESSION_ID says so
    kde,
    cinnamon,
    xfce,
    lxde,
    unity,
    other,
};
desktop_kind_t detect_desktop_environment();

} // namespace app
