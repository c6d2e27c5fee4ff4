#pragma once

namespace base {

// For a process through which much data passes. Otherwise, with every few packets, memory goes back to the
// system and is asked for again, which costs more than sending them.
void keep_freed_memory();

// Gives it back after all, for who has just freed much at once. It takes some milliseconds.
void return_freed_memory();

} // namespace base
