#pragma once

#include "ui/main/page.h"
#include "ui/toolkit/menu.h"

namespace app {

// Where the main window leads beside its sessions.
std::vector<menu_item_t> general_items(page_frame_t& window);

} // namespace app
