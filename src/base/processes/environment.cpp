#include "base/processes/environment.h"

#include <unistd.h>

#include <deque>
#include <string>
#include <vector>

namespace base {

namespace {

// All that were once in force: another thread may still read them.
struct environments_t {
    std::deque<std::vector<char*>> lists;
    std::deque<std::string> variables;
};
environments_t& made() {
    static auto* const all = new environments_t;
    return *all;
}

char** given = nullptr; // read in new processes, too, which take no lock

std::vector<char*>& copy_environment() {
    std::vector<char*>& copy = made().lists.emplace_back();
    for (char** variable = environ; variable && *variable; ++variable)
        copy.push_back(*variable);
    copy.push_back(nullptr);
    return copy;
}

} // namespace

void set_own_variable(const char* name, const char* value) {
    if (!given)
        given = copy_environment().data();
    const std::string start = std::string(name) + "=";
    std::vector<char*>& own = copy_environment();
    std::erase_if(own,
                  [&](const char* variable) { return variable && std::string(variable).starts_with(start); });
    own.insert(own.begin(), made().variables.emplace_back(start + value).data());
    environ = own.data();
}

char** given_environment() {
    return given ? given : environ;
}

} // namespace base
