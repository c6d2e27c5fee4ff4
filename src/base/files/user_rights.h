#pragma once

#include <cstdint>

namespace base {

// For a thread of root's that works for one user only, until it ends: from now on it can do with files what
// he can, and no more. Root's own writes would also take the blocks that a file system keeps for root, and
// pass over his quota. His folder may be anywhere: where only a folder's owner counts, owner_rights_t is
// enough.
//
// No thread is started by it, which would keep them. Raises where the system doesn't give them. For root, and
// in any other process than root's, nothing changes.
void take_user_rights(uint32_t user_id);

} // namespace base
