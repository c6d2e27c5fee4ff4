#pragma once

namespace base {

// Gives a variable to this process alone: what it starts gets the environment that it was itself started
// with. Unlike setenv(), it disturbs no other thread that reads the variables.
void set_own_variable(const char* name, const char* value);

char** given_environment(); // "NAME=value" each: for what this process starts

} // namespace base
