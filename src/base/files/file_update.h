#pragma once

#include "base/containers/callable.h"
#include "base/errors/io_result.h"
#include "base/text/string.h"

namespace base {

// Reads a whole text, of 16 MiB at the most. What is no regular file, such as a fifo, is refused.
fs_error_t file_read_text(const string_t& path, string_t& text);

// Changes a file that other processes change too:
//
//   file_update(path, 0600, [&](const string_t& text) { return with_my_changes(text); });
//
// The call gets what the file holds now, "" where there was none, and no other update runs until its result
// is saved. It comes again where a script or an editor, which take no lock, have changed the file before
// that. Readers need no lock. They, and whoever comes after a crash or on a full disk, find either the whole
// old text or the whole new one, unless the file is mounted by itself, as in a container. The same text again
// costs no write.
//
// The file gets this mode, whichever it had, and keeps its owner. A link stays, and the file behind it
// changes. The lock is a file beside it, which only the owner can open: whoever may merely read the text must
// not keep its writers waiting.
//
// Both work in other users' folders as owner_rights_t says. There an update gives up when the owner holds the
// lock for a second.
fs_error_t file_update(const string_t& path, uint32_t mode,
                       const callable_t<string_t(const string_t&)>& change);

} // namespace base
