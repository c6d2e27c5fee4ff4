#pragma once

#include <compare>
#include <cstdint>
#include <optional>

#include "base/containers/array.h"
#include "base/containers/string_lists.h"
#include "base/system/user.h"

namespace base {

// Any process of this computer. Its number is used again some time after its end.
struct process_handle_t {
    int32_t pid = 0;   // 0 for none
    uint64_t word = 0; // always 0 here, and part of the handle wherever processes exchange it

    bool is_set() const { return pid != 0 || word != 0; }
    bool is_alive() const;  // counts one that has ended until its parent has taken note of that
    bool terminate() const; // asks it to end; false where it can't be asked

    friend bool operator==(const process_handle_t&, const process_handle_t&) = default;
};

// Where the running program lies, to start it again in another role. After an update, the new one is there.
struct exe_location_t {
    string_t directory;
    string_t file;
    string_t path;
};
exe_location_t exe_location();

string_t find_program(const string_t& name); // its path, by PATH; "" where there is none

// A program to start. It gets this process's standard descriptors and no other, and no signal settings. As
// another user it has none at all: they may lead to a file or a terminal that isn't that user's.
struct program_t {
    string_array_t arguments = {};                  // the first is the program itself, a path or a name
    string_t file = {};                             // what to run, where the first only names it
    std::optional<string_array_t> environment = {}; // "NAME=value"; this process's own where there is none
    std::optional<user_account_t> user = {};        // it runs as this user, in their groups
    int output = -1;                                // in place of its standard output
    bool is_new_session = false;                    // outlives the terminal
    bool ends_with_parent = false;                  // with the thread that starts it, however that ends
};

// Returns when the program runs, with an empty handle where it doesn't. The caller waits for its end, or lets
// a handler of SIGCHLD do so.
process_handle_t process_start(const program_t& program);

// This process becomes that program, and keeps its number, user and descriptors up to 2. Returns where it
// can't.
void process_replace(const program_t& program);

// This process makes its files with the modes that it names, whichever mask it was started with; only the
// right to write is nobody else's. Whatever it starts, also through a library, gets that mask. Once, before
// there are threads.
void take_own_file_mask();

} // namespace base
