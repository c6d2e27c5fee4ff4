#pragma once

#include <cstdint>

#include "base/containers/callable.h"
#include "base/threads/waitable.h"

namespace base {

// For a thread of root's that works for one user only, until it ends: from now on it can do with files what
// he can, and no more. Root's own writes would also take the blocks that a file system keeps for root, and
// pass over his quota. His folder may be anywhere: where only a folder's owner counts, owner_rights_t is
// enough.
//
// No thread is started by it, which would keep them. Raises where the system doesn't give them. For root, and
// in any other process than root's, nothing changes.
void take_user_rights(uint32_t user_id);

// For a thread that has them: what a user has mounted himself, such as an encrypted folder, refuses all
// processes that aren't wholly his. `open` runs in one that is. It makes only system calls, since other
// threads may hold any lock, and returns a descriptor, or -1 and errno, as this does.
fd_handle_t open_wholly_as_user(const callable_t<int()>& open);

} // namespace base
