#include "desktop/tray_autostart.h"

#include "base/files/file.h"
#include "base/files/file_system.h"
#include "base/names.h"

namespace app {

void tray_autostart_update(bool is_on) {
    constexpr const char* path = "/etc/xdg/autostart/kelvane_global_tray.desktop";
    if (path_exists(path))
        static_cast<void>(file_remove(path));
    if (is_on)
        file_t(path, file_access_t::read_write, file_creation_t::truncate, 0644)
            .write_text("[Desktop Entry]\n"
                        "Name=Kelvane Tray\n"
                        "GenericName=KelvaneTray\n"
                        "X-GNOME-FullName=Kelvane\n"
                        "Exec=/usr/bin/kelvane --tray\n"
                        "Icon=kelvane\n"
                        "Terminal=false\n"
                        "Type=Application\n");
}

} // namespace app
