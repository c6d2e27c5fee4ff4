#pragma once

namespace base {

// This process opens as many files as the system lets it. Whatever it starts, also through a library, gets
// the limit that this one was given: old programs with select() fall over more. Once, before there are
// threads.
void raise_file_limit();

void give_back_file_limit(); // for a program that takes this process's place

} // namespace base
