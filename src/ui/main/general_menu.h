#pragma once

#include "ui/main/page.h"
#include "ui/toolkit/menu.h"

namespace app {

// Where the main window leads beside its sessions: the items of those pages that this program has.
std::vector<menu_item_t> general_items(page_frame_t& window);

} // namespace app
