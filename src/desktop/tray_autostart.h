#pragma once

namespace app {

// Whether each desktop of this computer starts the tray at login. For root.
void tray_autostart_update(bool is_on);

} // namespace app
